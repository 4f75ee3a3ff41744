// The cloud agent's tool: what it writes, finds and makes while it works is shown on every page that follows the
// session.
import { documentFiles } from '../../../common/smallDocument.ts';
import { createOpenTasks } from '../../cloudAgent/openTasks.ts';
import { createCloudAgentToolService } from '../../cloudAgent/service.ts';
import type { CloudDelegateProgressInput } from '../../eventProjection/hostInputs.ts';
import {
  askingSessionOf,
  getSharedCloudAgentToolService,
  getSharedSpawnAgentToolService,
  registerSharedCloudAgentToolService,
} from '../../tools/toolServices.ts';
import { aiReadOf, type Bridge, subscriptionsOf, turnsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';
import { showCloudFile } from '../turns/cloudFiles.ts';
import type { BridgeHooks } from './toolAssembly.ts';

/** Made if need be: what earlier runs of the host have left concerns it, too. */
export function cloudAgentOf({ parts }: Bridge) {
  parts.decisions?.loadCloudAgentService();
  return getSharedCloudAgentToolService();
}

export function makeCloudAgentService({ bridge, backend, showCitations }: BridgeHooks): void {
  /** On each page once it knows its turns. False where none does yet. */
  const showStage = ({
    sessionId,
    ...progress
  }: CloudDelegateProgressInput & { readonly sessionId: string }): boolean => {
    const show = (pipeline: Subscription['pipeline']) => pipeline.applyCloudDelegateProgress(progress);
    const following = subscriptionsOf(bridge, sessionId);
    for (const { pipeline, untold } of following)
      if (untold) untold.push(show);
      else show(pipeline);
    return following.some(({ untold }) => !untold);
  };
  const filePath = bridge.deps.getOpenCloudTasksFilePath?.();
  const service = createCloudAgentToolService({
    baseUrl: backend.baseUrl,
    voktTokenProvider: backend.token,
    resolveAttachmentInjection: (sessionId) => attachedText(bridge, sessionId),
    runningTurnOf: (sessionId) => turnsOf(bridge, sessionId).runningTurnId,
    isForModelOnly: (sessionId) => attachedText(bridge, sessionId) !== null && !aiReadOf(bridge, sessionId),
    onLiveDelta({ sessionId, ...delta }) {
      // Passes by a page that doesn't know its turns yet: the next piece brings the whole.
      for (const { pipeline } of subscriptionsOf(bridge, sessionId)) pipeline.applyCloudDelegateDelta(delta);
    },
    onProgress: showStage,
    onWork: showStage,
    onArtifact({ artifact: { mimeType, version: _version, ...artifact }, ...ofTask }, work) {
      const { capabilityId, workId } = work;
      const shown = mimeType === null ? artifact : { ...artifact, mimeType };
      return showCloudFile(bridge, { ...ofTask, capabilityId, workId, artifact: shown });
    },
    // Shown beside the answer only: the cloud agent has checked them itself.
    onCitations({ sessionId, taskId, citations }) {
      const subAgents = getSharedSpawnAgentToolService();
      if (askingSessionOf(sessionId) !== sessionId) {
        subAgents?.recordSubCitations(sessionId, taskId, citations);
        return;
      }
      subAgents?.notePanelCitations(sessionId, citations);
      showCitations(sessionId, taskId, citations);
    },
    onDelegatedConversation: ({ conversationId }) =>
      void bridge.delegatedConversations?.record(conversationId),
    ...(filePath && { openTasks: createOpenTasks({ filePath, ...documentFiles }) }),
    logger: bridge.logger,
    clock: bridge.clock,
  });
  registerSharedCloudAgentToolService(service);
}

function attachedText({ contextStore }: Bridge, sessionId: string): string | null {
  const attached = contextStore.findActiveBySession(askingSessionOf(sessionId));
  return attached?.modelContext.openForInjection('dsh-cloud-delegate') ?? null;
}
