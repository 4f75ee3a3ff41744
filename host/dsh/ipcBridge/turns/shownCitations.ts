// The sources beside each session's answers, in the order in which they came: the numbers in an answer depend on it.
// Where they came while no page followed the session, or its turn ended then, the next page that does is still told
// them.
import { lateSourcesId, repairedTurnOf } from '../../../../src/services/dsh/citationGate/repairCalls.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import type { CloudDelegateCitationsInput } from '../../eventProjection/hostInputs.ts';
import { createTurnNotes } from '../../tools/turnNotes.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';

/** Many more than can be followed at a time: the oldest are of sessions to which nobody has returned. */
const MAX_SESSIONS = 512;

interface EndedTurn {
  readonly turnId: string;
  readonly parts: CloudDelegateCitationsInput[];
  /** A page has them, and keeps them itself. */
  isTold: boolean;
}

export type ShownCitations = ReturnType<typeof createShownCitations>;

export function createShownCitations(now: () => number) {
  const running = createTurnNotes<CloudDelegateCitationsInput>(now);
  /** Those that no page was told yet, and each session's newest: a page may be loaded again before it has kept them. */
  const ended = new Map<string, readonly EndedTurn[]>();
  const endedOf = (sessionId: string) => ended.get(sessionId) ?? [];

  function keepUntold(sessionId: string, newest: readonly EndedTurn[] = []): void {
    const kept = [...endedOf(sessionId).filter(({ isTold }) => !isTold), ...newest];
    ended.delete(sessionId);
    if (kept.length > 0) ended.set(sessionId, kept);
    dropOldest(ended, MAX_SESSIONS);
  }

  function noteEnd(sessionId: string, turnId: string, endedAt?: number): void {
    keepUntold(sessionId, [{ turnId, parts: running.clear(sessionId, endedAt), isTold: false }]);
  }

  return {
    note(sessionId: string, part: CloudDelegateCitationsInput): void {
      const repairedTurnId = repairedTurnOf(part.taskId);
      if (repairedTurnId === null) running.add(sessionId, part);
      else
        endedOf(sessionId)
          .find(({ turnId }) => turnId === repairedTurnId)
          ?.parts.push(part);
    },
    noteEnd,
    /** It may be that of a turn whose engine was lost while nobody followed. */
    notePastEnd(sessionId: string, turnId: string, endedAt?: number): void {
      if (running.of(sessionId, endedAt).length > 0) noteEnd(sessionId, turnId, endedAt);
    },
    /** For turns that the engine doesn't know any more. */
    forgetRunning: (sessionId: string, startedBefore: number) => running.clear(sessionId, startedBefore),
    ofRunningTurn: (sessionId: string) => running.of(sessionId),
    ofEndedTurns: endedOf,
    /** For a session that is left. */
    clearTold(sessionId: string): void {
      running.clear(sessionId);
      keepUntold(sessionId);
    },
    clear: (sessionId: string) => ended.delete(sessionId),
  };
}

/** A page takes the sources of one id only once in a turn, and calls of one turn may have theirs in common. */
export function freeSourcesId({ shownCitations }: Bridge, sessionId: string, callId: string): string {
  const taken = new Set(shownCitations.ofRunningTurn(sessionId).map(({ taskId }) => taskId));
  let id = callId;
  for (let number = 2; taken.has(id); number += 1) id = `${callId}:${number}`;
  return id;
}

/** A page that doesn't know yet which turn runs would take them for another's: it is told with all the others. */
export function showOnPages(bridge: Bridge, sessionId: string, part: CloudDelegateCitationsInput): void {
  bridge.shownCitations.note(sessionId, part);
  for (const { pipeline, isUpToDate } of subscriptionsOf(bridge, sessionId))
    if (isUpToDate) pipeline.applyCloudDelegateCitations(part);
}

export function showCitationsAgain(bridge: Bridge, subscription: Subscription): void {
  const { sessionId, pipeline } = subscription;
  for (const { turnId, parts } of bridge.shownCitations.ofEndedTurns(sessionId))
    for (const [index, { citations }] of parts.entries())
      pipeline.applyCloudDelegateCitations({ taskId: lateSourcesId(turnId, index + 1), citations });
  if (pipeline.runningTurns > 0)
    for (const part of bridge.shownCitations.ofRunningTurn(sessionId))
      pipeline.applyCloudDelegateCitations(part);
  noteCitationsTold(bridge, subscription);
}

/** Once what is on its way to the page has arrived: an end may wait for its verdict, and the page leave meanwhile. */
export function noteCitationsTold(bridge: Bridge, { id, sessionId, deliveries }: Subscription): void {
  const turns = bridge.shownCitations.ofEndedTurns(sessionId);
  deliveries.push(() => {
    if (bridge.subscriptions.has(id)) for (const turn of turns) turn.isTold = true;
  });
}
