// Which sources the page of each session shows in the running turn, and what its sub-agents have found meanwhile. A turn
// counts its sources from 1, in the order in which the page gets them.
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { trimTitle } from '../eventProjection/citations.ts';
import { createTurnNotes } from '../tools/turnNotes.ts';
import {
  createCitationNumberingRegistry,
  type NumberedCitation,
  normalizeConclusionCitations,
  rendererCitationRawKey,
  type SubAgentCitation,
  type SubCitationBatch,
} from './citationNumbers.ts';

const MAX_SUB_CITATIONS_PER_SESSION = 120;

export function createCitationWindows(now: () => number) {
  const shownCitations = createTurnNotes<NumberedCitation>(now);
  const batchesBySubSession = new Map<string, SubCitationBatch[]>();

  /** The page shows a passage once, however often it gets it. */
  function citationsShownOn(parentSessionId: string): NumberedCitation[] {
    const byKey = new Map<string, NumberedCitation>();
    for (const citation of shownCitations.of(parentSessionId)) {
      const key = rendererCitationRawKey(citation);
      if (!byKey.has(key)) byKey.set(key, citation);
    }
    return [...byKey.values()];
  }

  return {
    clearShownCitations: (parentSessionId: string, endedAt?: number): void =>
      void shownCitations.clear(parentSessionId, endedAt),

    /** The page is about to show these. Gives the number of each there; null for one that it doesn't show. */
    notePanelCitations(parentSessionId: string, citations: readonly unknown[]): (number | null)[] {
      const parsed = citations.map(readNumberedCitation);
      for (const citation of parsed) if (citation !== null) shownCitations.add(parentSessionId, citation);
      const keys = citationsShownOn(parentSessionId).map(rendererCitationRawKey);
      return parsed.map((citation) => citation && keys.indexOf(rendererCitationRawKey(citation)) + 1);
    },

    recordSubCitations(subSessionId: string, callId: string, citations: readonly unknown[]): void {
      const earlierBatches = batchesBySubSession.get(subSessionId) ?? [];
      const total = earlierBatches.reduce((sum, batch) => sum + batch.citations.length, 0);
      const accepted = citations
        .flatMap(readSubAgentCitation)
        .slice(0, MAX_SUB_CITATIONS_PER_SESSION - total);
      if (accepted.length > 0)
        batchesBySubSession.set(subSessionId, [...earlierBatches, { callId, citations: accepted }]);
    },

    /** The conclusion in the parent's numbers, and the sources that its page doesn't show yet. Once for a sub-session. */
    renumberConclusion(parentSessionId: string, subSessionId: string, text: string | null) {
      const subAgentBatches = batchesBySubSession.get(subSessionId) ?? [];
      batchesBySubSession.delete(subSessionId);
      if (text === null) return { text, added: [] };
      const numbering = createCitationNumberingRegistry();
      const alreadyShown = citationsShownOn(parentSessionId);
      for (const citation of alreadyShown) numbering.allocateFor(citation);
      const { text: conclusion, citations } = normalizeConclusionCitations(text, subAgentBatches, numbering);
      const added = citations.filter((citation) => numbering.numberFor(citation) > alreadyShown.length);
      return { text: conclusion, added };
    },
  };
}

/** As the page gets it; null where it doesn't. */
function readNumberedCitation(item: unknown): NumberedCitation | null {
  if (!isRecord(item)) return null;
  const document_title = trimTitle(item.document_title);
  const { chunk_text } = item;
  return document_title === '' ? null : { document_title, ...(isFilled(chunk_text) && { chunk_text }) };
}

function readSubAgentCitation(item: unknown): SubAgentCitation[] {
  const citation = readNumberedCitation(item);
  if (citation === null) return [];
  const { citation_id, category, source_url } = item as Record<string, unknown>;
  return [
    {
      citation_id: textOrEmpty(citation_id),
      ...citation,
      ...(isFilled(category) && { category }),
      ...(isFilled(source_url) && { source_url }),
    },
  ];
}
