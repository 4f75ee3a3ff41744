// Turns the files that the agent presents into candidates. Each file gets a record in the ledger and is checked in the
// sandbox. Valid files then wait for a decision, and the others are recorded as failed.
import path from 'node:path';
import { errorText } from '../../common/errorText.ts';
import { toValidFileName } from '../../localWorkspace/store/fileNames.ts';
import {
  ARTIFACT_MAX_FILE_BYTES,
  createArtifactCandidateId,
  filesForTurnLimit,
  maxArtifactBytes,
  type PendingArtifactCandidate,
  type PresentedArtifactFile,
  type PresentedArtifacts,
} from './candidates.ts';
import { sanitizeArtifactDisplayName, verifyArtifactContent } from './contentChecks.ts';
import type { RegistryState } from './registryState.ts';
import { safeReadArtifactFile, sandboxPathOf } from './safeRead.ts';
import { isInFolder } from './sandboxFiles.ts';

/**
 * Registers the files and returns the ids of the new candidates that wait for a decision. Skips files that are
 * registered already, because the engine may report an event twice.
 */
export function registerPresented(state: RegistryState, presented: PresentedArtifacts): string[] {
  const { deps, pending } = state;
  const { ownerScope, sessionId, turnId, presentedEventSeq } = presented;
  const registeredIndexes = deps.ledger
    .findArtifactCandidatesForEvent({ ownerScope, sessionId, turnId, presentedEventSeq })
    .map((row) => row.presented_file_index);
  const files = presented.files
    .map((file, position) => ({ file, index: file.presentedFileIndex ?? position }))
    .filter(({ index }) => !registeredIndexes.includes(index));
  if (files.length === 0) return [];
  const instanceId = deps.currentInstanceId();
  const sandboxRoot = deps.sandboxRoot();
  if (instanceId === null || sandboxRoot === null) {
    deps.logger?.warn('artifact presented skipped: sidecar instance or sandbox unavailable');
    return [];
  }
  const { folder = sandboxRoot } = presented;
  const context: RegistrationContext = {
    presented,
    instanceId,
    sandboxRoot,
    folder,
    presentedAt: state.now(),
  };
  const sandboxPaths = files.map(({ file }) => sandboxPathOf(state.io, folder, file.path));
  pending.expireCorrected(presented, sandboxPaths);
  let candidateCount = filesForTurnLimit(deps.ledger, presented, ['proposed', 'created']).length;
  const waitingIds: string[] = [];
  for (const { file, index } of files) {
    const candidateId = registerInLedger(state, context, file, index);
    if (candidateId === null) continue;
    candidateCount += 1;
    const candidateOrCode =
      candidateCount > state.perTurnCap
        ? 'TURN_CANDIDATE_LIMIT'
        : checkFile(state, context, file, { candidateId, index });
    if (typeof candidateOrCode === 'string') {
      pending.end(ownerScope, candidateId, 'failed', candidateOrCode);
      continue;
    }
    pending.add(candidateOrCode);
    waitingIds.push(candidateId);
  }
  deps.onCandidatesChanged?.(sessionId);
  return waitingIds;
}

interface RegistrationContext {
  readonly presented: PresentedArtifacts;
  readonly instanceId: string;
  readonly sandboxRoot: string;
  readonly folder: string;
  readonly presentedAt: number;
}

/** Returns the id of the new candidate, or null if the ledger couldn't record it. */
function registerInLedger(
  { deps, io }: RegistryState,
  { presented, instanceId, folder, presentedAt }: RegistrationContext,
  file: PresentedArtifactFile,
  index: number,
): string | null {
  const { ownerScope, sessionId, turnId, presentedEventSeq } = presented;
  const candidateId = createArtifactCandidateId();
  try {
    deps.ledger.registerArtifactCandidate({
      ownerScope,
      candidateId,
      sessionId,
      turnId,
      presentedEventSeq,
      presentedFileIndex: index,
      sourceInstanceId: instanceId,
      ...sandboxPathIfInside(folder, sandboxPathOf(io, folder, file.path)),
      displayName: path.basename(file.displayName ?? '') || path.basename(file.path),
      presentedAt: new Date(presentedAt).toISOString(),
    });
    return candidateId;
  } catch (error) {
    deps.logger?.warn(`artifact register failed: code=${errorText(error)}`);
    return null;
  }
}

/**
 * Returns the file's path for the ledger. Leaves out a path that leads out of the folder: the host later deletes the
 * recorded files, and a file outside the folder may belong to another session.
 */
function sandboxPathIfInside(folder: string, sandboxPath: string): { readonly sandboxPath?: string } {
  try {
    return isInFolder(folder, sandboxPath) ? { sandboxPath } : {};
  } catch {
    return {};
  }
}

/** Returns the candidate, or an error code if the file is refused. */
function checkFile(
  { deps, io, ttlMs, pending }: RegistryState,
  { presented, sandboxRoot, folder, presentedAt }: RegistrationContext,
  file: PresentedArtifactFile,
  { candidateId, index }: { readonly candidateId: string; readonly index: number },
): PendingArtifactCandidate | string {
  const readResult = safeReadArtifactFile(io, sandboxRoot, file.path, ARTIFACT_MAX_FILE_BYTES, folder);
  if (!readResult.ok) {
    deps.logger?.warn(`artifact probe rejected: code=${readResult.code}`);
    return 'VALIDATION_REJECTED';
  }
  const verdict = verifyArtifactContent(path.extname(file.path), readResult.bytes);
  if (!verdict.ok) return verdict.code;
  const { extension, mediaType } = verdict;
  if (readResult.size > maxArtifactBytes(extension)) return 'FILE_TOO_LARGE';
  const { ownerScope, sessionId, turnId, presentedEventSeq, callId, workspaceId = null } = presented;
  const candidate: PendingArtifactCandidate = {
    ownerScope,
    candidateId,
    sessionId,
    turnId,
    presentedEventSeq,
    presentedFileIndex: index,
    callId,
    workspaceId,
    description: file.description,
    folder,
    sandboxPath: sandboxPathOf(io, folder, file.path),
    writtenAt: readResult.writtenAt,
    presentedAt: new Date(presentedAt).toISOString(),
    expiresAt: presentedAt + ttlMs,
    validated: {
      displayName: toValidFileName(
        sanitizeArtifactDisplayName(file.displayName, extension) ??
          sanitizeArtifactDisplayName(file.path, extension) ??
          `artifact${extension}`,
      ),
      mediaType,
      sizeBytes: readResult.size,
      contentHash: readResult.contentHash,
      extension,
    },
    state: 'proposed',
  };
  return pending.isRepeated(candidate) ? 'VALIDATION_REJECTED' : candidate;
}
