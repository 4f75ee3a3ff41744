// The sources beside each session's answers, in the order in which they came: the numbers in an answer depend on it.
// Where they came while no page followed the session, or its turn ended then, the next page that does is still told
// them.
import {
  lateSourcesTaskId,
  repairedTurnIdOf,
} from '../../../../src/services/dsh/citationGate/repairCalls.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import type { CloudDelegateCitationsInput } from '../../eventProjection/hostInputs.ts';
import { createTurnNotes } from '../../tools/turnNotes.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';

/** Many more than can be followed at a time: the oldest are of sessions to which nobody has returned. */
const MAX_SESSIONS = 512;

interface EndedTurn {
  readonly turnId: string;
  readonly citationGroups: CloudDelegateCitationsInput[];
  /** A page has them, and keeps them itself. */
  isDelivered: boolean;
}

export type ShownCitations = ReturnType<typeof createShownCitations>;

export function createShownCitations(now: () => number) {
  const runningCitations = createTurnNotes<CloudDelegateCitationsInput>(now);
  /** Those that no page was told yet, and each session's newest: a page may be loaded again before it has kept them. */
  const endedTurnsBySession = new Map<string, readonly EndedTurn[]>();
  const endedTurnsOf = (sessionId: string) => endedTurnsBySession.get(sessionId) ?? [];

  function keepUndeliveredTurns(sessionId: string, newest: readonly EndedTurn[] = []): void {
    const keptTurns = [...endedTurnsOf(sessionId).filter(({ isDelivered }) => !isDelivered), ...newest];
    endedTurnsBySession.delete(sessionId);
    if (keptTurns.length > 0) endedTurnsBySession.set(sessionId, keptTurns);
    dropOldest(endedTurnsBySession, MAX_SESSIONS);
  }

  function handleTurnEnd(sessionId: string, turnId: string, endedAt?: number): void {
    keepUndeliveredTurns(sessionId, [
      { turnId, citationGroups: runningCitations.clear(sessionId, endedAt), isDelivered: false },
    ]);
  }

  return {
    add(sessionId: string, citationGroup: CloudDelegateCitationsInput): void {
      const repairedTurnId = repairedTurnIdOf(citationGroup.taskId);
      if (repairedTurnId === null) runningCitations.add(sessionId, citationGroup);
      else
        endedTurnsOf(sessionId)
          .find(({ turnId }) => turnId === repairedTurnId)
          ?.citationGroups.push(citationGroup);
    },
    handleTurnEnd,
    /** It may be that of a turn whose engine was lost while nobody followed. */
    handlePastTurnEnd(sessionId: string, turnId: string, endedAt?: number): void {
      if (runningCitations.of(sessionId, endedAt).length > 0) handleTurnEnd(sessionId, turnId, endedAt);
    },
    /** For turns that the engine doesn't know any more. */
    forgetRunning: (sessionId: string, startedBefore: number) =>
      runningCitations.clear(sessionId, startedBefore),
    ofRunningTurn: (sessionId: string) => runningCitations.of(sessionId),
    ofEndedTurns: endedTurnsOf,
    /** For a session that is left. */
    clearDelivered(sessionId: string): void {
      runningCitations.clear(sessionId);
      keepUndeliveredTurns(sessionId);
    },
    clear: (sessionId: string) => endedTurnsBySession.delete(sessionId),
  };
}

/** A page takes the sources of one id only once in a turn, and calls of one turn may have theirs in common. */
export function findFreeSourcesId({ shownCitations }: Bridge, sessionId: string, callId: string): string {
  const usedIds = new Set(shownCitations.ofRunningTurn(sessionId).map(({ taskId }) => taskId));
  let id = callId;
  for (let number = 2; usedIds.has(id); number += 1) id = `${callId}:${number}`;
  return id;
}

/** A page that doesn't know yet which turn runs would take them for another's: it is told with all the others. */
export function showCitationsOnPages(
  bridge: Bridge,
  sessionId: string,
  citationGroup: CloudDelegateCitationsInput,
): void {
  bridge.shownCitations.add(sessionId, citationGroup);
  for (const { pipeline, isUpToDate } of subscriptionsOf(bridge, sessionId))
    if (isUpToDate) pipeline.applyCloudDelegateCitations(citationGroup);
}

export function showCitationsAgain(bridge: Bridge, subscription: Subscription): void {
  const { sessionId, pipeline } = subscription;
  for (const { turnId, citationGroups } of bridge.shownCitations.ofEndedTurns(sessionId))
    for (const [index, { citations }] of citationGroups.entries())
      pipeline.applyCloudDelegateCitations({ taskId: lateSourcesTaskId(turnId, index + 1), citations });
  if (pipeline.runningTurns > 0)
    for (const citationGroup of bridge.shownCitations.ofRunningTurn(sessionId))
      pipeline.applyCloudDelegateCitations(citationGroup);
  markCitationsDelivered(bridge, subscription);
}

/** Once what is on its way to the page has arrived: an end may wait for its verdict, and the page leave meanwhile. */
export function markCitationsDelivered(bridge: Bridge, { id, sessionId, deliveries }: Subscription): void {
  const turns = bridge.shownCitations.ofEndedTurns(sessionId);
  deliveries.push(() => {
    if (bridge.subscriptions.has(id)) for (const turn of turns) turn.isDelivered = true;
  });
}
