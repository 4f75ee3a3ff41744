// The tool for background assistants. What they find is shown to, and judged with, the session that they work for, and
// what they hand over goes to its case.
import { randomInt } from 'node:crypto';
import { extractPresentedFiles, extractRefusedFiles } from '../../eventProjection/adapter.ts';
import { createSpawnAgentToolService } from '../../spawnAgent/service.ts';
import {
  getSharedCloudAgentToolService,
  registerSharedSpawnAgentToolService,
} from '../../tools/toolServices.ts';
import { type Bridge, signInOf, turnsOf, workspaceOf } from '../bridge.ts';
import { clearSessionState } from '../turns/clearing.ts';
import { freeSourcesId } from '../turns/shownCitations.ts';
import { takeForTurn } from './artifacts.ts';
import { FIRST_SEQ_OF_SUB_AGENTS, noteHandOver } from './missingFiles.ts';
import type { MakeToolService } from './toolAssembly.ts';

export const makeSpawnAgentService: MakeToolService = ({ bridge, ensureSessionTier, showCitations }) => {
  const service = createSpawnAgentToolService({
    sidecarClientProvider: () => bridge.deps.getManager()?.getClient() ?? null,
    ensureSessionTier,
    takerOfFiles: (parentSessionId) => takerOfFiles(bridge, parentSessionId),
    onNormalizedCitations({ parentSessionId, callId, citations }) {
      bridge.gateInputs.noteCitations(parentSessionId, citations);
      const sourcesId = freeSourcesId(bridge, parentSessionId, `normalized:${callId}`);
      showCitations(parentSessionId, sourcesId, citations);
    },
    // Nobody follows such a session, so no end of its turn is heard elsewhere.
    onSubSessionSettled(subSessionId, hasConcluded) {
      clearSessionState(bridge, 'turnEnd', subSessionId);
      if (!hasConcluded) getSharedCloudAgentToolService()?.noteNothingConcluded(subSessionId);
    },
    logger: bridge.logger,
    clock: bridge.clock,
  });
  registerSharedSpawnAgentToolService(service);
};

/** At the moment of handing over: the next sub-agent may write another file of that name. */
export function takerOfFiles(bridge: Bridge, sessionId: string): (presented: unknown) => void {
  // It may outlive the turn that has called it. Where nobody knows that turn, its files are saved all the same.
  const turnId = turnsOf(bridge, sessionId).runningTurnId ?? sessionId;
  const workspaceId = workspaceOf(bridge, sessionId, null);
  const signIn = signInOf(bridge);
  return (data) => {
    if (signInOf(bridge) !== signIn) return;
    const presentedEventSeq = randomInt(FIRST_SEQ_OF_SUB_AGENTS, 2 * FIRST_SEQ_OF_SUB_AGENTS - 1);
    const handOver = { sessionId, turnId, workspaceId, presentedEventSeq };
    const presented = extractPresentedFiles(data);
    if (presented) takeForTurn(bridge, { ...handOver, ...presented, turnNumber: 0 });
    else noteHandOver(bridge, { ...handOver, files: extractRefusedFiles(data) });
  };
}
