// The tools that work through the user's material: reading, reviewing, ordering, masking, and pleadings.
import path from 'node:path';
import { deleteElementDrafts, noteNewsForDrafts } from '../../documentReading/pleadingDrafts.ts';
import { createDocumentReadingToolService } from '../../documentReading/service.ts';
import { getSharedDocumentWorkerManager } from '../../documentWorker/sharedManager.ts';
import { attachedToTurn } from '../../documentWorker/turnResource.ts';
import {
  getSharedDesensitizeTurnSettingsStore,
  normalizeDesensitizeTurnSettings,
  withWordsOf,
} from '../../fileDesensitization/turnSettings.ts';
import {
  askingSessionOf,
  getSharedCloudAgentToolService,
  registerSharedDocumentReadingService,
} from '../../tools/toolServices.ts';
import { type Bridge, turnsOf } from '../bridge.ts';
import type { ToolSettings } from '../parts.ts';
import type { MakeToolService } from './toolAssembly.ts';

const settings = getSharedDesensitizeTurnSettingsStore();

/** What the user chose for masking in the running turn; null takes it back. */
export const setDesensitization: ToolSettings['setDesensitization'] = (sessionId, chosen) => {
  if (chosen) settings.set(sessionId, normalizeDesensitizeTurnSettings(chosen));
  else settings.clear(sessionId);
};

/** The tool may be called before the news arrives that the turn before has ended, which takes that one's settings back. */
export function maskingSettingsOf(bridge: Bridge, sessionId: string) {
  const { maskingAtEngine } = turnsOf(bridge, sessionId);
  return withWordsOf(settings.get(sessionId), maskingAtEngine.map(normalizeDesensitizeTurnSettings));
}

export const makeDocumentReadingService: MakeToolService = (assembly) => {
  const { bridge, broker, channel, ownerScope, workspaceOf, onFileWritten } = assembly;
  const { parts, contextStore, logger, clock } = bridge;
  const service = createDocumentReadingToolService({
    broker,
    channel,
    ownerScope,
    activeWorkspaceId: workspaceOf,
    resourceContextStore: contextStore,
    getWorker: parts.documentWorker ?? getSharedDocumentWorkerManager,
    noteLocalTool: (sessionId) =>
      getSharedCloudAgentToolService()?.noteTurnLocalToolIntent({ sessionId, toolId: 'local_file_tools' }),
    settingsOf: (sessionId) => maskingSettingsOf(bridge, askingSessionOf(sessionId)),
    noteMaskedCopy: (sessionId) => turnsOf(bridge, askingSessionOf(sessionId)).noteMaskedCopy(),
    draftFolder: () => draftFolder(bridge),
    onFileWritten,
    logger,
    clock,
  });
  registerSharedDocumentReadingService(service);
};

/** The files of a question count for later ones too, which may well say no more than "write it". */
export function noteAttachedForDrafts(bridge: Bridge, sessionId: string): void {
  if (attachedToTurn(bridge.contextStore, sessionId).length > 0)
    noteNewsForDrafts(draftFolder(bridge), sessionId);
}

export function noteReadForDrafts(bridge: Bridge, sessionId: string): void {
  noteNewsForDrafts(draftFolder(bridge), askingSessionOf(sessionId));
}

export function deleteDrafts(bridge: Bridge, sessionId: string): void {
  deleteElementDrafts(draftFolder(bridge), sessionId);
}

/** Empty where nothing can be kept. */
function draftFolder({ deps }: Bridge): string {
  const workerFolder = deps.documentWorkerRootDir?.() ?? '';
  return workerFolder && path.join(workerFolder, '..', 'element-drafts');
}
