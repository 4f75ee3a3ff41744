// Which sources the page of each session shows in the running turn, under which numbers, and what its sub-agents have
// found meanwhile. A turn counts its sources from 1.
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { shownTitle } from '../eventProjection/citations.ts';
import {
  createCitationNumberingRegistry,
  type NumberedCitation,
  normalizeConclusionCitations,
  rendererCitationRawKey,
  type SubAgentCitation,
  type SubCitationBatch,
} from './citationNumbers.ts';

const MAX_SUB_CITATIONS_PER_SESSION = 120;

interface CitationWindow {
  readonly numbering: ReturnType<typeof createCitationNumberingRegistry>;
  /** Numbers that the page shows. */
  readonly registered: Set<number>;
  readonly rawKeys: Map<string, number>;
}

export function createCitationWindows() {
  const windows = new Map<string, CitationWindow>();
  const batches = new Map<string, SubCitationBatch[]>();

  function open(parentSessionId: string): CitationWindow {
    const window = windows.get(parentSessionId) ?? {
      numbering: createCitationNumberingRegistry(),
      registered: new Set<number>(),
      rawKeys: new Map<string, number>(),
    };
    windows.set(parentSessionId, window);
    return window;
  }

  function isNewTo(window: CitationWindow, citation: SubAgentCitation): boolean {
    const key = rendererCitationRawKey(citation);
    const number = window.rawKeys.get(key) ?? window.numbering.numberFor(citation);
    window.rawKeys.set(key, number);
    if (window.registered.has(number)) return false;
    window.registered.add(number);
    return true;
  }

  return {
    open,
    drop: (parentSessionId: string) => windows.delete(parentSessionId),

    /** The page is about to show these. */
    notePanelCitations(parentSessionId: string, citations: readonly unknown[]): void {
      for (const item of citations) {
        const citation = numberedCitation(item);
        if (citation === null) continue;
        const window = open(parentSessionId);
        const key = rendererCitationRawKey(citation);
        if (window.rawKeys.has(key)) continue;
        const number = window.numbering.allocateFor(citation);
        window.rawKeys.set(key, number);
        window.registered.add(number);
      }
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
      const window = windows.get(parentSessionId);
      const { text: conclusion, citations } = normalizeConclusionCitations(text, found, window?.numbering);
      return {
        text: conclusion,
        added: window ? citations.filter((citation) => isNewTo(window, citation)) : citations,
      };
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
  const { citation_id, source_url } = item as Record<string, unknown>;
  return [
    {
      citation_id: textOrEmpty(citation_id),
      ...citation,
      ...(isFilled(source_url) && { source_url }),
    },
  ];
}
