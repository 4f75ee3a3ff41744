import { useMemo } from 'preact/hooks';
import { Markdown } from '../markdown/markdown.tsx';
import { sourcesOf } from '../sources/source.ts';
import { WithSourceNumbers } from '../sources/sourceLinks.tsx';
import type { ShownTurn } from './question.ts';

/** With a turn, the numbers in the text lead to its sources. */
export function Answer({ text, turn }: { readonly text: string; readonly turn?: ShownTurn }) {
  const sources = turn ? sourcesOf(turn) : [];
  // Every piece of the answer makes a new turn. Only other sources are a reason to draw the whole text again.
  const titles = sources.map(({ document_title }) => document_title).join('\n');
  const drawWords = useMemo(
    () => turn && ((words: string) => <WithSourceNumbers text={words} turn={turn} />),
    [turn?.turnId, titles],
  );
  return (
    <div class="answer">
      <Markdown text={text} drawWords={drawWords} />
    </div>
  );
}
