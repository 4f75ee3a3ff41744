// Carries out what was decided about a candidate. To be saved, its file is read and checked anew: the agent may have
// changed it while it waited. What another decision can put right leaves the candidate as it was.
import { hash } from 'node:crypto';
import type { ArtifactDecisionOutcome } from '../../../src/services/dsh/protocol/agentRequests.ts';
import { nameMarkedFiles } from '../../../src/services/dsh/resourceMarker.ts';
import { isFilled } from '../../../src/services/dsh/text.ts';
import {
  ARTIFACT_MAX_FILE_BYTES,
  ARTIFACT_MAX_TURN_TOTAL_BYTES,
  type ArtifactDecisionContext,
  type ArtifactDecisionRequest,
  type ArtifactLedger,
  countedFilesOf,
  maxArtifactBytes,
  type PendingArtifactCandidate,
} from './candidates.ts';
import { type CommitRequest, commitCandidate, type Ending, invalid } from './commit.ts';
import { sanitizeArtifactDisplayName, verifyArtifactContent } from './contentChecks.ts';
import { artifactExtensionOf } from './fileTypes.ts';
import type { RegistryState } from './registryState.ts';
import { type ArtifactFile, safeReadArtifactFile } from './safeRead.ts';

export async function decideCandidate(
  state: RegistryState,
  request: ArtifactDecisionRequest,
  context: ArtifactDecisionContext,
): Promise<ArtifactDecisionOutcome> {
  const { deps, pending } = state;
  const { ownerScope } = context;
  const { candidateId } = request;
  pending.expireOverdue(ownerScope);
  const entry = pending.get(ownerScope, candidateId);
  const row = deps.ledger.getArtifactCandidateRecord({ ownerScope, candidateId });
  if (entry === null || row?.status !== 'proposed')
    return { outcome: row?.status === 'expired' ? 'expired' : 'not-found' };
  const end = (status: 'rejected' | 'expired' | 'failed', code: string) => {
    pending.end(ownerScope, candidateId, status, code);
    deps.onCandidatesChanged?.(entry.sessionId);
  };
  if (deps.currentInstanceId() !== row.source_instance_id) {
    end('expired', 'INSTANCE_STALE');
    return { outcome: 'expired' };
  }
  if (deps.sandboxRoot() === null) return { outcome: 'validation-failed', reason: 'SANDBOX_UNAVAILABLE' };
  if (request.decision === 'reject') {
    end('rejected', 'USER_REJECT');
    pending.removeOriginal(entry);
    return { outcome: 'rejected' };
  }
  entry.state = 'committing';
  try {
    const { outcome, failsWith } = await save(state, entry, request, context);
    if (failsWith !== undefined) end('failed', failsWith);
    return outcome;
  } finally {
    entry.state = 'proposed';
  }
}

async function save(
  state: RegistryState,
  entry: PendingArtifactCandidate,
  request: ArtifactDecisionRequest,
  context: ArtifactDecisionContext,
): Promise<Ending> {
  const file = readAgain(state, entry);
  if ('outcome' in file) return file;
  const target = targetOf(state, entry, file, request, context);
  return 'outcome' in target ? target : commitCandidate(state, entry, target);
}

function readAgain({ deps, io }: RegistryState, entry: PendingArtifactCandidate): ArtifactFile | Ending {
  const { folder, sandboxPath, validated } = entry;
  const sandboxRoot = deps.sandboxRoot() ?? '';
  const read = safeReadArtifactFile(io, sandboxRoot, sandboxPath, ARTIFACT_MAX_FILE_BYTES, folder);
  if (!read.ok) return invalid(read.code, `READ_${read.code}`);
  entry.writtenAt = read.writtenAt;
  const verdict = verifyArtifactContent(validated.extension, read.bytes);
  if (!verdict.ok) return invalid(verdict.code, verdict.code);
  if (read.size > maxArtifactBytes(validated.extension)) return invalid('FILE_TOO_LARGE', 'FILE_TOO_LARGE');
  if (read.contentHash !== validated.contentHash) return invalid('CONTENT_MUTATED', 'CONTENT_MUTATED');
  return verdict.mediaType.startsWith('text/') ? withNamedFiles(read) : read;
}

/** The agent may have quoted the markers by which it knows the user's files. */
function withNamedFiles(file: ArtifactFile): ArtifactFile {
  const text = Buffer.from(file.bytes).toString();
  const named = nameMarkedFiles(text);
  if (named === text) return file;
  const bytes = Buffer.from(named);
  return { ...file, bytes, size: bytes.length, contentHash: hash('sha256', bytes) };
}

function targetOf(
  { deps }: RegistryState,
  { candidateId, sessionId, turnId, validated, workspaceId: askedIn }: PendingArtifactCandidate,
  { bytes, size, contentHash }: ArtifactFile,
  request: ArtifactDecisionRequest,
  { ownerScope, activeWorkspaceId }: ArtifactDecisionContext,
): CommitRequest | Ending {
  const counted = countedFilesOf(deps.ledger, { ownerScope, sessionId, turnId });
  const sizeOfTurn = counted.reduce((sum, row) => sum + (row.size_bytes ?? 0), size);
  if (sizeOfTurn > ARTIFACT_MAX_TURN_TOTAL_BYTES) return { outcome: { outcome: 'turn-limit-exceeded' } };
  const places = [askedIn, activeWorkspaceId].filter(isFilled);
  if (places.length === 0) return { outcome: { outcome: 'workspace-unavailable' } };
  const { extension, mediaType } = validated;
  const content = { ownerScope, candidateId, bytes, contentHash, mediaType };
  if (request.decision === 'create') {
    const name =
      request.displayName === undefined
        ? validated.displayName
        : sanitizeArtifactDisplayName(request.displayName, extension);
    if (name === null) return invalid('DISPLAY_NAME_INVALID');
    return { ...content, operation: 'create', workspaceId: places[0], relativePath: name, displayName: name };
  }
  const { overwriteFileId: fileId, overwriteContentVersion: expectedVersion } = request;
  if (!isFilled(fileId) || !isFilled(expectedVersion)) return invalid('OVERWRITE_TARGET_INVALID');
  const [target] = places.flatMap((workspaceId) =>
    findTarget(deps.ledger, { ownerScope, workspaceId, fileId }),
  );
  if (!target) return { outcome: { outcome: 'not-found' } };
  const { workspaceId, relativePath, name } = target;
  if (artifactExtensionOf(relativePath) !== extension) return invalid('FORMAT_MISMATCH');
  const replaced = { workspaceId, relativePath, displayName: name, overwriteFileId: fileId, expectedVersion };
  return { ...content, operation: 'overwrite', ...replaced };
}

/** The file's id names its workspace, but the store wants both. */
function findTarget(
  ledger: ArtifactLedger,
  request: Parameters<ArtifactLedger['getArtifactOverwriteTarget']>[0],
) {
  try {
    return [ledger.getArtifactOverwriteTarget(request)];
  } catch {
    return [];
  }
}
