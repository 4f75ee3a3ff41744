// Remembers the tasks sent to the cloud agent and limits their number, because each costs the user points. A turn may
// request the same work once, and once more if the first attempt failed or was cancelled.
import {
  CLOUD_DELEGATE_MAX_AUTO_RETRIES_AFTER_FAILURE,
  type CloudDelegateTerminalStatus,
  isCloudDelegateTerminalStatus,
} from '#shared/delegationQuality.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { idKey } from '../tools/idKey.ts';

export const CLOUD_DELEGATE_REGISTRY_DEFAULT_TTL_MS = 15 * 60 * 1000;
const MAX_ATTEMPTS = 1 + CLOUD_DELEGATE_MAX_AUTO_RETRIES_AFTER_FAILURE;

export interface CloudDelegateTaskEntry {
  readonly taskId: string;
  readonly sessionId: string;
  readonly callId: string;
  readonly requestId: string;
  readonly capabilityId: string;
  readonly registeredAt: number;
  readonly finishedAt: number | null;
  readonly status: 'running' | CloudDelegateTerminalStatus;
}

type Submission = Omit<CloudDelegateTaskEntry, 'finishedAt' | 'status'> & {
  readonly status?: CloudDelegateTaskEntry['status'];
  /** False if the task doesn't count towards the limit of a turn. */
  readonly countTowardsGate?: boolean;
  /** The session whose turn counts the task. By default, the session of the call. */
  readonly countingSessionId?: string;
};

export interface CloudDelegationGateDecision {
  readonly allowed: boolean;
  readonly reason:
    | 'first-attempt'
    | 'blocked-in-flight'
    | 'after-cancelled'
    | 'retry-after-failure'
    | 'blocked-retry-exhausted'
    | 'blocked-terminal';
}

interface Attempts {
  count: number;
  lastAt: number;
  /** How the latest attempt ended. Null while it is running. */
  lastTerminal: CloudDelegateTerminalStatus | null;
}

type Writable<T> = { -readonly [Key in keyof T]: T[Key] };
interface RegisteredTask {
  readonly entry: Writable<CloudDelegateTaskEntry>;
  /**
   * The attempts counted for the task's own turn. If the task ends after this turn, the limits of later turns don't
   * change.
   */
  readonly countedBy: Attempts | null;
}

