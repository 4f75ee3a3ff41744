// Processes the engine's stream of a session, either for a page or for the host itself.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { createAwakeClock } from '../../../common/awakeClock.ts';
import { type DshWireSnapshot, parseWireSnapshot } from '../../eventProjection/adapter.ts';
import {
  createSubscriptionEventPipeline,
  type SubscriptionEventPipeline,
  type SubscriptionPipelineOptions,
} from '../../eventProjection/subscriptionPipeline.ts';
import { firstTurnNumber } from '../../eventProjection/turnId.ts';
import { type Bridge, turnsOf, workspaceOf } from '../bridge.ts';
import { cancelAtEngine } from '../engineCalls.ts';
import { handlePresentedFiles } from '../services/artifacts.ts';
import { addMissingFilesCheck } from '../services/missingFiles.ts';

type PipelineCallbacks = Pick<SubscriptionPipelineOptions, 'sessionId' | 'onEvents' | 'onRunningTurnsChange'>;

/**
 * Creates the pipeline for a session's stream. Throws if the session's id can't be used in turn ids. `lastTurnId`
 * returns the id of the turn that started last. A turn's files are handled even if only the host itself follows the
 * session: later, they could be mistaken for files of the next turn.
 */
export function createSessionPipeline(
  bridge: Bridge,
  { lastTurnId, ...callbacks }: PipelineCallbacks & { lastTurnId(): string },
): SubscriptionEventPipeline {
  const { logger } = bridge;
  const clock = createAwakeClock(bridge.clock);
  const { sessionId } = callbacks;
  return createSubscriptionEventPipeline({
    ...callbacks,
    logger,
    onPresented: (presented) => handlePresentedFiles(bridge, presented),
    onPresentedRefused: (refused) =>
      addMissingFilesCheck(bridge, {
        sessionId,
        workspaceId: workspaceOf(bridge, sessionId, null),
        ...refused,
      }),
    onGatewayGivenUp() {
      // If several pages follow the session, only the first that gives up cancels the turn. When the second gives up,
      // the engine may already be working on the next prompt.
      if (turnsOf(bridge, sessionId).isTurnOpen(lastTurnId(), false)) void cancelAtEngine(bridge, sessionId);
    },
    setTimer: (delayMs, handler) => clock.setTimeout(handler, delayMs),
    clearTimer: clock.clearTimeout,
  });
}

/** Passes the stream's snapshot to the pipeline and returns it in parsed form, or null if it is malformed. */
export function processSnapshot(
  { handlers }: SubscriptionEventPipeline,
  raw: unknown,
): DshWireSnapshot | null {
  const snapshot = parseWireSnapshot(raw);
  const firstNumber =
    snapshot === null ? undefined : firstTurnNumber(snapshot, DSH_BRIDGE_LIMITS.maxSnapshotRecords);
  handlers.onSnapshot(raw, firstNumber);
  return snapshot;
}
