// How a follow stream of a session is read, for a page and for the host itself.
import { DSH_BRIDGE_LIMITS } from '../../../../src/services/dsh/protocol/bridgeTables.ts';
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
import { trackHandedOverFiles } from '../services/missingFiles.ts';

type PipelineHandlers = Pick<SubscriptionPipelineOptions, 'sessionId' | 'onEvents' | 'onRunningTurnsChange'>;

/**
 * Refuses ids that no turn could be named after. `lastTurnId` gives the turn that was heard to start last.
 *
 * Whoever hears of a turn's end takes the turn's files, too: afterwards they would count as the next one's.
 */
export function createSessionPipeline(
  bridge: Bridge,
  { lastTurnId, ...handlers }: PipelineHandlers & { lastTurnId(): string },
): SubscriptionEventPipeline {
  const { logger } = bridge;
  const clock = createAwakeClock(bridge.clock);
  const { sessionId } = handlers;
  return createSubscriptionEventPipeline({
    ...handlers,
    logger,
    onPresented: (presented) => handlePresentedFiles(bridge, presented),
    onPresentedRefused: (refused) =>
      trackHandedOverFiles(bridge, {
        sessionId,
        workspaceId: workspaceOf(bridge, sessionId, null),
        ...refused,
      }),
    onGatewayGivenUp() {
      // The first view to give up cancels: by the second the engine may be at the next prompt.
      if (turnsOf(bridge, sessionId).isTurnOpen(lastTurnId(), false)) void cancelAtEngine(bridge, sessionId);
    },
    setTimer: (delayMs, handler) => clock.setTimeout(handler, delayMs),
    clearTimer: clock.clearTimeout,
  });
}

/** Null for one that can't be read. */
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
