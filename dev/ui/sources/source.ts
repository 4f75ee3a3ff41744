// Which source of which answer the reader wants to see.
import { signal } from '@preact/signals';
import type { ShownTurn } from '../conversation/question.ts';
import { showTab } from '../tabs.ts';

/** If null, the tab shows the sources of the newest answer. */
export const wantedSource = signal<{ readonly turnId: string; readonly number: number } | null>(null);

export function showSource({ turnId }: ShownTurn, number: number): void {
  if (turnId) wantedSource.value = { turnId, number };
  showTab('sources');
}

/** Empty while the answer is being written. */
export function sourcesOf({ view }: ShownTurn) {
  return view?.citationsRevealed ? view.citations : [];
}
