// Creates the service behind the cloud agent's tool. The text, sources and files of a cloud task are shown on the pages
// that follow the session.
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

/**
 * Returns the cloud agent's service. Creates it if necessary, because cloud tasks from before a restart may still be
 * running.
 */
export function loadCloudAgent({ decisions }: Bridge) {
  decisions.loadCloudAgentService();
  return getSharedCloudAgentToolService();
}

export function makeCloudAgentService({ bridge, backend, showCitations }: BridgeHooks): void {
  /**
   * Shows the progress on the session's pages. A page that hasn't received the session's turns yet gets the progress
   * later. Returns false if no page could show it at once.
   */
  const showProgress = ({
    sessionId,
    ...progress
  }: CloudDelegateProgressInput & { readonly sessionId: string }): boolean => {
    const show = (pipeline: Subscription['pipeline']) => pipeline.applyCloudDelegateProgress(progress);
    const subscriptions = subscriptionsOf(bridge, sessionId);
    for (const { pipeline, delayedUpdates } of subscriptions)
      if (delayedUpdates) delayedUpdates.push(show);
      else show(pipeline);
    return subscriptions.some(({ delayedUpdates }) => !delayedUpdates);
  };
  const filePath = bridge.deps.getOpenCloudTasksFilePath?.();
  const service = createCloudAgentToolService({
    baseUrl: backend.baseUrl,
    voktTokenProvider: backend.token,
    resolveAttachmentInjection: (sessionId) => readAttachedText(bridge, sessionId),
    runningTurnOf: (sessionId) => turnsOf(bridge, sessionId).runningTurnId,
    areFilesForModelOnly: (sessionId) =>
      readAttachedText(bridge, sessionId) !== null && !aiReadOf(bridge, sessionId),
    onLiveDelta({ sessionId, ...delta }) {
      // A page that hasn't received the running turn yet ignores this text. The next delta contains the whole text so
      // far.
      for (const { pipeline } of subscriptionsOf(bridge, sessionId)) pipeline.applyCloudDelegateDelta(delta);
    },
    onProgress: showProgress,
    onWork: showProgress,
    onArtifact({ artifact: { mimeType, version: _version, ...artifact }, ...taskFields }, work) {
      const { capabilityId, workId } = work;
      const artifactToShow = mimeType === null ? artifact : { ...artifact, mimeType };
      return showCloudFile(bridge, { ...taskFields, capabilityId, workId, artifact: artifactToShow });
    },
    // Legal and web searches also pass their sources to the citation gate. The cloud agent doesn't.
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

function readAttachedText({ contextStore }: Bridge, sessionId: string): string | null {
  const attachedContext = contextStore.findActiveBySession(askingSessionOf(sessionId));
  return attachedContext?.modelContext.openForInjection('dsh-cloud-delegate') ?? null;
}
