// Creates the service behind the tools that read files, mask files or fill in court forms.
import path from 'node:path';
import type { DshPromptDesensitizationSettings } from '#shared/protocol/agentRequests.ts';
import { deleteElementDrafts, markNewFilesInDrafts } from '../../documentReading/pleadingDrafts.ts';
import { createDocumentReadingToolService } from '../../documentReading/service.ts';
import { attachedFileIdsOf } from '../../documentWorker/turnResource.ts';
import {
  addExtraTermsOf,
  getSharedDesensitizeTurnSettingsStore,
  normalizeDesensitizeTurnSettings,
} from '../../fileDesensitization/turnSettings.ts';
import {
  askingSessionOf,
  getSharedCloudAgentToolService,
  registerSharedDocumentReadingService,
} from '../../tools/toolServices.ts';
import { type Bridge, turnsOf } from '../bridge.ts';
import type { MakeToolService } from './toolAssembly.ts';

const maskingSettingsStore = getSharedDesensitizeTurnSettingsStore();

/** Stores the user's settings for masking files in the running turn. Null removes them. */
export function setDesensitization(
  sessionId: string,
  chosenSettings: DshPromptDesensitizationSettings | null,
): void {
  if (chosenSettings) maskingSettingsStore.set(sessionId, normalizeDesensitizeTurnSettings(chosenSettings));
  else maskingSettingsStore.clear(sessionId);
}

/**
 * Returns the user's settings for masking files in the running turn. Adds the words to mask from all prompts at the
 * engine, because the host may not know yet which of these prompts is running.
 */
export function maskingSettingsOf(bridge: Bridge, sessionId: string) {
  const { maskingOfPromptsAtEngine } = turnsOf(bridge, sessionId);
  return addExtraTermsOf(
    maskingSettingsStore.get(sessionId),
    maskingOfPromptsAtEngine.map(normalizeDesensitizeTurnSettings),
  );
}

export const makeDocumentReadingService: MakeToolService = (assembly) => {
  const { bridge, broker, channel, ownerScope, workspaceOf, onFileWritten } = assembly;
  const { documentWorker, contextStore, logger, clock } = bridge;
  const service = createDocumentReadingToolService({
    broker,
    channel,
    ownerScope,
    activeWorkspaceId: workspaceOf,
    resourceContextStore: contextStore,
    getWorker: documentWorker.getWorker,
    noteLocalTool: (sessionId) =>
      getSharedCloudAgentToolService()?.noteTurnLocalToolIntent({ sessionId, toolId: 'local_file_tools' }),
    settingsOf: (sessionId) => maskingSettingsOf(bridge, askingSessionOf(sessionId)),
    onMaskedCopySaved: (sessionId) => turnsOf(bridge, askingSessionOf(sessionId)).markMaskedCopyMade(),
    draftFolder: () => draftFolder(bridge),
    onFileWritten,
    logger,
    clock,
  });
  registerSharedDocumentReadingService(service);
};

/**
 * If files are attached to the question, marks the session's unfinished court forms. The next save must then name its
 * parties, because the files may be about other parties.
 */
export function markDraftsIfFilesAttached(bridge: Bridge, sessionId: string): void {
  if (attachedFileIdsOf(bridge.contextStore, sessionId).length > 0)
    markNewFilesInDrafts(draftFolder(bridge), sessionId);
}

/**
 * Marks the session's unfinished court forms after the agent has read a file. The next save must then name its parties.
 */
export function markDraftsAfterRead(bridge: Bridge, sessionId: string): void {
  markNewFilesInDrafts(draftFolder(bridge), askingSessionOf(sessionId));
}

export function deleteDrafts(bridge: Bridge, sessionId: string): void {
  deleteElementDrafts(draftFolder(bridge), sessionId);
}

/** Returns an empty string if there is no folder for drafts. In that case, no drafts are saved. */
function draftFolder({ deps }: Bridge): string {
  const workerFolder = deps.documentWorkerRootDir?.() ?? '';
  return workerFolder && path.join(workerFolder, '..', 'element-drafts');
}
