// Passes the sources that searches have found to the citation gate and to the session's pages. The sources of a
// sub-agent go to the session that it works for.
import { isLegalCitation } from '#shared/citationGate/gateCitation.ts';
import { repairedTurnIdOf } from '#shared/citationGate/repairCalls.ts';
import { isRecord } from '#shared/simpleValues.ts';
import { askingSessionOf, getSharedSpawnAgentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import { findFreeSourcesId, sendCitationsToOpenPages } from './shownCitations.ts';

/** Returns the number that each source has on the page, or undefined if the running turn doesn't show the sources. */
export function noteGateCitationsWithSpawnBridge(
  bridge: Bridge,
  sessionId: string,
  callId: string,
  citations: readonly unknown[],
): readonly (number | null)[] | undefined {
  const subAgents = getSharedSpawnAgentToolService();
  const parentSessionId = askingSessionOf(sessionId);
  // A repair searches for missing sources of an answer that has already ended. Its results don't belong to the running
  // turn.
  const isRepair = repairedTurnIdOf(callId) !== null;
  if (!isRepair) {
    if (citations.some((citation) => isRecord(citation) && isLegalCitation(citation)))
      bridge.gateInputs.markLegalRetrievalSucceeded(parentSessionId);
    bridge.gateInputs.addCitations(parentSessionId, citations);
  }
  // The parent session's page gets these sources later, together with the sub-agent's result.
  if (parentSessionId !== sessionId) {
    subAgents?.recordSubCitations(sessionId, callId, citations);
    return undefined;
  }
  // Don't count the sources of a repair: this would shift the numbers of the running answer's sources.
  const numbers = isRepair ? undefined : subAgents?.notePanelCitations(sessionId, citations);
  sendCitationsToOpenPages(bridge, sessionId, {
    taskId: findFreeSourcesId(bridge, sessionId, callId),
    citations,
  });
  return numbers;
}
