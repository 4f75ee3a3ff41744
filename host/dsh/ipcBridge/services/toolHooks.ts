// Creates the functions through which the tool services use the bridge.
import { MAX_CITATIONS_PER_EVENT } from '#shared/protocol/projectedEvents.ts';
import { WORKSPACE_PUSH_CHANNELS } from '#shared/workspaceChannels.ts';
import { errorText } from '../../../common/errorText.ts';
import {
  type ApprovalWorkspaceContext,
  notifyLocalWorkspaceArtifactsWritten,
  ownerScopeOf,
} from '../../../localWorkspace/access.ts';
import type { DocumentFileWritten } from '../../documentWorker/documentTool.ts';
import { type Bridge, tierOf, workspaceOf } from '../bridge.ts';
import { sendCitationsToOpenPages } from '../turns/shownCitations.ts';
import type { BridgeHooks, ToolAssembly } from './toolAssembly.ts';

export function createBridgeHooks(bridge: Bridge): BridgeHooks {
  const { cloudAgentConfig } = bridge.deps;
  return {
    bridge,
    backend: {
      baseUrl: cloudAgentConfig?.baseUrl ?? '',
      datacenterBaseUrl: cloudAgentConfig?.datacenterBaseUrl ?? '',
      token: () => cloudAgentConfig?.voktTokenProvider() || null,
    },
    showCitations: (...shown) => showCitations(bridge, ...shown),
  };
}

export function createToolAssembly(
  bridge: Bridge,
  context: ApprovalWorkspaceContext | null,
  decisions: Pick<ToolAssembly, 'broker' | 'channel' | 'ensureSessionTier'>,
): ToolAssembly {
  return {
    ...createBridgeHooks(bridge),
    ...decisions,
    ownerScope: () => ownerScopeOf(context),
    workspaceOf: (sessionId) => workspaceOf(bridge, sessionId, context),
    tierOf: (sessionId) => tierOf(bridge, sessionId),
    onFileWritten: (written) => handleFileWritten(bridge, written),
  };
}

function handleFileWritten({ deps, logger }: Bridge, written: DocumentFileWritten): void {
  try {
    deps.getMainWindowWebContents()?.send(WORKSPACE_PUSH_CHANNELS.onDshFileWritten, written);
  } catch (error) {
    logger.warn(`dsh file-written notify failed: ${errorText(error)}`);
  }
  const { workspaceId, fileName } = written;
  void notifyLocalWorkspaceArtifactsWritten({ workspaceId, fileName });
}

/**
 * Shows the sources on the session's pages. The number of sources in an event is limited, so a long list is split into
 * several events. Each event needs its own task id: a second event with the same id would be ignored.
 */
function showCitations(
  bridge: Bridge,
  sessionId: string,
  taskId: string,
  citations: readonly unknown[],
): void {
  for (let start = 0; start < citations.length; start += MAX_CITATIONS_PER_EVENT) {
    const citationGroup = {
      taskId: start === 0 ? taskId : `${taskId}-from-${start + 1}`,
      citations: citations.slice(start, start + MAX_CITATIONS_PER_EVENT),
    };
    sendCitationsToOpenPages(bridge, sessionId, citationGroup);
  }
}
