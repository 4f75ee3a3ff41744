// The state that the modules of the artifact candidate registry share.
import type { ArtifactCandidateRegistryDeps } from './candidates.ts';
import type { PendingCandidates } from './pendingCandidates.ts';
import type { ArtifactSafeIo } from './safeRead.ts';

export interface RegistryState {
  readonly deps: ArtifactCandidateRegistryDeps;
  readonly io: ArtifactSafeIo;
  readonly now: () => number;
  readonly ttlMs: number;
  readonly perTurnCap: number;
  readonly pending: PendingCandidates;
}
