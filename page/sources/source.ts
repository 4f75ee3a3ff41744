// The source that the user has clicked in an answer, and the sources of each answer.
import { signal } from '@preact/signals';
import type { ShownTurn } from '../conversation/question.ts';
import { showTab } from '../tabs.ts';

/** The source that the user has clicked. If null, the tab shows the sources of the newest answer that has any. */
export const wantedSource = signal<{ readonly turnId: string; readonly number: number } | null>(null);

export function showSource({ turnId }: ShownTurn, number: number): void {
  if (turnId) wantedSource.value = { turnId, number };
  showTab('sources');
}

/** Returns no sources while the answer is still being written. */
export function sourcesOf({ view }: ShownTurn) {
  return view?.citationsRevealed ? view.citations : [];
}
