// The cloud agent's tool: what it writes, finds and makes while it works is shown on every page that follows the
// session.
import { createCloudAgentToolService } from '../../cloudAgent/service.ts';
import {
  askingSessionOf,
  getSharedSpawnAgentToolService,
  registerSharedCloudAgentToolService,
} from '../../tools/toolServices.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';
import type { BridgeHooks } from './toolAssembly.ts';

export function makeCloudAgentService({ bridge, backend, showCitations }: BridgeHooks): void {
  const onPages = (sessionId: string, show: (pipeline: Subscription['pipeline']) => unknown) => {
    for (const { pipeline } of subscriptionsOf(bridge, sessionId)) show(pipeline);
  };
  const service = createCloudAgentToolService({
    baseUrl: backend.baseUrl,
    voktTokenProvider: backend.token,
    resolveAttachmentInjection: (sessionId) => attachedText(bridge, sessionId),
    onLiveDelta: ({ sessionId, ...delta }) =>
      onPages(sessionId, (pipeline) => pipeline.applyCloudDelegateDelta(delta)),
    onProgress: ({ sessionId, ...progress }) =>
      onPages(sessionId, (pipeline) => pipeline.applyCloudDelegateProgress(progress)),
    onArtifact({ sessionId, artifact: { mimeType, version: _version, ...artifact } }) {
      const shown = mimeType === null ? artifact : { ...artifact, mimeType };
      onPages(sessionId, (pipeline) => pipeline.applyCloudDelegateArtifact(shown));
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
    logger: bridge.logger,
    clock: bridge.clock,
  });
  registerSharedCloudAgentToolService(service);
}

function attachedText({ contextStore }: Bridge, sessionId: string): string | null {
  const attached = contextStore.findActiveBySession(askingSessionOf(sessionId));
  return attached?.modelContext.openForInjection('dsh-cloud-delegate') ?? null;
}
