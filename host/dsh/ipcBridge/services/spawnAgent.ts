// Creates the service behind the tool that starts sub-agents. Their sources and files belong to the session that they
// work for.
import { randomInt } from 'node:crypto';
import { extractPresentedFiles, extractRefusedFiles } from '../../eventProjection/adapter.ts';
import { createSpawnAgentToolService } from '../../spawnAgent/service.ts';
import {
  getSharedCloudAgentToolService,
  registerSharedSpawnAgentToolService,
} from '../../tools/toolServices.ts';
import { type Bridge, currentSignInIdOf, turnsOf, workspaceOf } from '../bridge.ts';
import { clearSessionState } from '../turns/clearing.ts';
import { findFreeSourcesId } from '../turns/shownCitations.ts';
import { acceptPresentedFiles } from './artifacts.ts';
import { addMissingFilesCheck, FIRST_SEQ_OF_SUB_AGENTS } from './missingFiles.ts';
import type { MakeToolService } from './toolAssembly.ts';

export const makeSpawnAgentService: MakeToolService = ({ bridge, ensureSessionTier, showCitations }) => {
  const service = createSpawnAgentToolService({
    sidecarClientProvider: () => bridge.deps.getManager()?.getClient() ?? null,
    ensureSessionTier,
    createFilesListener: (parentSessionId) => createFilesListener(bridge, parentSessionId),
    onNormalizedCitations({ parentSessionId, callId, citations }) {
      bridge.gateInputs.addCitations(parentSessionId, citations);
      const sourcesId = findFreeSourcesId(bridge, parentSessionId, `normalized:${callId}`);
      showCitations(parentSessionId, sourcesId, citations);
    },
    // Usually no page follows a sub-agent's session, so nothing else clears its data at the end of its turn.
    onSubSessionSettled(subSessionId, hasConcluded) {
      clearSessionState(bridge, 'turnEnd', subSessionId);
      if (!hasConcluded) getSharedCloudAgentToolService()?.handleFailedSubAgent(subSessionId);
    },
    logger: bridge.logger,
    clock: bridge.clock,
  });
  registerSharedSpawnAgentToolService(service);
};

/**
 * Returns a listener for the files that one sub-agent hands over. Call the listener as soon as the files arrive: the
 * next sub-agent may overwrite them.
 */
export function createFilesListener(bridge: Bridge, sessionId: string): (presented: unknown) => void {
  // Look up the turn now: when the sub-agent hands over its files, another turn may be running. Without a turn, the
  // files are recorded under the session's id.
  const turnId = turnsOf(bridge, sessionId).runningTurnId ?? sessionId;
  const workspaceId = workspaceOf(bridge, sessionId, null);
  const signInId = currentSignInIdOf(bridge);
  return (data) => {
    if (currentSignInIdOf(bridge) !== signInId) return;
    const presentedEventSeq = randomInt(FIRST_SEQ_OF_SUB_AGENTS, 2 * FIRST_SEQ_OF_SUB_AGENTS - 1);
    const handedOver = { sessionId, turnId, workspaceId, presentedEventSeq };
    const presented = extractPresentedFiles(data);
    if (presented) acceptPresentedFiles(bridge, { ...handedOver, ...presented, turnNumber: 0 });
    else addMissingFilesCheck(bridge, { ...handedOver, files: extractRefusedFiles(data) });
  };
}
