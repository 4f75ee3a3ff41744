// Connects a page's subscription with the engine's stream of its session. If the stream ends while a turn is running,
// it is opened again, but only once for each subscription. In all other cases, the subscription ends with the stream.
import type { DshBridgeStreamEvent } from '#shared/protocol/bridgeTables.ts';
import { ClosableStream } from '../../sidecarClient/closableStream.ts';
import type { SidecarStreamError, SidecarStreamHandle } from '../../sidecarClient/sidecarStreams.ts';
import { type Bridge, turnsOf } from '../bridge.ts';
import { sanitizeCode } from '../results.ts';
import { showSavedFiles } from '../services/artifacts.ts';
import { loadCloudAgent } from '../services/cloudAgent.ts';
import { showCloudFilesAgain } from '../turns/cloudFiles.ts';
import { noteHangActivity } from '../turns/hangWatchdog.ts';
import { showCitationsAgain } from '../turns/shownCitations.ts';
import { synthesizedTurnFailureFor } from '../turns/turnFailures.ts';
import { followWhileQueued } from './queueListener.ts';
import { restoreThinking } from './restoredThinking.ts';
import { processSnapshot } from './sessionPipeline.ts';
import { failRunningTurns, type Subscription } from './subscription.ts';

/**
 * After this time, the host shows the waiting approvals and questions that the page hasn't got yet: one may have
 * arrived while the page was still subscribing.
 */
const CARD_RECHECK_MS = 300;

export async function openFollowStream(bridge: Bridge, subscription: Subscription): Promise<void> {
  const { id, sessionId, client, pipeline } = subscription;
  subscription.stream?.close();
  const stream = new ClosableStream();
  subscription.stream = stream;
  subscription.isUpToDate = false;
  const whileOpen =
    <Frame>(handleFrame: (frame: Frame) => void) =>
    (frame: Frame) => {
      if (stream.isClosed) return;
      noteHangActivity(bridge, subscription);
      handleFrame(frame);
    };
  const handleEnd = (error: SidecarStreamError | null) => {
    if (!stream.isClosed) handleStreamEnd(bridge, subscription, error);
  };
  let handle: SidecarStreamHandle;
  try {
    handle = await client.followSession(sessionId, {
      onSnapshot: whileOpen((snapshot: unknown) => handleSnapshot(bridge, subscription, snapshot)),
      onEvent: whileOpen(pipeline.handlers.onEvent),
      onAssistantStream: whileOpen(pipeline.handlers.onAssistantStream),
      onStreamError: handleEnd,
      onStreamEnd: () => handleEnd(null),
    });
  } catch {
    if (!stream.isClosed) await handleOpenFailure(bridge, subscription);
    return;
  }
  stream.attach(handle);
  if (stream.isClosed) return;
  bridge.registry.attachHandle(id, stream);
  showFilesAndCards(bridge, subscription);
}

function handleSnapshot(bridge: Bridge, subscription: Subscription, raw: unknown): void {
  const { pipeline, sessionId } = subscription;
  const snapshot = processSnapshot(pipeline, raw);
  const { lastStartAt } = bridge.engineWatch;
  if (lastStartAt !== null) {
    const failure = synthesizedTurnFailureFor('runtime-unavailable');
    pipeline.synthesizeTurnFailures({ ...failure, startedBefore: lastStartAt });
    bridge.shownCitations.forgetRunning(sessionId, lastStartAt);
  }
  turnsOf(bridge, sessionId).markActivity();
  restoreThinking(bridge, subscription, snapshot);
  subscription.isUpToDate = true;
  showCitationsAgain(bridge, subscription);
  showCloudFilesAgain(bridge, subscription);
  const { delayedUpdates } = subscription;
  subscription.delayedUpdates = null;
  loadCloudAgent(bridge)?.followOpenTasks(sessionId);
  // `followOpenTasks` reports the running tasks in a microtask. The delayed updates must come after that report,
  // because it says to which turn each task belongs.
  queueMicrotask(() => {
    for (const show of delayedUpdates ?? []) show(pipeline);
  });
}

function showFilesAndCards(bridge: Bridge, { id, sessionId, pipeline }: Subscription): void {
  const { decisions } = bridge;
  void showSavedFiles(bridge, sessionId);
  decisions.showPending(sessionId, pipeline);
  bridge.clock.setTimeout(() => {
    if (bridge.subscriptions.has(id)) decisions.showPending(sessionId, pipeline);
  }, CARD_RECHECK_MS);
}

function handleStreamEnd(bridge: Bridge, subscription: Subscription, error: SidecarStreamError | null): void {
  const code = error && sanitizeCode(error.code);
  if (!subscription.wasFollowedAgain && subscription.pipeline.runningTurns > 0) {
    subscription.wasFollowedAgain = true;
    bridge.logger.warn(
      code === null
        ? 'follow stream ended with running turn; re-following once'
        : `follow stream error (${code}) with running turn; re-following once (session redacted)`,
    );
    void openFollowStream(bridge, subscription);
  } else if (code === null)
    closeSubscription(bridge, subscription, 'runtime-unavailable', { kind: 'stream-end' });
  else
    closeSubscription(bridge, subscription, code, {
      kind: 'stream-error',
      code,
      message: 'follow stream error',
    });
}

async function handleOpenFailure(bridge: Bridge, subscription: Subscription): Promise<void> {
  if (subscription.wasFollowedAgain) {
    closeSubscription(bridge, subscription, 'runtime-unavailable', { kind: 'stream-end' });
    return;
  }
  // The page can receive the error only after the response to its request, which may not have been sent yet.
  await new Promise<void>((resolve) => setImmediate(resolve));
  closeSubscription(bridge, subscription, 'runtime-unavailable', {
    kind: 'stream-error',
    code: 'runtime-unavailable',
    message: 'follow stream could not be established',
  });
}

/**
 * Ends the subscription and shows its running turns as failed, on this page only. When the host follows the session
 * again, it learns how the turns really ended.
 */
function closeSubscription(
  bridge: Bridge,
  subscription: Subscription,
  failureCode: string,
  lastEvent: DshBridgeStreamEvent,
): void {
  subscription.stream?.close();
  subscription.stream = null;
  subscription.isUpToDate = false;
  failRunningTurns(subscription, synthesizedTurnFailureFor(failureCode), { isOnlyForPage: true });
  // The subscription ends only after its waiting deliveries, and the next turn may begin before that. So if another
  // prompt is queued and no other page follows the session, the host itself follows it from now on.
  followWhileQueued(bridge, subscription.sessionId, subscription.client);
  subscription.deliveries.push(() => bridge.registry.dispose(subscription.id, lastEvent));
}
