// Types and limits for artifacts: files that the agent hands over. Until an artifact is saved, it is a candidate.
import { randomBytes } from 'node:crypto';
import type { ArtifactDecision } from '#shared/protocol/agentRequests.ts';
import { CLOUD_TASK_TURN_PREFIX, DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import type { ArtifactRef } from '#shared/protocol/index.ts';
import type { LocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { PresentedDeliverables } from '../eventProjection/subscriptionPipeline.ts';
import type { ArtifactExtension } from './fileTypes.ts';
import type { ArtifactSafeIo } from './safeRead.ts';

export const ARTIFACT_MAX_FILE_BYTES = DSH_BRIDGE_LIMITS.maxArtifactCandidateFileBytes;
export const ARTIFACT_MAX_TEXT_BYTES = 5 * 1024 * 1024;
export const ARTIFACT_MAX_CANDIDATES_PER_TURN = DSH_BRIDGE_LIMITS.maxArtifactCandidatesPerTurn;
/** The largest total size of the files that are saved from one turn. */
export const ARTIFACT_MAX_TURN_TOTAL_BYTES = DSH_BRIDGE_LIMITS.maxArtifactTurnTotalBytes;
export const ARTIFACT_APPROVAL_TTL_MS = 30 * 60 * 1000;
/** The clean-up after the application's start keeps the files of candidates that expired less than this long ago. */
export const ARTIFACT_EXPIRED_RETENTION_MS = 24 * 60 * 60 * 1000;
/**
 * Events that report saved files get numbers above this one, so that they differ from live events, which are numbered
 * from 1.
 */
export const ARTIFACT_CREATED_SEQ_BASE = 2_000_000_000;

/**
 * Returns the number of the event that reports a saved file. Repeated reports of a file get the same number, so that
 * the page can ignore them.
 */
export function artifactCreatedSeq(ledgerRowId: number): number {
  return ARTIFACT_CREATED_SEQ_BASE + ledgerRowId;
}

export function createArtifactCandidateId(): string {
  return `ac_${randomBytes(16).toString('hex')}`;
}

export type ArtifactLedger = Pick<
  LocalWorkspaceAccess['store'],
  | 'registerArtifactCandidate'
  | 'findArtifactCandidatesForEvent'
  | 'getArtifactCandidateRecord'
  | 'listArtifactCandidateRecords'
  | 'anonymizeArtifactRecords'
  | 'markArtifactCandidateTerminal'
  | 'expirePendingArtifactCandidates'
  | 'getArtifactOverwriteTarget'
  | 'suggestArtifactFileName'
  | 'commitArtifactCandidate'
  | 'reconcileArtifactCommitStaging'
  | 'cleanupArtifactSandboxOriginals'
  | 'findFilesByName'
>;
export type ArtifactRecord = NonNullable<ReturnType<ArtifactLedger['getArtifactCandidateRecord']>>;

export interface ArtifactCreatedMeta {
  readonly candidateId: string;
  readonly ledgerRowId: number;
}

export interface ArtifactCandidateRegistryDeps {
  readonly ledger: ArtifactLedger;
  readonly sandboxRoot: () => string | null;
  /** Identifies the engine's current run. Candidates from an earlier run can't be saved any more. */
  readonly currentInstanceId: () => string | null;
  readonly logger?: { info(line: string): void; warn(line: string): void };
  readonly onCandidatesChanged?: (sessionId: string) => void;
  /** Called after a file has been saved in a workspace. */
  readonly onArtifactCreated?: (sessionId: string, artifact: ArtifactRef, meta: ArtifactCreatedMeta) => void;
  readonly io?: ArtifactSafeIo;
  readonly clock?: () => number;
  readonly approvalTtlMs?: number;
  readonly maxCandidatesPerTurn?: number;
}

export interface PresentedArtifactFile {
  readonly path: string;
  readonly description: string | null;
  /** The proposed name for saving the file. Default: the file name in `path`. */
  readonly displayName?: string;
  /** The file's index among all files of its event. Default: its index in the given list. */
  readonly presentedFileIndex?: number;
}

export interface PresentedArtifacts extends Omit<PresentedDeliverables, 'files'> {
  readonly ownerScope: string;
  /**
   * The session's folder in the sandbox, which must contain the files. Default: the whole sandbox, where the host puts
   * files from the cloud.
   */
  readonly folder?: string;
  /**
   * The workspace in which the question was asked. New files are saved there, even if the user has opened another
   * workspace.
   */
  readonly workspaceId?: string | null;
  readonly files: readonly PresentedArtifactFile[];
}

/** A file that waits for a decision. The ledger records the decision. */
export interface PendingArtifactCandidate {
  readonly ownerScope: string;
  readonly candidateId: string;
  readonly sessionId: string;
  readonly turnId: string;
  readonly presentedEventSeq: number;
  readonly presentedFileIndex: number;
  readonly callId: string;
  readonly workspaceId: string | null;
  readonly description: string | null;
  /** The folder that must contain the file: the session's folder in the sandbox, or the whole sandbox. */
  readonly folder: string;
  readonly sandboxPath: string;
  /** When the file was last changed, in nanoseconds. Updated each time the host reads the file. */
  writtenAt: bigint;
  readonly presentedAt: string;
  readonly expiresAt: number;
  /** What the host found when it checked the file. */
  readonly validated: {
    /** The file is saved under this name unless the user chooses another. */
    readonly displayName: string;
    readonly mediaType: string;
    readonly sizeBytes: number;
    readonly contentHash: string;
    readonly extension: ArtifactExtension;
  };
  /** `committing` while the file is being saved. During that time, the candidate can't expire. */
  state: 'proposed' | 'committing';
}

export interface CreatedArtifactView {
  readonly artifact: ArtifactRef;
  readonly ledgerRowId: number;
}

export interface ArtifactDecisionRequest extends ArtifactDecision {
  readonly requestId: string;
}

export interface ArtifactDecisionContext {
  readonly ownerScope: string;
  /** A new file is saved in this workspace if the candidate has no `workspaceId`. */
  readonly activeWorkspaceId: string | null;
}

/**
 * Returns the files that count towards the limits of a turn. For a cloud task, the list is empty: the user has paid for
 * all files of the task, so no limit applies.
 */
export function filesForTurnLimit(
  ledger: Pick<ArtifactLedger, 'listArtifactCandidateRecords'>,
  {
    turnId,
    ...session
  }: { readonly ownerScope: string; readonly sessionId: string; readonly turnId: string },
  statuses: readonly string[] = ['created'],
): ArtifactRecord[] {
  if (turnId.startsWith(CLOUD_TASK_TURN_PREFIX)) return [];
  const rows = ledger.listArtifactCandidateRecords({ ...session, statuses });
  return rows.filter((row) => row.turn_id === turnId);
}

export function artifactUri(workspaceId: string, fileId: string): string {
  return `artifact://local/${workspaceId}/${fileId}`;
}

export function maxArtifactBytes(extension: ArtifactExtension): number {
  return extension === '.txt' || extension === '.md' ? ARTIFACT_MAX_TEXT_BYTES : ARTIFACT_MAX_FILE_BYTES;
}
