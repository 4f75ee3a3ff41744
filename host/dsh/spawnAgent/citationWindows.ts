// Which sources the page of each session shows in the running turn, and what its sub-agents have found meanwhile. A turn
// counts its sources from 1, in the order in which the page gets them.
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { shownTitle } from '../eventProjection/citations.ts';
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
  const shown = createTurnNotes<NumberedCitation>(now);
  const batches = new Map<string, SubCitationBatch[]>();

  /** The page shows a passage once, however often it gets it. */
  function shownOn(parentSessionId: string): NumberedCitation[] {
    const byKey = new Map<string, NumberedCitation>();
    for (const citation of shown.of(parentSessionId)) {
      const key = rendererCitationRawKey(citation);
      if (!byKey.has(key)) byKey.set(key, citation);
    }
    return [...byKey.values()];
  }

  return {
    drop: (parentSessionId: string, endedAt?: number): void => void shown.clear(parentSessionId, endedAt),

    /** The page is about to show these. Gives the number of each there; null for one that it doesn't show. */
    notePanelCitations(parentSessionId: string, citations: readonly unknown[]): (number | null)[] {
      const noted = citations.map(numberedCitation);
      for (const citation of noted) if (citation !== null) shown.add(parentSessionId, citation);
      const keys = shownOn(parentSessionId).map(rendererCitationRawKey);
      return noted.map((citation) => citation && keys.indexOf(rendererCitationRawKey(citation)) + 1);
    },

    recordSubCitations(subSessionId: string, callId: string, citations: readonly unknown[]): void {
      const known = batches.get(subSessionId) ?? [];
      const total = known.reduce((sum, batch) => sum + batch.citations.length, 0);
      const taken = citations.flatMap(subAgentCitation).slice(0, MAX_SUB_CITATIONS_PER_SESSION - total);
      if (taken.length > 0) batches.set(subSessionId, [...known, { callId, citations: taken }]);
    },

    /** The conclusion in the parent's numbers, and the sources that its page doesn't show yet. Once for a sub-session. */
    conclude(parentSessionId: string, subSessionId: string, text: string | null) {
      const found = batches.get(subSessionId) ?? [];
      batches.delete(subSessionId);
      if (text === null) return { text, added: [] };
      const numbering = createCitationNumberingRegistry();
      const before = shownOn(parentSessionId);
      for (const citation of before) numbering.allocateFor(citation);
      const { text: conclusion, citations } = normalizeConclusionCitations(text, found, numbering);
      const added = citations.filter((citation) => numbering.numberFor(citation) > before.length);
      return { text: conclusion, added };
    },
  };
}

/** As the page gets it; null where it doesn't. */
function numberedCitation(item: unknown): NumberedCitation | null {
  if (!isRecord(item)) return null;
  const document_title = shownTitle(item.document_title);
  const { chunk_text } = item;
  return document_title === '' ? null : { document_title, ...(isFilled(chunk_text) && { chunk_text }) };
}

function subAgentCitation(item: unknown): SubAgentCitation[] {
  const citation = numberedCitation(item);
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
