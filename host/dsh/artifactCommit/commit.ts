// Saves a checked file in a workspace. Turns the store's result, or its error, into the outcome that the page gets.
import path from 'node:path';
import type { ArtifactDecisionOutcome } from '#shared/protocol/agentRequests.ts';
import type { ArtifactRef } from '#shared/protocol/index.ts';
import type { LocalWorkspaceErrorCode } from '../../localWorkspace/store/errors.ts';
import { type ArtifactLedger, artifactUri, type PendingArtifactCandidate } from './candidates.ts';
import type { RegistryState } from './registryState.ts';

/**
 * Taken from the ledger's method, so the request and the result follow that signature without a
 * second definition.
 */
export type CommitRequest = Parameters<ArtifactLedger['commitArtifactCandidate']>[0];
type CommitResult = Awaited<ReturnType<ArtifactLedger['commitArtifactCandidate']>>;

export interface DecisionResult {
  readonly outcome: ArtifactDecisionOutcome;
  /** Set if the candidate can't be saved any more. This code is recorded in the ledger. */
  readonly failureCode?: string;
}

/**
 * Without `failureCode` the property is left out, and `decideCandidate` then keeps the candidate
 * waiting for another try. With it, the candidate ends as failed.
 */
export function failValidation(reason: string, failureCode?: string): DecisionResult {
  return { outcome: { outcome: 'validation-failed', reason }, ...(failureCode && { failureCode }) };
}

export async function commitCandidate(
  state: RegistryState,
  entry: PendingArtifactCandidate,
  request: CommitRequest,
): Promise<DecisionResult> {
  let result: CommitResult;
  try {
    // The `await` has to stay inside the `try`, or a rejected promise would bypass
    // `handleCommitError`. `finishSaved` runs outside, so an error from its callbacks isn't taken
    // for a failed save.
    result = await state.deps.ledger.commitArtifactCandidate(request);
  } catch (error) {
    return handleCommitError(error instanceof Error ? error.message : 'UNKNOWN', state, entry, request);
  }
  return { outcome: finishSaved(state, entry, request, result) };
}

/**
 * Finishes a successful save and returns the outcome. If the candidate had been saved before, the outcome describes the
 * file from that time.
 */
function finishSaved(
  { deps, pending }: RegistryState,
  entry: PendingArtifactCandidate,
  { workspaceId, displayName = '', mediaType = '' }: CommitRequest,
  result: CommitResult,
): ArtifactDecisionOutcome {
  const { record } = result;
  // Only a new save brings a file. For any other status, the version and the file's ID come from
  // the ledger's record.
  const file = result.status === 'created' ? result.file : null;
  const contentVersion = file?.version ?? record.content_version ?? '';
  const fileId = file?.file_id ?? record.file_id ?? '';
  // The candidate is dropped before the callbacks run, so listeners are told about the change
  // after it has happened.
  pending.drop(entry.candidateId);
  pending.removeOriginal(entry);
  const artifact: ArtifactRef = {
    artifactId: record.artifact_id ?? entry.candidateId,
    uri: artifactUri(workspaceId, fileId),
    displayName: record.display_name || displayName,
    mimeType: record.media_type || mediaType,
    version: contentVersion,
  };
  const { candidateId, sessionId } = entry;
  deps.onArtifactCreated?.(sessionId, artifact, { candidateId, ledgerRowId: record.ledger_row_id });
  deps.onCandidatesChanged?.(sessionId);
  return { outcome: 'created', artifact, fileId, workspaceId, contentVersion };
}

function handleCommitError(
  code: string,
  { deps, pending }: RegistryState,
  { candidateId }: PendingArtifactCandidate,
  { ownerScope, workspaceId, displayName = '' }: CommitRequest,
): DecisionResult {
  // The cast only helps the type checker. `code` is the message of whatever was thrown, so any
  // text can arrive here and end in `default`.
  switch (code as LocalWorkspaceErrorCode) {
    case 'FILE_EXISTS': {
      // No `failureCode` here: the candidate stays, and the user can decide again with the
      // suggested name.
      const suggestedName = suggestName(deps.ledger, { ownerScope, workspaceId, desiredName: displayName });
      return { outcome: { outcome: 'name-conflict', suggestedName } };
    }
    case 'VERSION_CONFLICT':
      return { outcome: { outcome: 'version-mismatch' } };
    case 'CANDIDATE_STATE_CHANGED':
    case 'CANDIDATE_TERMINAL':
      // The ledger has already moved on from this candidate, so the entry is only dropped and no
      // new final status is recorded.
      pending.drop(candidateId);
      return { outcome: { outcome: 'not-found' } };
    case 'WORKSPACE_NOT_FOUND':
    case 'WORKSPACE_UNAVAILABLE':
      return { outcome: { outcome: 'workspace-unavailable' } };
    case 'FORMAT_UNSUPPORTED':
    case 'FILE_TOO_LARGE':
      // The first argument is the reason for the page, the second the code that ends the
      // candidate.
      return failValidation(code, code);
    default: {
      // Cleaned before both uses, the log and the page. The candidate isn't ended, because an
      // unknown error may pass.
      const reason = sanitizeReason(code);
      deps.logger?.warn(`artifact commit failed: code=${reason}`);
      return failValidation(reason);
    }
  }
}

function suggestName(
  ledger: ArtifactLedger,
  request: Parameters<ArtifactLedger['suggestArtifactFileName']>[0],
): string {
  try {
    return ledger.suggestArtifactFileName(request);
  } catch {
    // Keeps the extension at the end, because a name with another extension would be refused:
    // `a.md` becomes `a.md.new.md`. Nothing checks here whether that name is free.
    return `${request.desiredName}.new${path.extname(request.desiredName)}`;
  }
}

/** Keeps only real error codes: any other text might contain a file path. */
function sanitizeReason(code: string): string {
  // `DISK_FULL` passes, but `open /home/x failed` becomes `UNKNOWN` because of its lower-case
  // letters, spaces and slashes.
  return /^[A-Z0-9_]{1,64}$/.test(code) ? code : 'UNKNOWN';
}
