// The tool for background assistants. What they find is shown to, and judged with, the session that they work for, and
// what they hand over goes to its case.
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
import { FIRST_SEQ_OF_SUB_AGENTS, trackHandedOverFiles } from './missingFiles.ts';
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
    // Nobody follows such a session, so no end of its turn is heard elsewhere.
    onSubSessionSettled(subSessionId, hasConcluded) {
      clearSessionState(bridge, 'turnEnd', subSessionId);
      if (!hasConcluded) getSharedCloudAgentToolService()?.handleFailedSubAgent(subSessionId);
    },
    logger: bridge.logger,
    clock: bridge.clock,
  });
  registerSharedSpawnAgentToolService(service);
};

/** At the moment of handing over: the next sub-agent may write another file of that name. */
export function createFilesListener(bridge: Bridge, sessionId: string): (presented: unknown) => void {
  // It may outlive the turn that has called it. Where nobody knows that turn, its files are saved all the same.
  const turnId = turnsOf(bridge, sessionId).runningTurnId ?? sessionId;
  const workspaceId = workspaceOf(bridge, sessionId, null);
  const signIn = currentSignInIdOf(bridge);
  return (data) => {
    if (currentSignInIdOf(bridge) !== signIn) return;
    const presentedEventSeq = randomInt(FIRST_SEQ_OF_SUB_AGENTS, 2 * FIRST_SEQ_OF_SUB_AGENTS - 1);
    const handedOver = { sessionId, turnId, workspaceId, presentedEventSeq };
    const presented = extractPresentedFiles(data);
    if (presented) acceptPresentedFiles(bridge, { ...handedOver, ...presented, turnNumber: 0 });
    else trackHandedOverFiles(bridge, { ...handedOver, files: extractRefusedFiles(data) });
  };
}
