// Connects the document worker with the bridge. The worker recognises text in images, exports conversations, and does
// the work of the agent's document tool.
import { currentOwnerScope } from '../../../localWorkspace/access.ts';
import { createDocumentToolService } from '../../documentTools/service.ts';
import { createConversationExportInvoker } from '../../documentWorker/conversationExport.ts';
import { createWorkspaceImageOcrReader } from '../../documentWorker/imageOcrReader.ts';
import { scheduleDocumentWorkerPrewarm } from '../../documentWorker/prewarm.ts';
import { createDocumentWorkerSource } from '../../documentWorker/sharedManager.ts';
import { registerImageOcrReader } from '../../resourceContext/index.ts';
import { registerSharedDocumentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import type { BridgeParts } from '../parts.ts';
import { markReadingInDrafts } from './documentReading.ts';
import type { MakeToolService } from './toolAssembly.ts';

/**
 * `checkoutRoot` is the folder of the source code, where a development run finds the worker. An installed application
 * contains its own worker.
 */
export function createDocumentParts(
  { deps, logger }: Bridge,
  checkoutRoot: string,
): Pick<BridgeParts, 'documentWorker' | 'exportConversation'> {
  const getWorker = createDocumentWorkerSource({
    checkoutRoot,
    workerRootDir: deps.documentWorkerRootDir,
    workerLaunch: deps.documentWorkerLaunch,
  });
  registerImageOcrReader(createWorkspaceImageOcrReader({ getWorker, ownerScope: currentOwnerScope, logger }));
  return {
    documentWorker: getWorker,
    exportConversation: createConversationExportInvoker({ getWorkerManager: getWorker, logger }),
  };
}

export const makeDocumentService: MakeToolService = (assembly) => {
  const { bridge, broker, channel, ownerScope, workspaceOf, onFileWritten } = assembly;
  const { parts, contextStore, logger, clock, env } = bridge;
  const getWorker = parts.documentWorker ?? (() => null);
  const service = createDocumentToolService({
    broker,
    channel,
    ownerScope,
    activeWorkspaceId: workspaceOf,
    resourceContextStore: contextStore,
    getWorker,
    onFileWritten,
    noteRead: (sessionId) => markReadingInDrafts(bridge, sessionId),
    logger,
  });
  if (registerSharedDocumentToolService(service) === service)
    scheduleDocumentWorkerPrewarm({ getWorker, env, clock, logger });
};
