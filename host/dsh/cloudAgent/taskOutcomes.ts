// Keeps the results of the latest cloud tasks for half an hour. So the host needn't ask the cloud for a result again
// when the user saves a file from it.
import type { CloudDelegateTerminalStatus } from '#shared/delegationQuality.ts';
import { dropOldest } from '../../common/dropOldest.ts';
import type { CitationRecord, CloudAgentArtifactSummary } from './client.ts';

/**
 * Counts tasks, not bytes. `remember` applies this limit after adding an entry.
 */
const CLOUD_DELEGATE_OUTCOME_MAX = 64;
const CLOUD_DELEGATE_OUTCOME_TTL_MS = 30 * 60 * 1000;

export interface CloudDelegateTaskOutcome {
  readonly user: string;
  readonly sessionId: string;
  readonly taskId: string;
  readonly capabilityId: string;
  readonly terminalStatus: CloudDelegateTerminalStatus;
  readonly answerText: string;
  readonly isPreview: boolean;
  readonly artifacts: readonly CloudAgentArtifactSummary[];
  readonly citations: readonly CitationRecord[];
  readonly conversationId: string;
}

export type TaskOutcomes = ReturnType<typeof createTaskOutcomes>;

export function createTaskOutcomes(now: () => number) {
  // Keyed by task id alone, so a task has one entry. `find` compares the user and session stored
  // in it.
  const outcomes = new Map<
    string,
    { readonly outcome: CloudDelegateTaskOutcome; readonly capturedAt: number }
  >();

  function removeWhere(matches: (outcome: CloudDelegateTaskOutcome, capturedAt: number) => boolean): void {
    for (const [taskId, { outcome, capturedAt }] of outcomes)
      if (matches(outcome, capturedAt)) outcomes.delete(taskId);
  }
  // No timer runs this: an expired entry stays in the map until the next `remember` or `find`. The
  // limit is inclusive, so a result captured at 0 is gone at 1,800,000 ms.
  const removeExpired = () =>
    removeWhere((_, capturedAt) => capturedAt <= now() - CLOUD_DELEGATE_OUTCOME_TTL_MS);

  return {
    remember(outcome: CloudDelegateTaskOutcome): void {
      removeExpired();
      // `Map.set` keeps the position of an existing key. Deleting first moves a task that is
      // remembered again to the end, among the newest.
      outcomes.delete(outcome.taskId);
      // The copy keeps later changes to the caller's object out of the map. `find` copies again
      // for the same reason.
      outcomes.set(outcome.taskId, { outcome: structuredClone(outcome), capturedAt: now() });
      dropOldest(outcomes, CLOUD_DELEGATE_OUTCOME_MAX);
    },
    find(user: string, sessionId: string, taskId: string): CloudDelegateTaskOutcome | null {
      removeExpired();
      // For an unknown task `outcome` is undefined, so the comparison below fails and the result
      // is null, just as for another user or session.
      const { outcome } = outcomes.get(taskId) ?? {};
      return outcome?.sessionId === sessionId && outcome.user === user ? structuredClone(outcome) : null;
    },
    clearSession: (sessionId: string) => removeWhere((outcome) => outcome.sessionId === sessionId),
    clear: () => outcomes.clear(),
  };
}
