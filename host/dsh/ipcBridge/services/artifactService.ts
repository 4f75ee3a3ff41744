// The candidate registry with what it stands on, made at the first need and kept.
import type { DshProjectedEventDto } from '../../../../src/services/dsh/protocol/eventFields.ts';
import type { ArtifactRef } from '../../../../src/services/dsh/protocol/index.ts';
import {
  type ApprovalWorkspaceContext,
  createDefaultApprovalWorkspaceContext,
  getLocalWorkspaceAccess,
  ownerScopeOf,
} from '../../../localWorkspace/access.ts';
import {
  ArtifactCandidateRegistry,
  type ArtifactLedger,
  artifactCreatedSeq,
} from '../../artifactCommit/index.ts';
import { resolveSidecarSandboxRoot } from '../../sidecarSandbox.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';

export interface ArtifactService {
  readonly registry: ArtifactCandidateRegistry;
  readonly context: ApprovalWorkspaceContext;
  readonly ledger: ArtifactLedger;
  /** Of the file that was fetched last from the cloud. */
  lastCloudSave: Promise<unknown>;
}

export interface ArtifactSlot {
  service: Promise<ArtifactService | null> | null;
}

/** Null where there is no workspace store: which stores there are is settled when the application starts. */
export function loadArtifactService(bridge: Bridge): Promise<ArtifactService | null> {
  bridge.artifacts.service ??= makeArtifactService(bridge).catch(() => null);
  return bridge.artifacts.service;
}

async function makeArtifactService(bridge: Bridge): Promise<ArtifactService | null> {
  const { deps, clock, logger } = bridge;
  const {
    getArtifactLedger = async () => getLocalWorkspaceAccess()?.store ?? null,
    getArtifactContext = createDefaultApprovalWorkspaceContext,
  } = deps;
  const [ledger, context] = await Promise.all([getArtifactLedger(), getArtifactContext()]);
  if (ledger === null || context === null) return null;
  const registry =
    deps.artifactRegistry ??
    new ArtifactCandidateRegistry({
      ledger,
      sandboxRoot: () => sandboxRootOf(bridge),
      currentInstanceId: () => deps.getManager()?.currentStartSequence.toString() ?? null,
      logger,
      clock: clock.now,
      onArtifactCreated: (sessionId, artifact, { ledgerRowId }) =>
        showArtifact(bridge, sessionId, artifact, ledgerRowId),
    });
  return { registry, context, ledger, lastCloudSave: Promise.resolve() };
}

export const currentArtifactOwnerScope: (context: ApprovalWorkspaceContext) => string | null = ownerScopeOf;

/** With whose files are handed over now; null where nobody is signed in. */
export async function loadForSignedInUser(bridge: Bridge) {
  const service = await loadArtifactService(bridge);
  const ownerScope = service && currentArtifactOwnerScope(service.context);
  return service && ownerScope ? { service, ownerScope } : null;
}

export function sandboxRootOf({ deps }: Bridge): string {
  return (deps.getSandboxRoot ?? resolveSidecarSandboxRoot)();
}

/**
 * On every page that follows the session. The event always has the same number, so a page can drop repeats. One of the
 * past comes behind the turns of which a page is still being told: it belongs to one of them.
 */
export function showArtifact(
  bridge: Bridge,
  sessionId: string,
  { artifactId, uri, displayName, mimeType, version }: ArtifactRef,
  ledgerRowId: number,
  isPast = false,
): void {
  const event: DshProjectedEventDto = {
    seq: artifactCreatedSeq(ledgerRowId),
    type: 'artifact.created',
    sessionId,
    artifact: {
      artifactId,
      uri,
      ...(displayName && { displayName }),
      ...(mimeType && { mimeType }),
      ...(version && { version }),
    },
  };
  for (const { id, deliveries } of subscriptionsOf(bridge, sessionId)) {
    const deliver = () => void bridge.registry.deliver(id, { kind: 'events', events: [event] });
    if (isPast) deliveries.push(deliver);
    else deliver();
  }
}
