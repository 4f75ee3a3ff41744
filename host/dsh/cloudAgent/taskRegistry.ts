// The tasks handed to the cloud agent. Within a turn a capability may be delegated once, and once more where that
// failed: each task costs the user points.
import {
  CLOUD_DELEGATE_MAX_AUTO_RETRIES_AFTER_FAILURE,
  type CloudDelegateTerminalStatus,
  isCloudDelegateTerminalStatus,
} from '../../../src/services/dsh/delegationQuality.ts';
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
  /** False for a task that the model did not ask for. */
  readonly countTowardsGate?: boolean;
  /** Where it counts, if not in the session of the call. */
  readonly gateSessionId?: string;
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
  attempts: number;
  lastAt: number;
  /** Null while the latest one runs. */
  lastTerminal: CloudDelegateTerminalStatus | null;
}

type Writable<T> = { -readonly [Key in keyof T]: T[Key] };
interface Held {
  readonly entry: Writable<CloudDelegateTaskEntry>;
  /** What its end changes: an old task must not open or close the gate of a later turn. */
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
  const byCall = new Map<string, Held>();
  const byTask = new Map<string, Held>();
  /** By session, then by capability; for the running turn only. */
  const attempts = new Map<string, Map<string, Attempts>>();

  function removeWhere(matches: (entry: CloudDelegateTaskEntry) => boolean): number {
    const removed = [...byCall].filter(([, { entry }]) => matches(entry));
    for (const [key, held] of removed) {
      byCall.delete(key);
      if (byTask.get(held.entry.taskId) === held) byTask.delete(held.entry.taskId);
    }
    return removed.length;
  }

  function count(sessionId: string, { capabilityId, registeredAt }: Submission): Attempts {
    const ofSession = attempts.get(sessionId) ?? new Map<string, Attempts>();
    attempts.set(sessionId, ofSession);
    const record = ofSession.get(capabilityId) ?? { attempts: 0, lastAt: 0, lastTerminal: null };
    ofSession.set(capabilityId, record);
    record.attempts += 1;
    record.lastAt = registeredAt;
    record.lastTerminal = null;
    return record;
  }

  /** What was delegated after the turn's end belongs to the next one. */
  function clearTurnTerminal(sessionId: string, endedAt = Number.POSITIVE_INFINITY): number {
    const ofSession = attempts.get(sessionId) ?? new Map<string, Attempts>();
    const ended = [...ofSession].filter(([, { lastAt }]) => lastAt <= endedAt);
    for (const [capabilityId] of ended) ofSession.delete(capabilityId);
    if (ofSession.size === 0) attempts.delete(sessionId);
    return ended.length;
  }

  return {
    register({ countTowardsGate = true, gateSessionId, status = 'running', ...submission }: Submission): {
      readonly entry: CloudDelegateTaskEntry;
      readonly created: boolean;
    } {
      const cutoff = now() - ttlMs;
      removeWhere((entry) => (entry.finishedAt ?? entry.registeredAt) <= cutoff);
      const key = idKey(submission.sessionId, submission.callId);
      const known = byCall.get(key);
      if (known) return { entry: known.entry, created: false };
      const held: Held = {
        entry: { ...submission, finishedAt: null, status },
        countedBy: countTowardsGate ? count(gateSessionId ?? submission.sessionId, submission) : null,
      };
      byCall.set(key, held);
      byTask.set(submission.taskId, held);
      return { entry: held.entry, created: true };
    },

    find: (sessionId: string, callId: string): CloudDelegateTaskEntry | null =>
      byCall.get(idKey(sessionId, callId))?.entry ?? null,
    findByTaskId: (taskId: string): CloudDelegateTaskEntry | null => byTask.get(taskId)?.entry ?? null,
    capabilityDelegated: (sessionId: string, capabilityId: string): boolean =>
      attempts.get(sessionId)?.has(capabilityId) === true,

    /** Only answers; registering the next task is what counts it. */
    delegationGate: (sessionId: string, capabilityId: string): CloudDelegationGateDecision =>
      gateDecision(attempts.get(sessionId)?.get(capabilityId)),

    /** The first end stands. The gate may take it for another. */
    markTerminal(
      taskId: string,
      status: CloudDelegateTerminalStatus,
      countsAs = status,
    ): CloudDelegateTaskEntry | null {
      const held = byTask.get(taskId);
      if (!held) return null;
      const { entry, countedBy } = held;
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
      attempts.clear();
      return removeWhere(() => true);
    },
    activeBySession: (sessionId: string): CloudDelegateTaskEntry[] =>
      [...byCall.values()]
        .map(({ entry }) => entry)
        .filter((entry) => entry.sessionId === sessionId && !isCloudDelegateTerminalStatus(entry.status)),
    get size(): number {
      return byCall.size;
    },
  };
}

export type CloudDelegateTaskRegistry = ReturnType<typeof createCloudDelegateTaskRegistry>;

function gateDecision(record: Attempts | undefined): CloudDelegationGateDecision {
  if (!record) return { allowed: true, reason: 'first-attempt' };
  const { attempts, lastTerminal } = record;
  if (lastTerminal === null) return { allowed: false, reason: 'blocked-in-flight' };
  if (lastTerminal !== 'failed' && lastTerminal !== 'cancelled')
    return { allowed: false, reason: 'blocked-terminal' };
  if (attempts >= MAX_ATTEMPTS) return { allowed: false, reason: 'blocked-retry-exhausted' };
  return { allowed: true, reason: lastTerminal === 'failed' ? 'retry-after-failure' : 'after-cancelled' };
}
