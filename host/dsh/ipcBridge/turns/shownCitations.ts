// The sources beside each session's newest answer, in the order in which they came: the numbers in the answer depend on
// it. Where they came while no page followed the session, the next page that does is still told them.
import { repairedTurnOf } from '../../../../src/services/dsh/citationGate/repairCalls.ts';
import type { CloudDelegateCitationsInput } from '../../eventProjection/hostInputs.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';

interface AnswerCitations {
  readonly parts: CloudDelegateCitationsInput[];
  /** Null while the turn runs. */
  readonly endedTurnId: string | null;
}

export type ShownCitations = ReturnType<typeof createShownCitations>;

export function createShownCitations() {
  const bySession = new Map<string, AnswerCitations>();
  const runningOf = (sessionId: string) => {
    const newest = bySession.get(sessionId);
    return newest?.endedTurnId === null ? newest : undefined;
  };
  return {
    note(sessionId: string, part: CloudDelegateCitationsInput): void {
      const repairedTurnId = repairedTurnOf(part.taskId);
      if (repairedTurnId !== null) {
        const newest = bySession.get(sessionId);
        if (newest?.endedTurnId === repairedTurnId) newest.parts.push(part);
        return;
      }
      const running = runningOf(sessionId) ?? { parts: [], endedTurnId: null };
      running.parts.push(part);
      bySession.set(sessionId, running);
    },
    noteEnd(sessionId: string, endedTurnId: string): void {
      const { parts = [] } = runningOf(sessionId) ?? {};
      bySession.set(sessionId, { parts, endedTurnId });
    },
    /** For a turn that was given up before its end was heard. */
    clearRunning: (sessionId: string) => runningOf(sessionId) && bySession.delete(sessionId),
    clear: (sessionId: string) => bySession.delete(sessionId),
    ofNewestTurn(
      sessionId: string,
      turnId: string,
      isRunning: boolean,
    ): readonly CloudDelegateCitationsInput[] {
      const newest = bySession.get(sessionId);
      return newest?.endedTurnId === (isRunning ? null : turnId) ? newest.parts : [];
    },
  };
}

export function showOnPages(bridge: Bridge, sessionId: string, part: CloudDelegateCitationsInput): void {
  bridge.shownCitations.note(sessionId, part);
  for (const { pipeline } of subscriptionsOf(bridge, sessionId)) pipeline.applyCloudDelegateCitations(part);
}

export function showCitationsAgain({ shownCitations }: Bridge, subscription: Subscription): void {
  const { sessionId, lastTurnId, pipeline } = subscription;
  for (const part of shownCitations.ofNewestTurn(sessionId, lastTurnId, pipeline.runningTurns > 0))
    pipeline.applyCloudDelegateCitations(part);
}
