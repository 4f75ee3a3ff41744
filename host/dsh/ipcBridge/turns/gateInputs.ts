// What the citation gate needs to know of the turn that runs in each session: the legal and web citations that its
// tools found, and whether legal retrieval succeeded or failed. A turn's end clears it.
import {
  type GateCitation,
  isLegalCitation,
  textOf,
} from '../../../../src/services/dsh/citationGate/gateCitation.ts';
import type { DshProjectedEventDto } from '../../../../src/services/dsh/protocol/bridgeTables.ts';
import { isRecord } from '../../../../src/services/dsh/text.ts';

/** Legal and web citations together. */
export const MAX_SESSION_GATE_CITATIONS = 60;
export const LEGAL_RETRIEVAL_TOOL_ID = 'legal_retrieval';
/** The turn had used up its calls, which says nothing about the service. */
const TURN_LIMIT_ERROR = 'LEGAL_RETRIEVAL_TURN_LIMIT';
const WEB_CITATION_ID_PREFIX = 'wc-';

export interface TurnGateInputs {
  readonly legal: readonly GateCitation[];
  readonly web: readonly GateCitation[];
  readonly legalRetrievalSucceeded: boolean;
  readonly legalRetrievalFailed: boolean;
}

export type GateInputs = ReturnType<typeof createGateInputs>;

export function createGateInputs() {
  const bySession = new Map<string, ReturnType<typeof noInputs>>();

  function inputsOf(sessionId: string) {
    const inputs = bySession.get(sessionId) ?? noInputs();
    bySession.set(sessionId, inputs);
    return inputs;
  }

  return {
    noteCitations(sessionId: string, citations: readonly unknown[]): void {
      const inputs = inputsOf(sessionId);
      for (const citation of citations) {
        const bucket = isRecord(citation) ? bucketOf(citation) : null;
        if (bucket === null || inputs.legal.length + inputs.web.length >= MAX_SESSION_GATE_CITATIONS)
          continue;
        inputs[bucket].push(gateCitationOf(citation as GateCitation));
      }
    },
    noteLegalRetrievalSucceeded(sessionId: string): void {
      inputsOf(sessionId).legalRetrievalSucceeded = true;
    },
    noteToolOutcome(sessionId: string, { toolId, isError, errorCode }: DshProjectedEventDto): void {
      if (toolId !== LEGAL_RETRIEVAL_TOOL_ID) return;
      if (!isError) inputsOf(sessionId).legalRetrievalSucceeded = true;
      else if (errorCode !== TURN_LIMIT_ERROR) inputsOf(sessionId).legalRetrievalFailed = true;
    },
    ofSession: (sessionId: string): TurnGateInputs => inputsOf(sessionId),
    clear: (sessionId: string) => bySession.delete(sessionId),
  };
}

function noInputs() {
  return {
    legal: [] as GateCitation[],
    web: [] as GateCitation[],
    legalRetrievalSucceeded: false,
    legalRetrievalFailed: false,
  };
}

function bucketOf(citation: GateCitation): 'legal' | 'web' | null {
  if (isLegalCitation(citation)) return 'legal';
  return textOf(citation, 'citation_id').startsWith(WEB_CITATION_ID_PREFIX) ? 'web' : null;
}

function gateCitationOf(citation: GateCitation): GateCitation {
  return {
    citation_id: textOf(citation, 'citation_id'),
    document_title: textOf(citation, 'document_title'),
    chunk_text: textOf(citation, 'chunk_text'),
    ...(typeof citation.source_url === 'string' && { source_url: citation.source_url }),
  };
}
