// Collects what the citation gate needs to know about each session's running turn: the legal and web sources that its
// tools found, and whether searches for laws succeeded.
import { type GateCitation, isLegalCitation, textOf } from '#shared/citationGate/gateCitation.ts';
import type { DshProjectedEventDto } from '#shared/protocol/eventFields.ts';
import { isRecord } from '#shared/simpleValues.ts';
import { createTurnNotes } from '../../tools/turnNotes.ts';

/** At most this many sources of a turn are checked, legal and web sources together. */
export const MAX_SESSION_GATE_CITATIONS = 60;
export const LEGAL_RETRIEVAL_TOOL_ID = 'legal_retrieval';
/** The error code of a search after the turn has used up its searches. The search service itself hasn't failed. */
const SEARCH_LIMIT_ERROR = 'LEGAL_RETRIEVAL_TURN_LIMIT';
const WEB_CITATION_ID_PREFIX = 'wc-';

export interface TurnGateInputs {
  readonly legal: readonly GateCitation[];
  readonly web: readonly GateCitation[];
  readonly legalRetrievalSucceeded: boolean;
  readonly legalRetrievalFailed: boolean;
}

interface FoundCitation {
  readonly kind: 'legal' | 'web';
  readonly citation: GateCitation;
}

export type GateInputs = ReturnType<typeof createGateInputs>;

export function createGateInputs(now: () => number) {
  const foundCitations = createTurnNotes<FoundCitation>(now);
  const legalRetrievals = createTurnNotes<'succeeded' | 'failed'>(now);

  return {
    addCitations(sessionId: string, citations: readonly unknown[]): void {
      for (const citation of citations) {
        const kind = isRecord(citation) ? kindOf(citation) : null;
        if (kind !== null)
          foundCitations.add(sessionId, { kind, citation: toGateCitation(citation as GateCitation) });
      }
    },
    markLegalRetrievalSucceeded: (sessionId: string): void => legalRetrievals.add(sessionId, 'succeeded'),
    /** `recordedAt` is when the engine recorded the result. */
    recordToolOutcome(
      sessionId: string,
      { toolId, isError, errorCode }: DshProjectedEventDto<'tool.completed'>,
      recordedAt?: number,
    ): void {
      if (toolId !== LEGAL_RETRIEVAL_TOOL_ID) return;
      if (!isError) legalRetrievals.add(sessionId, 'succeeded', recordedAt);
      else if (errorCode !== SEARCH_LIMIT_ERROR) legalRetrievals.add(sessionId, 'failed', recordedAt);
    },
    /** Returns what was collected up to `endedAt`: later data belongs to the next turn. */
    ofTurn(sessionId: string, endedAt?: number): TurnGateInputs {
      const countedCitations = foundCitations.of(sessionId, endedAt).slice(0, MAX_SESSION_GATE_CITATIONS);
      const citationsOf = (wantedKind: FoundCitation['kind']) =>
        countedCitations.filter(({ kind }) => kind === wantedKind).map(({ citation }) => citation);
      const outcomes = legalRetrievals.of(sessionId, endedAt);
      return {
        legal: citationsOf('legal'),
        web: citationsOf('web'),
        legalRetrievalSucceeded: outcomes.includes('succeeded'),
        legalRetrievalFailed: outcomes.includes('failed'),
      };
    },
    clear(sessionId: string, endedAt?: number): void {
      foundCitations.clear(sessionId, endedAt);
      legalRetrievals.clear(sessionId, endedAt);
    },
  };
}

function kindOf(citation: GateCitation): FoundCitation['kind'] | null {
  if (isLegalCitation(citation)) return 'legal';
  return textOf(citation, 'citation_id').startsWith(WEB_CITATION_ID_PREFIX) ? 'web' : null;
}

function toGateCitation(citation: GateCitation): GateCitation {
  return {
    citation_id: textOf(citation, 'citation_id'),
    document_title: textOf(citation, 'document_title'),
    chunk_text: textOf(citation, 'chunk_text'),
    ...(typeof citation.source_url === 'string' && { source_url: citation.source_url }),
  };
}
