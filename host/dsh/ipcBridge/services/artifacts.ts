// Handles the files that the agent hands over. The first files of a turn are saved automatically; the others wait for
// the user. Each page that opens the conversation gets the list of the saved files.
import type { AgentRequest, AgentResult } from '#shared/protocol/agentRequests.ts';
import { errorText } from '../../../common/errorText.ts';
import type { ArtifactDecisionRequest } from '../../artifactCommit/index.ts';
import type { PresentedDeliverables } from '../../eventProjection/subscriptionPipeline.ts';
import { sessionFolderOf } from '../../sidecarSandbox.ts';
import { askingSessionOf } from '../../tools/toolServices.ts';
import { type Bridge, workspaceOf } from '../bridge.ts';
import { err, ok, runtimeUnavailable } from '../results.ts';
import {
  type ArtifactService,
  currentArtifactOwnerScope,
  loadArtifactService,
  loadArtifactServiceAndUser,
  sandboxRootOf,
  showArtifact,
} from './artifactService.ts';
import { autoCommitPresentedArtifacts, notifyWorkspaceIfCreated } from './automaticSave.ts';
import { stageCloudArtifact } from './cloudArtifactStaging.ts';
import { addMissingFilesCheck, type HandedOverFiles } from './missingFiles.ts';

export function handlePresentedFiles(bridge: Bridge, presented: PresentedDeliverables): void {
  const { sessionId } = presented;
  // The files of sub-agents are handled by `createFilesListener`.
  if (askingSessionOf(sessionId) !== sessionId) return;
  acceptPresentedFiles(bridge, { ...presented, workspaceId: workspaceOf(bridge, sessionId, null) });
}

type PresentedFiles = PresentedDeliverables & HandedOverFiles;

export function acceptPresentedFiles(bridge: Bridge, presented: PresentedFiles): void {
  const registration = registerAndSaveFiles(bridge, presented).catch((error) =>
    logRegistrationFailure(bridge, error),
  );
  addMissingFilesCheck(bridge, presented, registration);
}

const logRegistrationFailure = ({ logger }: Bridge, error: unknown) =>
  logger.warn(`artifact presented registration failed: ${errorText(error)}`);

/**
 * Checks the files and starts to save them in the workspace in which the question was asked. The promise resolves after
 * the check, so that the answer can end before the files are saved.
 */
async function registerAndSaveFiles(bridge: Bridge, presented: PresentedFiles): Promise<void> {
  const serviceAndUser = await loadArtifactServiceAndUser(bridge);
  if (serviceAndUser === null) return;
  const { service, ownerScope } = serviceAndUser;
  const workspaceId = presented.workspaceId ?? service.context.activeWorkspaceId();
  const folder = sessionFolderOf(sandboxRootOf(bridge), presented.sessionId);
  const candidateIds = service.registry.notePresented({ ...presented, ownerScope, folder, workspaceId });
  autoCommitPresentedArtifacts(bridge, service, { ownerScope, workspaceId }, candidateIds).catch((error) =>
    logRegistrationFailure(bridge, error),
  );
}

/** Tells all pages that follow the session about its saved files. */
export async function showSavedFiles(bridge: Bridge, sessionId: string): Promise<void> {
  try {
    const serviceAndUser = await loadArtifactServiceAndUser(bridge);
    if (serviceAndUser === null) return;
    const { service, ownerScope } = serviceAndUser;
    for (const { artifact, ledgerRowId } of service.registry.listCreatedArtifacts(ownerScope, sessionId))
      showArtifact(bridge, sessionId, artifact, ledgerRowId, true);
  } catch (error) {
    bridge.logger.warn(`artifact restore delivery failed: ${errorText(error)}`);
  }
}

/**
 * Called when the user deletes the conversation. Rejecting the waiting files removes them from the sandbox. The names of
 * all files are removed from the records.
 */
export async function forgetPresentedFiles(bridge: Bridge, sessionId: string): Promise<void> {
  const serviceAndUser = await loadArtifactServiceAndUser(bridge);
  if (!serviceAndUser) return;
  const { service, ownerScope } = serviceAndUser;
  for (const { candidateId } of service.registry.listCandidates(ownerScope, sessionId))
    await service.registry.decide(
      { requestId: 'deletion', candidateId, decision: 'reject' },
      { ownerScope, activeWorkspaceId: null },
    );
  service.ledger.anonymizeArtifactRecords({ ownerScope, sessionId });
}

export async function handleArtifacts(
  bridge: Bridge,
  input: AgentRequest<'dsh.artifacts'>,
): Promise<AgentResult<'dsh.artifacts'>> {
  const service = await loadArtifactService(bridge);
  if (service === null) return runtimeUnavailable();
  const ownerScope = currentArtifactOwnerScope(service.context);
  if (ownerScope === null) return err('runtime-unavailable', 'local identity unavailable', true);
  const { op } = input;
  switch (op) {
    case 'list-candidates':
      return ok({ op, candidates: service.registry.listCandidates(ownerScope, input.sessionId) });
    case 'stage-cloud-artifact': {
      const result = await stageCloudArtifact(bridge, service, ownerScope, input);
      if (result.outcome === 'created') bridge.cloudFiles.markFetched(input);
      return ok({ op, result });
    }
    case 'decide':
      return ok({ op, result: await decide(service, ownerScope, input) });
  }
}

async function decide(
  { registry, context }: ArtifactService,
  ownerScope: string,
  input: ArtifactDecisionRequest,
) {
  const { requestId, candidateId, decision, displayName, overwriteFileId, overwriteContentVersion } = input;
  const outcome = await registry.decide(
    {
      requestId,
      candidateId,
      decision,
      ...(displayName === undefined ? {} : { displayName }),
      ...(overwriteFileId === undefined ? {} : { overwriteFileId }),
      ...(overwriteContentVersion === undefined ? {} : { overwriteContentVersion }),
    },
    { ownerScope, activeWorkspaceId: context.activeWorkspaceId() },
  );
  if (decision === 'create') notifyWorkspaceIfCreated(outcome);
  return outcome;
}
