// Records the files that the agent has presented to the user, and what became of each: saved, rejected, expired or
// failed. The engine may report a presentation again after a restart. Thanks to these records, the user isn't asked
// about the same file twice.
import path from 'node:path';
import { CLOUD_TASK_TURN_PREFIX } from '#shared/protocol/bridgeTables.ts';
import { isWholeNumber, toText } from '#shared/simpleValues.ts';
import { createLocalId, hashIdentity } from '../local-agent-crypto.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { assertId, CANDIDATE_ID_PATTERN } from './inputChecks.ts';
import type { OwnerRequest, WorkspaceRequest } from './records.ts';

const ARTIFACT_TERMINAL_STATUSES = ['created', 'rejected', 'expired', 'failed'] as const;
export const ARTIFACT_CANDIDATE_STATUSES = ['proposed', ...ARTIFACT_TERMINAL_STATUSES] as const;
export type ArtifactCandidateStatus = (typeof ARTIFACT_CANDIDATE_STATUSES)[number];
export type ArtifactOperation = 'create' | 'overwrite';

export interface ArtifactRow {
  readonly id: number;
  readonly candidate_id: string;
  readonly owner_scope_hash: string;
  readonly session_id: string;
  readonly turn_id: string;
  readonly presented_event_seq: number;
  readonly presented_file_index: number;
  readonly source_instance_id: string;
  readonly status: ArtifactCandidateStatus;
  readonly artifact_id: string | null;
  readonly file_id: string | null;
  readonly workspace_id: string | null;
  readonly display_name_enc: Uint8Array | null;
  /** The file's path in the workspace. Saved before the file is written. */
  readonly relative_path_enc: Uint8Array | null;
  readonly sandbox_path_enc: Uint8Array | null;
  readonly content_hash: string | null;
  readonly media_type: string | null;
  readonly size_bytes: number | null;
  readonly content_version: string | null;
  readonly operation: ArtifactOperation | null;
  readonly error_code: string | null;
  readonly sandbox_cleaned_at: string | null;
  readonly presented_at: string;
  readonly created_at: string;
  readonly decided_at: string | null;
}

export interface ArtifactCandidateRecord
  extends Omit<
    ArtifactRow,
    | 'id'
    | 'owner_scope_hash'
    | 'display_name_enc'
    | 'relative_path_enc'
    | 'sandbox_path_enc'
    | 'content_hash'
    | 'sandbox_cleaned_at'
  > {
  readonly ledger_row_id: number;
  readonly display_name: string | null;
  readonly has_pending_commit: boolean;
}

export interface CandidateRequest extends OwnerRequest {
  readonly candidateId: string;
}

interface PresentedEventRequest extends OwnerRequest {
  readonly sessionId: string;
  readonly turnId: string;
  readonly presentedEventSeq: number;
}

interface RegistrationRequest extends PresentedEventRequest, CandidateRequest {
  readonly presentedFileIndex: number;
  readonly sourceInstanceId: string;
  /** Path of the presented file in the agent's sandbox. The records that the store returns don't contain it. */
  readonly sandboxPath?: string;
  readonly displayName?: string;
  readonly presentedAt?: string;
}

/**
 * Registers a presented file as a candidate. If the file is registered already under another candidate id, returns the
 * old record, with `existing` true.
 */
