// Shows the model's thinking in finished turns when a page opens a conversation again. The thinking is read from the
// session's records.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { errorText } from '../../../common/errorText.ts';
import type { DshWireSnapshot } from '../../eventProjection/adapter.ts';
import {
  buildRestoredThinkingEventDtos,
  replayRestoredThinkingTurns,
} from '../../eventProjection/restoreThinkingReplay.ts';
import { firstTurnNumber, newestRecords } from '../../eventProjection/turnId.ts';
import type { Bridge } from '../bridge.ts';
import { sanitizeCode } from '../results.ts';
import { showEvents } from '../turns/turnEvents.ts';
import type { Subscription } from './subscription.ts';

/** Restores the thinking only once for each subscription. If that fails, it isn't tried again. */
export function restoreThinking(
  bridge: Bridge,
  subscription: Subscription,
  snapshot: DshWireSnapshot | null,
): void {
  if (subscription.wasThinkingRestored) return;
  // Set before any work, because a stream that is opened again brings another snapshot to the same
  // subscription. The skips and the failure below therefore count as the one attempt too.
  subscription.wasThinkingRestored = true;
  const { logger } = bridge;
  const { sessionId } = subscription;
  if (snapshot === null || snapshot.records.length === 0) {
    const reason = snapshot === null ? 'snapshot unparsable' : 'snapshot has no records';
    logger.info(`restore thinking replay skipped: ${reason}`);
    return;
  }
  try {
    // `processSnapshot` passes a record limit to `firstTurnNumber`. Here the full record count
    // goes to `newestRecords` and no limit to `firstTurnNumber`, so that the number and the
    // replayed records start from the same place.
    const turns = replayRestoredThinkingTurns({
      sessionId,
      records: newestRecords(snapshot, snapshot.records.length),
      firstTurnNumber: firstTurnNumber(snapshot),
    });
    const events = buildRestoredThinkingEventDtos(sessionId, turns);
    if (events.length === 0) return;
    logger.info(
      `restore thinking replay delivered (session=${sanitizeCode(sessionId)} turns=${events.length})`,
    );
    const { maxProjectedEventsPerDelivery: size } = DSH_BRIDGE_LIMITS;
    // Sends the events in order, in slices of at most `size`: with a size of 2, five events go out
    // as 2, 2 and 1.
    for (let start = 0; start < events.length; start += size)
      showEvents(bridge, subscription, events.slice(start, start + size));
  } catch (error) {
    // The error must not leave this function: `handleSnapshot` still has to set `isUpToDate` and
    // release the delayed updates after this call.
    logger.warn(`restore thinking replay failed: ${errorText(error)}`);
  }
}
