// Saves or rejects a candidate. Before saving, the file is read and checked again, because the agent may have changed
// it. If the user can solve a problem, for example by choosing another name, the candidate keeps waiting for a
// decision.
import { hash } from 'node:crypto';
import type { ArtifactDecisionOutcome } from '#shared/protocol/agentRequests.ts';
import { replaceMarkersByNames } from '#shared/resourceMarker.ts';
import { isFilled } from '#shared/simpleValues.ts';
import {
  ARTIFACT_MAX_FILE_BYTES,
  ARTIFACT_MAX_TURN_TOTAL_BYTES,
  type ArtifactDecisionContext,
  type ArtifactDecisionRequest,
  type ArtifactLedger,
  filesForTurnLimit,
  maxArtifactBytes,
  type PendingArtifactCandidate,
} from './candidates.ts';
import { type CommitRequest, commitCandidate, type DecisionResult, failValidation } from './commit.ts';
import { sanitizeArtifactDisplayName, verifyArtifactContent } from './contentChecks.ts';
import { artifactExtensionOf } from './fileTypes.ts';
import type { RegistryState } from './registryState.ts';
import { type ArtifactFile, safeReadArtifactFile } from './safeRead.ts';

/**
 * Checks run from the candidate's status to the sandbox, and only then is the decision carried
 * out. An outcome without a `failureCode` leaves the candidate open, so the page can send another
 * decision for the same ID.
 */
export async function decideCandidate(
  state: RegistryState,
  request: ArtifactDecisionRequest,
  context: ArtifactDecisionContext,
): Promise<ArtifactDecisionOutcome> {
  const { deps, pending } = state;
  const { ownerScope } = context;
  const { candidateId } = request;
  // Has to run before the two lookups, so that they already see candidates whose time has run out.
  pending.expireOverdue(ownerScope);
  const entry = pending.get(ownerScope, candidateId);
  const row = deps.ledger.getArtifactCandidateRecord({ ownerScope, candidateId });
  // The entry in memory and the row in the ledger must both exist, and the row must still be open.
  // If only the row is left and says `expired`, the page learns that; everything else is
  // `not-found`.
  if (entry === null || row?.status !== 'proposed')
    return { outcome: row?.status === 'expired' ? 'expired' : 'not-found' };
  const endCandidate = (status: 'rejected' | 'expired' | 'failed', code: string) => {
    pending.end(ownerScope, candidateId, status, code);
    deps.onCandidatesChanged?.(entry.sessionId);
  };
  if (deps.currentInstanceId() !== row.source_instance_id) {
    endCandidate('expired', 'INSTANCE_STALE');
    return { outcome: 'expired' };
  }
  // Stands before the rejection, so without a sandbox neither decision is carried out and the
  // candidate stays as it is.
  if (deps.sandboxRoot() === null) return { outcome: 'validation-failed', reason: 'SANDBOX_UNAVAILABLE' };
  if (request.decision === 'reject') {
    endCandidate('rejected', 'USER_REJECT');
    pending.removeOriginal(entry);
    return { outcome: 'rejected' };
  }
  // Holds while the save is awaited. The `finally` block resets it on every path, even after an
  // error, so a candidate that can be tried again doesn't stay in this state.
  entry.state = 'committing';
  try {
    const { outcome, failureCode } = await saveCandidate(state, entry, request, context);
    if (failureCode !== undefined) endCandidate('failed', failureCode);
    return outcome;
  } finally {
    entry.state = 'proposed';
  }
}

/**
 * Each step returns either its data or a `DecisionResult`. Only the latter has the property
 * `outcome`, which is how a failure is recognized and passed on unchanged.
 */
async function saveCandidate(
  state: RegistryState,
  entry: PendingArtifactCandidate,
  request: ArtifactDecisionRequest,
  context: ArtifactDecisionContext,
): Promise<DecisionResult> {
  const file = rereadFile(state, entry);
  if ('outcome' in file) return file;
  const commitRequest = buildCommitRequest(state, entry, file, request, context);
  return 'outcome' in commitRequest ? commitRequest : commitCandidate(state, entry, commitRequest);
}

/**
 * Every failure here carries a `failureCode` and so ends the candidate: another name or workspace
 * wouldn't help if the file itself is no longer the one that was checked.
 */
function rereadFile(
  { deps, io }: RegistryState,
  entry: PendingArtifactCandidate,
): ArtifactFile | DecisionResult {
  const { folder, sandboxPath, validated } = entry;
  const sandboxRoot = deps.sandboxRoot() ?? '';
  const readResult = safeReadArtifactFile(io, sandboxRoot, sandboxPath, ARTIFACT_MAX_FILE_BYTES, folder);
  // The prefix tells failures of reading from those of the content check in the ledger. Both can
  // report `EMPTY_CONTENT`, for example, which is recorded as `READ_EMPTY_CONTENT` here.
  if (!readResult.ok) return failValidation(readResult.code, `READ_${readResult.code}`);
  entry.writtenAt = readResult.writtenAt;
  const verdict = verifyArtifactContent(validated.extension, readResult.bytes);
  if (!verdict.ok) return failValidation(verdict.code, verdict.code);
  // The read above used one limit for all types. This one depends on the extension.
  if (readResult.size > maxArtifactBytes(validated.extension))
    return failValidation('FILE_TOO_LARGE', 'FILE_TOO_LARGE');
  // Must compare the bytes as the agent left them, so it comes before the markers are replaced,
  // which changes the hash.
  if (readResult.contentHash !== validated.contentHash)
    return failValidation('CONTENT_MUTATED', 'CONTENT_MUTATED');
  return verdict.mediaType.startsWith('text/') ? replaceFileMarkers(readResult) : readResult;
}

