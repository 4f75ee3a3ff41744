// Stores which sources each session's page shows in the running turn, and which sources the session's sub-agents have
// found. The page numbers the sources of each turn from 1, in the order in which it gets them.
import { isFilled, isRecord, textOrEmpty } from '#shared/simpleValues.ts';
import { trimTitle } from '../eventProjection/citations.ts';
import { createTurnNotes } from '../tools/turnNotes.ts';
import {
  type CitedPassage,
  createCitationNumberingRegistry,
  normalizeConclusionCitations,
  rendererCitationRawKey,
  type SubAgentCitation,
  type SubCitationBatch,
} from './citationNumbers.ts';

const MAX_SUB_CITATIONS_PER_SESSION = 120;

export function createTurnCitations(now: () => number) {
  const shownCitations = createTurnNotes<CitedPassage>(now);
  const batchesBySubSession = new Map<string, SubCitationBatch[]>();

  /** Returns the sources in the page's order. If the page gets a passage several times, it shows the passage once. */
  function citationsShownIn(parentSessionId: string): CitedPassage[] {
    const byKey = new Map<string, CitedPassage>();
    for (const citation of shownCitations.of(parentSessionId)) {
      const key = rendererCitationRawKey(citation);
      if (!byKey.has(key)) byKey.set(key, citation);
    }
    return [...byKey.values()];
  }

  return {
    clearShownCitations: (parentSessionId: string, endedAt?: number): void =>
      void shownCitations.clear(parentSessionId, endedAt),

    /**
     * Call this when the page is about to show citations. Returns the number of each citation on the page. Null for a
     * citation without a title, because the page doesn't show it.
     */
    notePanelCitations(parentSessionId: string, citations: readonly unknown[]): (number | null)[] {
      const parsed = citations.map(readCitedPassage);
      for (const citation of parsed) if (citation !== null) shownCitations.add(parentSessionId, citation);
      const keys = citationsShownIn(parentSessionId).map(rendererCitationRawKey);
      return parsed.map((citation) => citation && keys.indexOf(rendererCitationRawKey(citation)) + 1);
    },

    recordSubCitations(subSessionId: string, callId: string, citations: readonly unknown[]): void {
      const earlierBatches = batchesBySubSession.get(subSessionId) ?? [];
      const total = earlierBatches.reduce((sum, batch) => sum + batch.citations.length, 0);
      const acceptedCitations = citations
        .flatMap(readSubAgentCitation)
        .slice(0, MAX_SUB_CITATIONS_PER_SESSION - total);
      if (acceptedCitations.length > 0)
        batchesBySubSession.set(subSessionId, [...earlierBatches, { callId, citations: acceptedCitations }]);
    },

    /**
     * Returns the conclusion with the page's numbers, and the sources that the page doesn't show yet. Call this only
     * once for each sub-session, because it also deletes the sources that the sub-agent has found.
     */
    renumberConclusion(parentSessionId: string, subSessionId: string, text: string | null) {
      const subAgentBatches = batchesBySubSession.get(subSessionId) ?? [];
      batchesBySubSession.delete(subSessionId);
      if (text === null) return { text, added: [] };
      const numbering = createCitationNumberingRegistry();
      const alreadyShown = citationsShownIn(parentSessionId);
      for (const citation of alreadyShown) numbering.allocateFor(citation);
      const { text: conclusion, citations } = normalizeConclusionCitations(text, subAgentBatches, numbering);
      const added = citations.filter((citation) => numbering.numberFor(citation) > alreadyShown.length);
      return { text: conclusion, added };
    },
  };
}

/** Reads the title and the text of a citation. Returns null if there is no title. */
function readCitedPassage(item: unknown): CitedPassage | null {
  if (!isRecord(item)) return null;
  const document_title = trimTitle(item.document_title);
  const { chunk_text } = item;
  return document_title === '' ? null : { document_title, ...(isFilled(chunk_text) && { chunk_text }) };
}

function readSubAgentCitation(item: unknown): SubAgentCitation[] {
  const citation = readCitedPassage(item);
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
