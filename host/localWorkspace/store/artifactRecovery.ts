// Cleans up after the last run of the application: finishes or gives up the commits of artifacts that a crash
// interrupted, and deletes sandbox files that are no longer needed.
import { hash } from 'node:crypto';
import { existsSync, lstatSync, readFileSync, statSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { removeFile } from '../../common/removal.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import { stagingPath } from './artifactCommit.ts';
import { type ArtifactRow, updateIfProposed } from './artifactLedger.ts';
import type { StoreContext } from './context.ts';
import { sanitizeErrorCode } from './errors.ts';
import { indexFile } from './fileIndex.ts';
import { isConfined, resolve } from './paths.ts';
import { type DecodedWorkspace, type OwnerRequest, requireWorkspace } from './records.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

export interface ArtifactReconcileItem {
  readonly candidateId: string;
  readonly outcome: string;
}

type PendingCommit = ArtifactRow & { readonly relative_path_enc: Uint8Array };

/**
 * Finishes or gives up the commits that a crash interrupted. An error in one commit becomes its outcome and doesn't
 * stop the others. Call this before expirePendingArtifactCandidates, which closes all undecided candidates.
 */
export function reconcileArtifactCommitStaging(
  context: StoreContext,
  { ownerScope }: OwnerRequest,
): ArtifactReconcileItem[] {
  const pendingCommits = context.database.all<PendingCommit>(
    `SELECT * FROM artifact_candidate_records
     WHERE owner_scope_hash = ? AND status = 'proposed' AND relative_path_enc IS NOT NULL ORDER BY id`,
    hashIdentity(ownerScope),
  );
  return pendingCommits.map((row) => {
    const candidateId = row.candidate_id;
    try {
      return { candidateId, outcome: reconcileCommit(context, ownerScope, row) };
    } catch (error) {
      return { candidateId, outcome: `reconcile-error:${sanitizeErrorCode(error)}` };
    }
  });
}

function reconcileCommit(context: StoreContext, ownerScope: string, row: PendingCommit): string {
  const request = { ownerScope, candidateId: row.candidate_id };
  const relativePath = context.database.unseal(row.relative_path_enc);
  const markFailed = (error_code: string) =>
    updateIfProposed(context, request, { status: 'failed', error_code, decided_at: context.timestamp() });

  let workspace: DecodedWorkspace;
  try {
    workspace = requireWorkspace(context, { ownerScope, workspaceId: row.workspace_id ?? '' });
  } catch {
    markFailed('WORKSPACE_UNAVAILABLE');
    return 'failed-workspace-unavailable';
  }
  const { target } = resolve(workspace, relativePath);
  const stagingFile = stagingPath(target, row.candidate_id);
  const wasStaged = existsSync(stagingFile);
  removeFile(stagingFile);
  if (!existsSync(target)) return wasStaged ? 'rolled-back-staging' : 'untouched';
  if (!hasExpectedContent(context, target, row)) {
    markFailed('CONTENT_MISMATCH');
    return 'rolled-back-content-mismatch';
  }
  const file = indexFile(
    context,
    workspace,
    target,
    row.operation === 'create' ? { area: 'output_file' } : {},
  );
  const isFinalized = updateIfProposed(context, request, {
    status: 'created',
    file_id: file.id,
    size_bytes: file.size,
    content_version: file.version,
    decided_at: context.timestamp(),
  });
  return isFinalized ? 'finalized' : 'already-terminal';
}

function hasExpectedContent(
  { limits }: StoreContext,
  target: string,
  { content_hash }: ArtifactRow,
): boolean {
  return (
    statSync(target).size <= limits.maxArtifactFileBytes &&
    hash('sha256', readFileSync(target)) === content_hash
  );
}

/**
 * Deletes the sandbox files of decided candidates. Files outside the sandbox are never deleted. If a file can't be
 * deleted, the next call tries again.
 */
export function cleanupArtifactSandboxOriginals(
  context: StoreContext,
  {
    ownerScope,
    sandboxRoot,
    now = context.now(),
    expiredRetentionMs = DAY_MS,
  }: OwnerRequest & {
    readonly sandboxRoot: string;
    readonly now?: number;
    /** How long the files of expired candidates are kept. The files of other decided candidates are deleted at once. */
    readonly expiredRetentionMs?: number;
  },
): { readonly cleaned: number; readonly failed: number } {
  const expiredBefore = new Date(now - Math.max(0, expiredRetentionMs)).toISOString();
  const originals = context.database.all<Pick<ArtifactRow, 'id' | 'sandbox_path_enc'>>(
    `SELECT id, sandbox_path_enc FROM artifact_candidate_records
     WHERE owner_scope_hash = ? AND sandbox_path_enc IS NOT NULL AND sandbox_cleaned_at IS NULL
       AND (status IN ('created', 'rejected', 'failed') OR (status = 'expired' AND decided_at <= ?))`,
    hashIdentity(ownerScope),
    expiredBefore,
  );
  const removedIds = originals.filter((row) => removeOriginal(context, sandboxRoot, row)).map(({ id }) => id);
  context.database.run(
    'UPDATE artifact_candidate_records SET sandbox_cleaned_at = ? WHERE id IN (SELECT value FROM json_each(?))',
    context.timestamp(),
    JSON.stringify(removedIds),
  );
  return { cleaned: removedIds.length, failed: originals.length - removedIds.length };
}

/** Deletes the file if it lies in the sandbox. Returns true if no file is left at its path. */
function removeOriginal(
  { database }: StoreContext,
  sandboxRoot: string,
  { sandbox_path_enc }: Pick<ArtifactRow, 'sandbox_path_enc'>,
): boolean {
  let original = '';
  try {
    if (sandbox_path_enc) original = database.unseal(sandbox_path_enc);
    const target = path.resolve(original);
    if (sandboxRoot && isConfined(path.resolve(sandboxRoot), target) && lstatSync(target).isFile())
      unlinkSync(target);
  } catch {}
  return !existsSync(original);
}
