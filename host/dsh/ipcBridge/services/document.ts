// Connects the document worker with the bridge. The worker recognises text in images, exports conversations, and does
// the work of the agent's document tool.
import { currentOwnerScope } from '../../../localWorkspace/access.ts';
import { createDocumentToolService } from '../../documentTools/service.ts';
import { createConversationExportInvoker } from '../../documentWorker/conversationExport.ts';
import { createWorkspaceImageOcrReader } from '../../documentWorker/imageOcrReader.ts';
import { scheduleDocumentWorkerPrewarm } from '../../documentWorker/prewarm.ts';
import { createDocumentWorkerSource } from '../../documentWorker/sharedManager.ts';
import { registerSharedDocumentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import { markDraftsAfterRead } from './documentReading.ts';
import type { MakeToolService } from './toolAssembly.ts';

export type BridgeDocumentWorker = ReturnType<typeof createBridgeDocumentWorker>;

/**
 * Creates one worker source and gives its `getWorker` to both the image reader and the
 * conversation export. It is also returned, so that `makeDocumentService` can use the same source
 * instead of creating its own.
 */
export function createBridgeDocumentWorker({ deps, logger }: Pick<Bridge, 'deps' | 'logger'>) {
  const getWorker = createDocumentWorkerSource({
    checkoutRoot: deps.checkoutRoot,
    workerRootDir: deps.documentWorkerRootDir,
    workerLaunch: deps.documentWorkerLaunch,
  });
  return {
    getWorker,
    readImageText: createWorkspaceImageOcrReader({ getWorker, ownerScope: currentOwnerScope, logger }),
    exportConversation: createConversationExportInvoker({ getWorkerManager: getWorker, logger }),
  };
}

/**
 * Needs `bridge.documentWorker` to be set before it runs, because it takes `getWorker` from there.
 */
export const makeDocumentService: MakeToolService = (assembly) => {
  const { bridge, broker, channel, ownerScope, workspaceOf, onFileWritten } = assembly;
  const { contextStore, logger, clock, env } = bridge;
  const { getWorker } = bridge.documentWorker;
  const service = createDocumentToolService({
    broker,
    channel,
    ownerScope,
    activeWorkspaceId: workspaceOf,
    resourceContextStore: contextStore,
    getWorker,
    onFileWritten,
    // A read through this tool can bring in facts about other parties, so the session's unfinished
    // court forms are marked. `markDraftsAfterRead` first looks up the asking session, so the id
    // passed here may differ from the one whose drafts are marked.
    noteRead: (sessionId) => markDraftsAfterRead(bridge, sessionId),
    logger,
  });
  // Prewarms only if the registration returns the service created above. If it returns another
  // object, this call schedules nothing.
  if (registerSharedDocumentToolService(service) === service)
    scheduleDocumentWorkerPrewarm({ getWorker, env, clock, logger });
};
