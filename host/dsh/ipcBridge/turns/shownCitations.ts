// Remembers the sources that are shown beside each session's answers, in the order in which they arrived: the numbers
// in an answer refer to this order. If no page is open when sources arrive, the next page gets them.
import { lateSourcesTaskId, repairedTurnIdOf } from '#shared/citationGate/repairCalls.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import type { CloudDelegateCitationsInput } from '../../eventProjection/hostInputs.ts';
import { createTurnNotes } from '../../tools/turnNotes.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';

/** The sources of ended turns are stored for at most this many sessions. The oldest are removed first. */
const MAX_SESSIONS = 512;

interface EndedTurn {
  readonly turnId: string;
  readonly citationGroups: CloudDelegateCitationsInput[];
  /** True if a page has received the sources. From then on, the page stores them. */
  isDelivered: boolean;
}

export type ShownCitations = ReturnType<typeof createShownCitations>;

export function createShownCitations(now: () => number) {
  const runningCitations = createTurnNotes<CloudDelegateCitationsInput>(now);
  /**
   * Turns whose sources no page has received yet, and each session's last turn: a page may reload before it has stored
   * the sources.
   */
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
    /**
     * Called when the end of a turn is replayed. If sources from before this end are still stored for the running turn,
     * nobody noticed the end, and the sources belong to the ended turn.
     */
    handlePastTurnEnd(sessionId: string, turnId: string, endedAt?: number): void {
      if (runningCitations.of(sessionId, endedAt).length > 0) handleTurnEnd(sessionId, turnId, endedAt);
    },
    /** Removes sources that arrived before the engine's last start, because their turn is no longer running. */
    forgetRunning: (sessionId: string, startedBefore: number) =>
      runningCitations.clear(sessionId, startedBefore),
    ofRunningTurn: (sessionId: string) => runningCitations.of(sessionId),
    ofEndedTurns: endedTurnsOf,
    /** Called when the last page of the session has closed. Keeps the sources that no page has received yet. */
    clearDelivered(sessionId: string): void {
      runningCitations.clear(sessionId);
      keepUndeliveredTurns(sessionId);
    },
    clear: (sessionId: string) => endedTurnsBySession.delete(sessionId),
  };
}

/**
 * Returns an id for the sources that a call has found: the call's id, with a number added if the running turn has
 * already used this id. A second list with the same id would be ignored.
 */
export function findFreeSourcesId({ shownCitations }: Bridge, sessionId: string, callId: string): string {
  const usedIds = new Set(shownCitations.ofRunningTurn(sessionId).map(({ taskId }) => taskId));
  let id = callId;
  for (let number = 2; usedIds.has(id); number += 1) id = `${callId}:${number}`;
  return id;
}

/**
 * Shows sources on the session's pages. A page that doesn't know the running turn yet is told later, by
 * `showCitationsAgain`.
 */
export function sendCitationsToOpenPages(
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

/**
 * Marks the sources as delivered when all events that wait for the page have been sent. The page may close before that,
 * for example while an answer's citations are still being checked.
 */
export function markCitationsDelivered(bridge: Bridge, { id, sessionId, deliveries }: Subscription): void {
  const turns = bridge.shownCitations.ofEndedTurns(sessionId);
  deliveries.push(() => {
    if (bridge.subscriptions.has(id)) for (const turn of turns) turn.isDelivered = true;
  });
}
