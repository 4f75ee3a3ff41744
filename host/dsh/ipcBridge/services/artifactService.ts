// Creates the service that saves the agent's files. Tells pages about saved files.
import type { DshProjectedEventDto } from '#shared/protocol/eventFields.ts';
import type { ArtifactRef } from '#shared/protocol/index.ts';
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
  /** Settles when the latest file from the cloud has been saved. The next file waits for this. */
  lastCloudSave: Promise<unknown>;
}

export interface ArtifactSlot {
  service: Promise<ArtifactService | null> | null;
}

/** Returns null if there is no workspace store. The result is kept, so later calls don't try again. */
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

/** Returns the service and the signed-in user. Returns null if nobody is signed in or there is no workspace store. */
export async function loadArtifactServiceAndUser(bridge: Bridge) {
  const service = await loadArtifactService(bridge);
  const ownerScope = service && currentArtifactOwnerScope(service.context);
  return service && ownerScope ? { service, ownerScope } : null;
}

export function sandboxRootOf({ deps }: Bridge): string {
  return (deps.getSandboxRoot ?? resolveSidecarSandboxRoot)();
}

/**
 * Tells all pages that follow the session about a saved file. `seq` is always the same for a file, so that pages can
 * ignore repeats. Files that were saved earlier (`isPast`) are sent after the events that still wait for the page.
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
