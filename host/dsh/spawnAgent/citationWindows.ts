// Which sources the page of each session shows in the running turn, under which numbers, and what its sub-agents have
// found meanwhile. A turn counts its sources from 1.
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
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
        if (!isRecord(item) || !isFilled(item.document_title)) continue;
        const window = open(parentSessionId);
        const citation: NumberedCitation = { document_title: item.document_title, ...excerptOf(item) };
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

function excerptOf({ chunk_text }: Record<string, unknown>): { readonly chunk_text?: string } {
  return isFilled(chunk_text) ? { chunk_text } : {};
}

function subAgentCitation(item: unknown): SubAgentCitation[] {
  if (!isRecord(item)) return [];
  const document_title = textOrEmpty(item.document_title).trim();
  if (document_title === '') return [];
  const { citation_id, source_url } = item;
  return [
    {
      citation_id: textOrEmpty(citation_id),
      document_title,
      ...excerptOf(item),
      ...(isFilled(source_url) ? { source_url } : {}),
    },
  ];
}
