// Where the citations go that the legal and web searches report: to the citation gate and onto the pages that
// follow the session, or, when a sub-agent searched, to the session that it works for.
import { isLegalCitation } from '../../../../src/services/dsh/citationGate/gateCitation.ts';
import { repairedTurnIdOf } from '../../../../src/services/dsh/citationGate/repairCalls.ts';
import { isRecord } from '../../../../src/services/dsh/text.ts';
import { askingSessionOf, getSharedSpawnAgentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import { findFreeSourcesId, showCitationsOnPages } from './shownCitations.ts';

/** Gives the page's numbers for what it shows of the running turn. */
export function noteGateCitationsWithSpawnBridge(
  bridge: Bridge,
  sessionId: string,
  callId: string,
  citations: readonly unknown[],
): readonly (number | null)[] | undefined {
  const subAgents = getSharedSpawnAgentToolService();
  const parentSessionId = askingSessionOf(sessionId);
  // A repair belongs to a turn that has ended, not to the one that may run by now.
  const isRepair = repairedTurnIdOf(callId) !== null;
  if (!isRepair) {
    if (citations.some((citation) => isRecord(citation) && isLegalCitation(citation)))
      bridge.gateInputs.markLegalRetrievalSucceeded(parentSessionId);
    bridge.gateInputs.addCitations(parentSessionId, citations);
  }
  // The parent's page gets a sub-agent's citations with its result.
  if (parentSessionId !== sessionId) {
    subAgents?.recordSubCitations(sessionId, callId, citations);
    return undefined;
  }
  // It would shift the numbers of the next answer's sources.
  const numbers = isRepair ? undefined : subAgents?.notePanelCitations(sessionId, citations);
  showCitationsOnPages(bridge, sessionId, {
    taskId: findFreeSourcesId(bridge, sessionId, callId),
    citations,
  });
  return numbers;
}
