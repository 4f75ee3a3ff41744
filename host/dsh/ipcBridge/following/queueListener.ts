// If no page follows a session and a prompt waits there behind another one, the host follows the session itself.
// Without this, the host wouldn't notice the end of the first turn, and the second turn would run with the files and
// settings of the first.
import { ClosableStream } from '../../sidecarClient/closableStream.ts';
import { type Bridge, streamsOf, turnsOf } from '../bridge.ts';
import type { EngineClient } from '../deps.ts';
import { applyEvents, type ObserverState } from '../turns/turnEvents.ts';
import { createSessionPipeline, processSnapshot } from './sessionPipeline.ts';

const REOPEN_PAUSE_MS = 1_000;

export interface QueueListener {
  /** True once the stream's snapshot has arrived: from then on, the host knows which turn is running. */
  isUpToDate: boolean;
  close(): void;
}

/**
 * Follows the session until no prompt waits behind another one. Does nothing if no prompt waits, or if the session
 * already has a stream. If the stream breaks, it is opened again: the first time at once, later after a pause.
 */
export function followWhileQueued(
  bridge: Bridge,
  sessionId: string,
  client: EngineClient,
  wasLost = false,
): void {
  const { queueListeners, clock } = bridge;
  const hasQueue = () => turnsOf(bridge, sessionId).promptCountAtEngine > 1;
  if (!hasQueue() || streamsOf(bridge, sessionId).length > 0) return;
  const observer: ObserverState = {
    sessionId,
    lastTurnId: '',
    answerText: '',
    openToolCalls: new Set(),
    canEndTurns: true,
  };
  const pipeline = createSessionPipeline(bridge, {
    sessionId,
    lastTurnId: () => observer.lastTurnId,
    onEvents(events, delivery) {
      applyEvents(bridge, observer, events, delivery);
      if (!hasQueue()) close();
    },
  });
  const stream = new ClosableStream();
  function close(): void {
    if (stream.isClosed) return;
    stream.close();
    pipeline.dispose();
    queueListeners.delete(sessionId);
  }
  function handleLoss(): void {
    if (stream.isClosed) return;
    close();
    const openAgain = () => followWhileQueued(bridge, sessionId, client, true);
    if (!wasLost) {
      openAgain();
      return;
    }
    const timer = clock.setTimeout(() => {
      queueListeners.delete(sessionId);
      openAgain();
    }, REOPEN_PAUSE_MS);
    queueListeners.set(sessionId, {
      isUpToDate: false,
      close() {
        clock.clearTimeout(timer);
        queueListeners.delete(sessionId);
      },
    });
  }
  const listener: QueueListener = { isUpToDate: false, close };
  queueListeners.set(sessionId, listener);
  const opening = client.followSession(sessionId, {
    onSnapshot(raw) {
      processSnapshot(pipeline, raw);
      listener.isUpToDate = true;
    },
    onEvent: pipeline.handlers.onEvent,
    onAssistantStream: pipeline.handlers.onAssistantStream,
    onStreamError: handleLoss,
    onStreamEnd: handleLoss,
  });
  opening.then((handle) => stream.attach(handle), handleLoss);
}
