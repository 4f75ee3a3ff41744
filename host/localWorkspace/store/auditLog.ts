// The audit log: which operation ran in which workspace, and how it ended. Events contain no names, paths or texts. Ids
// and versions of files are stored as hashes.
import { toText } from '#shared/simpleValues.ts';
import { errorText } from '../../common/errorText.ts';
import { createLocalId, hashIdentity } from '../local-agent-crypto.ts';
import type { StoreContext } from './context.ts';
import { type LocalWorkspaceErrorCode, sanitizeErrorCode } from './errors.ts';
import { clampLimit } from './inputChecks.ts';

/**
 * The fields are optional, so an event can be logged even if little is known about the operation.
 * The owner, the file id and the version are hashed before they are stored, but `workspaceId` is
 * stored as text.
 */
export interface AuditContext {
  readonly ownerScope?: string;
  readonly workspaceId?: string;
  readonly fileId?: string;
  readonly expectedVersion?: string;
}

export type AuditResult = 'success' | 'failed' | 'conflict' | 'cancelled';

/**
 * The names match the columns selected in `listAuditEvents`, because rows are returned without any
 * mapping. Renaming a field means changing that query too.
 */
export interface AuditEvent {
  readonly id: string;
  readonly operation: string;
  readonly workspace_id: string;
  readonly file_id_digest: string | null;
  readonly result: AuditResult;
  readonly error_code: string | null;
  readonly version_digest: string | null;
  readonly duration_ms: number;
  readonly created_at: string;
}

/**
 * Allows 4 to 49 characters. `appendAuditEvent` drops an event whose name doesn't match, without a
 * warning, so a new operation name has to be checked against this pattern.
 */
const OPERATION_PATTERN = /^[a-z][a-z0-9_]{3,48}$/;
/**
 * `satisfies` checks the spelling against the known codes, while the wider type lets `includes`
 * accept any string.
 */
const CONFLICT_CODES: readonly string[] = [
  'VERSION_CONFLICT',
  'FILE_EXISTS',
] satisfies LocalWorkspaceErrorCode[];
const WRITES_BETWEEN_PRUNES = 100;

/**
 * Runs `work` and logs whether it succeeded. Returns its result or throws its error unchanged. `operation` and
 * `getAuditContext` are called with the result, or with null after a failure.
 */
export function audited<T>(
  context: StoreContext,
  operation: string | ((result: Awaited<T> | null) => string),
  getAuditContext: (result: Awaited<T> | null) => AuditContext,
  work: () => T,
): T {
  // Taken before `work` starts, so that the logged duration covers the whole operation, including
  // the time until a promise settles.
  const startedAt = context.now();
  const logOutcome = (result: Awaited<T> | null, outcome: AuditResult, errorCode: string | null) => {
    const name = typeof operation === 'string' ? operation : operation(result);
    appendAuditEvent(
      context,
      name,
      getAuditContextSafely(getAuditContext, result),
      outcome,
      errorCode,
      startedAt,
    );
  };
  const handleSuccess = (result: Awaited<T>) => {
    logOutcome(result, 'success', null);
    return result;
  };
  const handleFailure = (error: unknown): never => {
    const code = sanitizeErrorCode(error);
    logOutcome(null, CONFLICT_CODES.includes(code) ? 'conflict' : 'failed', code);
    throw error;
  };
  // Only `work` is inside the `try`. If `handleSuccess` were in it too, an error thrown while
  // logging a success would be logged again as a failure.
  let result: T;
  try {
    result = work();
  } catch (error) {
    return handleFailure(error);
  }
  // A synchronous result is returned synchronously, and a promise is logged only once it settles.
  // Passing both handlers to one `then` keeps `handleFailure` from seeing errors of
  // `handleSuccess`.
  return (
    result instanceof Promise
      ? result.then(handleSuccess, handleFailure)
      : handleSuccess(result as Awaited<T>)
  ) as T;
}

/**
 * After a failure the callback gets null and may throw when it reads a field of the result. The
 * event is then logged without ids instead of hiding the error of the operation.
 */