/**
 * Replaces the markers of the user's files with the files' names. The agent may have copied markers into its own text.
 */
function replaceFileMarkers(file: ArtifactFile): ArtifactFile {
  // The content has already passed the strict UTF-8 check, so decoding and encoding it again loses
  // nothing.
  const text = Buffer.from(file.bytes).toString();
  const textWithNames = replaceMarkersByNames(text);
  if (textWithNames === text) return file;
  const bytes = Buffer.from(textWithNames);
  // Size and hash must describe the new bytes, because the turn's limit counts this size and the
  // ledger receives this hash.
  return { ...file, bytes, size: bytes.length, contentHash: hash('sha256', bytes) };
}

/**
 * Turns the decision into a request for the ledger. None of its failures has a `failureCode`, so
 * the candidate survives them all and the user can choose again.
 */
function buildCommitRequest(
  { deps }: RegistryState,
  { candidateId, sessionId, turnId, validated, workspaceId: questionWorkspaceId }: PendingArtifactCandidate,
  { bytes, size, contentHash }: ArtifactFile,
  request: ArtifactDecisionRequest,
  { ownerScope, activeWorkspaceId }: ArtifactDecisionContext,
): CommitRequest | DecisionResult {
  const savedFiles = filesForTurnLimit(deps.ledger, { ownerScope, sessionId, turnId });
  // The sum starts with the size of this file, and rows without a size count as 0. A total exactly
  // at the limit is still allowed.
  const sizeOfTurn = savedFiles.reduce((sum, row) => sum + (row.size_bytes ?? 0), size);
  if (sizeOfTurn > ARTIFACT_MAX_TURN_TOTAL_BYTES) return { outcome: { outcome: 'turn-limit-exceeded' } };
  // The order matters: the workspace stored with the candidate comes before the active one. A new
  // file goes to the first, while a file to replace is looked up in both.
  const workspaceIds = [questionWorkspaceId, activeWorkspaceId].filter(isFilled);
  if (workspaceIds.length === 0) return { outcome: { outcome: 'workspace-unavailable' } };
  const { extension, mediaType } = validated;
  const content = { ownerScope, candidateId, bytes, contentHash, mediaType };
  if (request.decision === 'create') {
    // A name from the user is checked again and refused if it doesn't fit. For a `.docx`
    // candidate, `a.pdf` gives null instead of being renamed.
    const name =
      request.displayName === undefined
        ? validated.displayName
        : sanitizeArtifactDisplayName(request.displayName, extension);
    if (name === null) return failValidation('DISPLAY_NAME_INVALID');
    return {
      ...content,
      operation: 'create',
      workspaceId: workspaceIds[0],
      relativePath: name,
      displayName: name,
    };
  }
  const { overwriteFileId: fileId, overwriteContentVersion: expectedVersion } = request;
  if (!isFilled(fileId) || !isFilled(expectedVersion)) return failValidation('OVERWRITE_TARGET_INVALID');
  // If both workspaces know the file, the first match wins.
  const [target] = workspaceIds.flatMap((workspaceId) =>
    findOverwriteTarget(deps.ledger, { ownerScope, workspaceId, fileId }),
  );
  if (!target) return { outcome: { outcome: 'not-found' } };
  const { workspaceId, relativePath, name } = target;
  // The new content must fit the old name: a `.docx` candidate can't replace `a.pdf`. A file of an
  // unsupported type gives null and never matches.
  if (artifactExtensionOf(relativePath) !== extension) return failValidation('FORMAT_MISMATCH');
  // `expectedVersion` comes from the page's request. If the store reports a `VERSION_CONFLICT`,
  // the page gets `version-mismatch` and the candidate stays open.
  const replacedFile = {
    workspaceId,
    relativePath,
    displayName: name,
    overwriteFileId: fileId,
    expectedVersion,
  };
  return { ...content, operation: 'overwrite', ...replacedFile };
}

/** Returns a list with the file to replace, or an empty list if the file isn't in this workspace. */
function findOverwriteTarget(
  ledger: ArtifactLedger,
  request: Parameters<ArtifactLedger['getArtifactOverwriteTarget']>[0],
) {
  // Any error counts as "not here", so that the search can go on in the other workspace.
  try {
    return [ledger.getArtifactOverwriteTarget(request)];
  } catch {
    return [];
  }
}