export function registerArtifactCandidate(
  context: StoreContext,
  request: RegistrationRequest,
): { readonly record: ArtifactCandidateRecord; readonly existing: boolean } {
  const { database } = context;
  const { sessionId, turnId, presentedEventSeq, presentedFileIndex, sourceInstanceId } = request;
  assertId(request.candidateId, CANDIDATE_ID_PATTERN, 'candidate id');
  if (!isWholeNumber(presentedEventSeq, 0)) throw storeError('PRESENTED_SEQ_INVALID');
  if (!isWholeNumber(presentedFileIndex, 0)) throw storeError('PRESENTED_INDEX_INVALID');
  if (!sessionId || !turnId || !sourceInstanceId) throw storeError('CANDIDATE_BINDING_INVALID');
  const presentationKey = [
    hashIdentity(request.ownerScope),
    sessionId,
    turnId,
    presentedEventSeq,
    presentedFileIndex,
  ];
  const now = context.timestamp();
  database.run(
    `INSERT INTO artifact_candidate_records (owner_scope_hash, session_id, turn_id, presented_event_seq,
       presented_file_index, candidate_id, source_instance_id, status, display_name_enc, sandbox_path_enc,
       presented_at, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, 'proposed', ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    ...presentationKey,
    request.candidateId,
    sourceInstanceId,
    database.seal(toText(request.displayName)),
    database.seal(toText(request.sandboxPath)),
    request.presentedAt || now,
    now,
  );
  const row = database.get<ArtifactRow>(
    `SELECT * FROM artifact_candidate_records WHERE owner_scope_hash = ? AND session_id = ? AND turn_id = ?
       AND presented_event_seq = ? AND presented_file_index = ?`,
    ...presentationKey,
  );
  if (!row) throw storeError('CANDIDATE_REGISTER_FAILED');
  return { record: publicCandidate(context, row), existing: row.candidate_id !== request.candidateId };
}

export function publicCandidate({ database }: StoreContext, row: ArtifactRow): ArtifactCandidateRecord {
  return {
    ledger_row_id: row.id,
    candidate_id: row.candidate_id,
    session_id: row.session_id,
    turn_id: row.turn_id,
    presented_event_seq: row.presented_event_seq,
    presented_file_index: row.presented_file_index,
    source_instance_id: row.source_instance_id,
    status: row.status,
    artifact_id: row.artifact_id || null,
    file_id: row.file_id,
    workspace_id: row.workspace_id,
    display_name: row.display_name_enc && database.unseal(row.display_name_enc),
    media_type: row.media_type || null,
    size_bytes: row.size_bytes,
    content_version: row.content_version,
    operation: row.operation,
    error_code: row.error_code,
    has_pending_commit: row.relative_path_enc !== null,
    presented_at: row.presented_at,
    created_at: row.created_at,
    decided_at: row.decided_at,
  };
}

/** Returns the candidates that the agent presented in one event, in the order of their files. */
export function findArtifactCandidatesForEvent(
  context: StoreContext,
  { ownerScope, sessionId, turnId, presentedEventSeq }: PresentedEventRequest,
): ArtifactCandidateRecord[] {
  return context.database
    .all<ArtifactRow>(
      `SELECT * FROM artifact_candidate_records
       WHERE owner_scope_hash = ? AND session_id = ? AND turn_id = ? AND presented_event_seq = ?
       ORDER BY presented_file_index`,
      hashIdentity(ownerScope),
      sessionId,
      turnId,
      presentedEventSeq,
    )
    .map((row) => publicCandidate(context, row));
}

function findCandidateRow(
  { database }: StoreContext,
  { ownerScope, candidateId }: CandidateRequest,
): ArtifactRow | undefined {
  return database.get<ArtifactRow>(
    'SELECT * FROM artifact_candidate_records WHERE candidate_id = ? AND owner_scope_hash = ?',
    assertId(candidateId, CANDIDATE_ID_PATTERN, 'candidate id'),
    hashIdentity(ownerScope),
  );
}

export function requireCandidateRow(context: StoreContext, request: CandidateRequest): ArtifactRow {
  const row = findCandidateRow(context, request);
  if (!row) throw storeError('CANDIDATE_NOT_FOUND');
  return row;
}

export function getArtifactCandidateRecord(
  context: StoreContext,
  request: CandidateRequest,
): ArtifactCandidateRecord | null {
  const row = findCandidateRow(context, request);
  return row ? publicCandidate(context, row) : null;
}

/**
 * Returns the session's candidates that have one of the given statuses, in the order in which they were presented.
 * Without `statuses`, returns an empty list.
 */
export function listArtifactCandidateRecords(
  context: StoreContext,
  request: OwnerRequest & { readonly sessionId: string; readonly statuses?: readonly string[] },
): ArtifactCandidateRecord[] {
  const statuses = ARTIFACT_CANDIDATE_STATUSES.filter((status) => request.statuses?.includes(status));
  if (statuses.length === 0) return [];
  return context.database
    .all<ArtifactRow>(
      `SELECT * FROM artifact_candidate_records
       WHERE owner_scope_hash = ? AND session_id = ? AND status IN (SELECT value FROM json_each(?))
       ORDER BY presented_event_seq, presented_file_index`,
      hashIdentity(request.ownerScope),
      request.sessionId,
      JSON.stringify(statuses),
    )
    .map((row) => publicCandidate(context, row));
}

/**
 * Records that the agent has written the file with a tool, in this session and under this name. The record has no
 * artifact id, so pages don't show the file below an answer.
 */
export function recordFileByAgent(
  context: StoreContext,
  {
    fileId,
    nameByAgent,
    ...request
  }: WorkspaceRequest & {
    readonly sessionId: string;
    readonly fileId: string;
    readonly nameByAgent: string;
  },
): void {
  const candidate = {
    ...request,
    candidateId: createLocalId('ac'),
    turnId: fileId,
    presentedEventSeq: 0,
    presentedFileIndex: 0,
    sourceInstanceId: 'tool',
    displayName: nameByAgent,
  };
  registerArtifactCandidate(context, candidate);
  updateIfProposed(context, candidate, {
    status: 'created',
    file_id: fileId,
    workspace_id: request.workspaceId,
    decided_at: context.timestamp(),
  });
}

/**
 * Returns the files of the workspace that the agent has written: for each file id, the name that the agent gave the file
 * in this session. The name is null if another session has written the file, or was the last to replace it.
 */
export function listNamesByAgent(
  context: StoreContext,
  { ownerScope, workspaceId, sessionId }: WorkspaceRequest & { readonly sessionId: string },
): Map<string | null, string | null> {
  const rows = context.database.all<ArtifactRow>(
    `SELECT * FROM artifact_candidate_records
     WHERE owner_scope_hash = ? AND workspace_id = ? AND status = 'created' ORDER BY decided_at, id`,
    hashIdentity(ownerScope),
    workspaceId,
  );
  const names = new Map<string | null, string | null>();
  for (const row of rows) {
    if (row.session_id === sessionId) names.set(row.file_id, nameByAgent(context, row));
    // If two sessions have created the same document, there is only one file, and it belongs to both.
    else if (!names.has(row.file_id) || row.operation === 'overwrite') names.set(row.file_id, null);
  }
  return names;
}

/**
 * Returns the file's name in the sandbox, because the file may have been saved under another name. In the sandbox, files
 * from the cloud have only ids as names, and files from tools were never there. So the recorded name is returned for
 * these.
 */
function nameByAgent(
  { database }: StoreContext,
  { turn_id, display_name_enc, sandbox_path_enc }: ArtifactRow,
): string | null {
  const sandboxPath = sandbox_path_enc && database.unseal(sandbox_path_enc);
  if (sandboxPath && !turn_id.startsWith(CLOUD_TASK_TURN_PREFIX)) return path.basename(sandboxPath);
  return display_name_enc && database.unseal(display_name_enc);
}

/**
 * Removes all names, and the session's id, from the records of a deleted session. The records themselves stay: other
 * sessions must still learn that they haven't written these files.
 */
export function anonymizeArtifactRecords(
  { database }: StoreContext,
  { ownerScope, sessionId }: OwnerRequest & { readonly sessionId: string },
): void {
  database.run(
    `UPDATE artifact_candidate_records
     SET session_id = candidate_id, display_name_enc = NULL, relative_path_enc = NULL, sandbox_path_enc = NULL
     WHERE owner_scope_hash = ? AND session_id = ?`,
    hashIdentity(ownerScope),
    sessionId,
  );
}

type StatusWithoutFile = Exclude<ArtifactCandidateStatus, 'proposed' | 'created'>;

/** Records that the candidate was rejected, has expired or has failed. Throws if it is already decided. */
export function markArtifactCandidateTerminal(
  context: StoreContext,
  {
    status,
    errorCode,
    ...request
  }: CandidateRequest & { readonly status: StatusWithoutFile; readonly errorCode?: string | null },
): true {
  if (!['rejected', 'expired', 'failed'].includes(status)) throw storeError('CANDIDATE_STATUS_INVALID');
  assertId(request.candidateId, CANDIDATE_ID_PATTERN, 'candidate id');
  const changes = { status, error_code: errorCode || null, decided_at: context.timestamp() };
  updateProposedOrThrow(context, request, changes);
  return true;
}

/** Updates an undecided candidate. Throws if it is already decided. */
export function updateProposedOrThrow(...args: Parameters<typeof updateIfProposed>): void {
  if (!updateIfProposed(...args)) throw storeError('CANDIDATE_STATE_CHANGED');
}

/** Updates an undecided candidate. Returns false, and changes nothing, if it is already decided. */
export function updateIfProposed(
  { database }: StoreContext,
  { ownerScope, candidateId }: CandidateRequest,
  changes: Partial<Omit<ArtifactRow, 'id' | 'candidate_id' | 'owner_scope_hash'>>,
): boolean {
  const assignments = Object.keys(changes).map((column) => `${column} = ?`);
  const changedRows = database.run(
    `UPDATE artifact_candidate_records SET ${assignments.join(', ')}
     WHERE candidate_id = ? AND owner_scope_hash = ? AND status = 'proposed'`,
    ...Object.values(changes),
    candidateId,
    hashIdentity(ownerScope),
  );
  return changedRows === 1;
}

/**
 * Marks all undecided candidates of the owner as expired and returns their number. Called after a restart, when the
 * user can no longer decide about them.
 */
export function expirePendingArtifactCandidates(context: StoreContext, { ownerScope }: OwnerRequest): number {
  return context.database.run(
    `UPDATE artifact_candidate_records SET status = 'expired', decided_at = ?
     WHERE owner_scope_hash = ? AND status = 'proposed'`,
    context.timestamp(),
    hashIdentity(ownerScope),
  );
}
