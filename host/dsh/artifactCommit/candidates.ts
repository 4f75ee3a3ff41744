// What is known of a file that the agent hands over until it is decided, and the limits that hold for such files.
import { randomBytes } from 'node:crypto';
import type { ArtifactDecision } from '../../../src/services/dsh/protocol/agentRequests.ts';
import {
  CLOUD_TASK_TURN_PREFIX,
  DSH_BRIDGE_LIMITS,
} from '../../../src/services/dsh/protocol/bridgeTables.ts';
import type { ArtifactRef } from '../../../src/services/dsh/protocol/index.ts';
import type { LocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { PresentedDeliverables } from '../eventProjection/subscriptionPipeline.ts';
import type { ArtifactExtension } from './fileTypes.ts';
import type { ArtifactSafeIo } from './safeRead.ts';

export const ARTIFACT_MAX_FILE_BYTES = DSH_BRIDGE_LIMITS.maxArtifactCandidateFileBytes;
export const ARTIFACT_MAX_TEXT_BYTES = 5 * 1024 * 1024;
export const ARTIFACT_MAX_CANDIDATES_PER_TURN = DSH_BRIDGE_LIMITS.maxArtifactCandidatesPerTurn;
/** For the files of one turn that are saved. */
export const ARTIFACT_MAX_TURN_TOTAL_BYTES = DSH_BRIDGE_LIMITS.maxArtifactTurnTotalBytes;
export const ARTIFACT_APPROVAL_TTL_MS = 30 * 60 * 1000;
/** How long the sandbox keeps a file after the time for its decision has run out. */
export const ARTIFACT_EXPIRED_RETENTION_MS = 24 * 60 * 60 * 1000;
/** Keeps announcements of saved files apart from a stream's own events, which count from 1. */
export const ARTIFACT_CREATED_SEQ_BASE = 2_000_000_000;

/** The same for a file however often it is announced, so that a page can drop repeats. */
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
  /** A candidate belongs to the run of the engine that presented it. */
  readonly currentInstanceId: () => string | null;
  readonly logger?: { info(line: string): void; warn(line: string): void };
  readonly onCandidatesChanged?: (sessionId: string) => void;
  /** Called once for each saved file, when the ledger has it. */
  readonly onArtifactCreated?: (sessionId: string, artifact: ArtifactRef, meta: ArtifactCreatedMeta) => void;
  readonly io?: ArtifactSafeIo;
  readonly clock?: () => number;
  readonly approvalTtlMs?: number;
  readonly maxCandidatesPerTurn?: number;
}

export interface PresentedArtifactFile {
  readonly path: string;
  readonly description: string | null;
  /** The name to save it under, where that is not the file's own. */
  readonly displayName?: string;
  /** Its place among the files of the event; where it stands in the list, unless given. */
  readonly presentedFileIndex?: number;
}

export interface PresentedArtifacts extends Omit<PresentedDeliverables, 'files'> {
  readonly ownerScope: string;
  /** Where the agent works, and below which its files must lie. What the host itself has fetched lies in the sandbox. */
  readonly folder?: string;
  /** Where the question was asked. The files go there, whatever is open by the time they are saved. */
  readonly workspaceId?: string | null;
  readonly files: readonly PresentedArtifactFile[];
}

/** The ledger has the rest. */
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
  /** The file never leaves it. */
  readonly folder: string;
  readonly sandboxPath: string;
  /** When the file that was read last had been written. */
  writtenAt: bigint;
  readonly presentedAt: string;
  readonly expiresAt: number;
  readonly validated: {
    /** The name to save it under. */
    readonly displayName: string;
    readonly mediaType: string;
    readonly sizeBytes: number;
    readonly contentHash: string;
    readonly extension: ArtifactExtension;
  };
  /** Neither time nor another engine takes a candidate away while it is being saved. */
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
  /** Where a file goes of which nobody knows where it was asked for. */
  readonly activeWorkspaceId: string | null;
}

/**
 * The files of a turn that count towards its limits. A task in the cloud has none: its user has paid for all that it has
 * made.
 */
export function countedFilesOf(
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