export function createCloudDelegateTaskRegistry({
  ttlMs = CLOUD_DELEGATE_REGISTRY_DEFAULT_TTL_MS,
  now = Date.now,
  logger,
}: {
  readonly ttlMs?: number;
  readonly now?: () => number;
  readonly logger?: Pick<BoundedLogger, 'info'>;
} = {}) {
  const taskByCall = new Map<string, RegisteredTask>();
  const taskById = new Map<string, RegisteredTask>();
  /** The attempts in each session's running turn, by session and then by capability. */
  const attemptsBySession = new Map<string, Map<string, Attempts>>();

  function removeWhere(matches: (entry: CloudDelegateTaskEntry) => boolean): number {
    const removedTasks = [...taskByCall].filter(([, { entry }]) => matches(entry));
    for (const [key, task] of removedTasks) {
      taskByCall.delete(key);
      if (taskById.get(task.entry.taskId) === task) taskById.delete(task.entry.taskId);
    }
    return removedTasks.length;
  }

  function countAttempt(sessionId: string, { capabilityId, registeredAt }: Submission): Attempts {
    const attemptsByCapability = attemptsBySession.get(sessionId) ?? new Map<string, Attempts>();
    attemptsBySession.set(sessionId, attemptsByCapability);
    const record = attemptsByCapability.get(capabilityId) ?? { count: 0, lastAt: 0, lastTerminal: null };
    attemptsByCapability.set(capabilityId, record);
    record.count += 1;
    record.lastAt = registeredAt;
    record.lastTerminal = null;
    return record;
  }

  /** Resets the limits of a turn that has ended. Work requested after `endedAt` belongs to the next turn. */
  function clearTurnTerminal(sessionId: string, endedAt = Number.POSITIVE_INFINITY): number {
    const attemptsByCapability = attemptsBySession.get(sessionId) ?? new Map<string, Attempts>();
    const endedAttempts = [...attemptsByCapability].filter(([, { lastAt }]) => lastAt <= endedAt);
    for (const [capabilityId] of endedAttempts) attemptsByCapability.delete(capabilityId);
    if (attemptsByCapability.size === 0) attemptsBySession.delete(sessionId);
    return endedAttempts.length;
  }

  return {
    register({ countTowardsGate = true, countingSessionId, status = 'running', ...submission }: Submission): {
      readonly entry: CloudDelegateTaskEntry;
      readonly created: boolean;
    } {
      const cutoff = now() - ttlMs;
      removeWhere((entry) => (entry.finishedAt ?? entry.registeredAt) <= cutoff);
      const key = idKey(submission.sessionId, submission.callId);
      const known = taskByCall.get(key);
      if (known) return { entry: known.entry, created: false };
      const task: RegisteredTask = {
        entry: { ...submission, finishedAt: null, status },
        countedBy: countTowardsGate
          ? countAttempt(countingSessionId ?? submission.sessionId, submission)
          : null,
      };
      taskByCall.set(key, task);
      taskById.set(submission.taskId, task);
      return { entry: task.entry, created: true };
    },

    find: (sessionId: string, callId: string): CloudDelegateTaskEntry | null =>
      taskByCall.get(idKey(sessionId, callId))?.entry ?? null,
    findByTaskId: (taskId: string): CloudDelegateTaskEntry | null => taskById.get(taskId)?.entry ?? null,
    capabilityDelegated: (sessionId: string, capabilityId: string): boolean =>
      attemptsBySession.get(sessionId)?.has(capabilityId) === true,

    /** Tells whether the turn may request the work. This doesn't count as an attempt: `register` does. */
    delegationGate: (sessionId: string, capabilityId: string): CloudDelegationGateDecision =>
      decideGate(attemptsBySession.get(sessionId)?.get(capabilityId)),

    /**
     * Marks the task as ended, unless it had ended before. The turn's limit treats the task as if it ended with
     * `countsAs`.
     */
    markTerminal(
      taskId: string,
      status: CloudDelegateTerminalStatus,
      countsAs = status,
    ): CloudDelegateTaskEntry | null {
      const task = taskById.get(taskId);
      if (!task) return null;
      const { entry, countedBy } = task;
      if (isCloudDelegateTerminalStatus(entry.status)) return entry;
      entry.status = status;
      entry.finishedAt = now();
      if (countedBy) countedBy.lastTerminal = countsAs;
      logger?.info(`cloud delegate task terminal: status=${status}`);
      return entry;
    },

    clearTurnTerminal,
    clearSession(sessionId: string): number {
      clearTurnTerminal(sessionId);
      return removeWhere((entry) => entry.sessionId === sessionId);
    },
    disposeAll(): number {
      attemptsBySession.clear();
      return removeWhere(() => true);
    },
    activeBySession: (sessionId: string): CloudDelegateTaskEntry[] =>
      [...taskByCall.values()]
        .map(({ entry }) => entry)
        .filter((entry) => entry.sessionId === sessionId && !isCloudDelegateTerminalStatus(entry.status)),
    get size(): number {
      return taskByCall.size;
    },
  };
}

export type CloudDelegateTaskRegistry = ReturnType<typeof createCloudDelegateTaskRegistry>;

function decideGate(record: Attempts | undefined): CloudDelegationGateDecision {
  if (!record) return { allowed: true, reason: 'first-attempt' };
  const { count, lastTerminal } = record;
  if (lastTerminal === null) return { allowed: false, reason: 'blocked-in-flight' };
  if (lastTerminal !== 'failed' && lastTerminal !== 'cancelled')
    return { allowed: false, reason: 'blocked-terminal' };
  if (count >= MAX_ATTEMPTS) return { allowed: false, reason: 'blocked-retry-exhausted' };
  return { allowed: true, reason: lastTerminal === 'failed' ? 'retry-after-failure' : 'after-cancelled' };
}