function getAuditContextSafely<T>(getAuditContext: (result: T) => AuditContext, result: T): AuditContext {
  try {
    return getAuditContext(result);
  } catch {
    return {};
  }
}

/** Adds an event to the log. If that fails, prints a warning instead of throwing. */
export function appendAuditEvent(
  context: StoreContext,
  operation: string,
  { ownerScope, workspaceId, fileId, expectedVersion }: AuditContext,
  result: AuditResult,
  errorCode: string | null,
  startedAt: number,
): void {
  if (!context.isOpen || !OPERATION_PATTERN.test(operation)) return;
  try {
    // One reading serves the duration, the timestamp and the pruning. If the clock was set back,
    // for example from 5000 to 4000, the duration is stored as 0 and not as -1000.
    const now = context.now();
    context.database.run(
      `INSERT INTO audit_events (id, owner_scope_hash, operation, workspace_id, file_id_digest, result, error_code,
         version_digest, duration_ms, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      createLocalId('lae'),
      auditOwnerHash(ownerScope),
      operation,
      toText(workspaceId),
      digestOf(fileId),
      result,
      errorCode,
      digestOf(expectedVersion),
      Math.max(0, now - startedAt),
      new Date(now).toISOString(),
    );
    // Counts only successful inserts. Pruning runs at the 100th, 200th and so on, so most writes
    // don't pay for it.
    context.auditWriteCount += 1;
    if (context.auditWriteCount % WRITES_BETWEEN_PRUNES === 0) pruneAuditEvents(context, now);
  } catch (error) {
    console.warn(`[local-workspace] audit write failed: ${errorText(error)}`);
  }
}

/**
 * Writing and listing both use this hash, so an owner finds exactly the events logged under the
 * same scope. A missing or empty scope falls under one shared placeholder.
 */
function auditOwnerHash(ownerScope: string | undefined): string {
  return hashIdentity(ownerScope || 'unknown-owner');
}

function digestOf(value: unknown): string | null {
  const text = toText(value);
  return text === '' ? null : hashIdentity(text);
}

/**
 * Deletes by age first and then by number, counted over all owners together. ISO timestamps in UTC
 * sort like the times themselves, so they can be compared as text. `LIMIT -1` means no limit: with
 * a maximum of 1000 and 1100 events left, the offset skips the newest 1000 and the other 100 are
 * deleted.
 */
function pruneAuditEvents(context: StoreContext, now: number): void {
  const { auditRetentionMs, maxAuditEvents } = context.limits;
  try {
    context.database.run(
      'DELETE FROM audit_events WHERE created_at < ?',
      new Date(now - auditRetentionMs).toISOString(),
    );
    context.database.run(
      `DELETE FROM audit_events WHERE id IN
         (SELECT id FROM audit_events ORDER BY created_at DESC LIMIT -1 OFFSET ?)`,
      maxAuditEvents,
    );
  } catch (error) {
    console.warn(`[local-workspace] audit prune failed: ${errorText(error)}`);
  }
}

/** Returns the owner's events, newest first. */
export function listAuditEvents(
  context: StoreContext,
  { ownerScope, limit }: { ownerScope: string; limit?: number },
): AuditEvent[] {
  if (!context.isOpen) return [];
  // The id settles the order of events from the same millisecond, so that repeated calls list them
  // alike.
  const rows = context.database.all<AuditEvent>(
    `SELECT id, operation, workspace_id, file_id_digest, result, error_code, version_digest, duration_ms, created_at
     FROM audit_events WHERE owner_scope_hash = ? ORDER BY created_at DESC, id DESC LIMIT ?`,
    auditOwnerHash(ownerScope),
    clampLimit(limit, 100, 1000),
  );
  return rows.map((row) => ({ ...row }));
}

/** Logs that the user cancelled an operation in a dialog. */
export function noteUserCancelled(
  context: StoreContext,
  operation: string,
  auditContext: AuditContext = {},
): void {
  // The start time is taken only now, so the duration is about zero and doesn't tell how long the
  // dialog was open.
  appendAuditEvent(context, operation, auditContext, 'cancelled', null, context.now());
}
