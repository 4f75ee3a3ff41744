import { useMemo } from 'preact/hooks';
import { Markdown } from '../markdown/markdown.tsx';
import { sourcesOf } from '../sources/source.ts';
import { WithSourceNumbers } from '../sources/sourceLinks.tsx';
import type { ShownTurn } from './question.ts';

/** Draws the text of an answer. If `turn` is given, numbers such as [1] become links to the turn's sources. */
export function Answer({ text, turn }: { readonly text: string; readonly turn?: ShownTurn }) {
  const sources = turn ? sourcesOf(turn) : [];
  // `turn` is a new object whenever more text arrives. Compare the titles instead: only new sources change the links.
  const joinedTitles = sources.map(({ document_title }) => document_title).join('\n');
  const drawWords = useMemo(
    () => turn && ((words: string) => <WithSourceNumbers text={words} turn={turn} />),
    [turn?.turnId, joinedTitles],
  );
  return (
    <div class="answer">
      <Markdown text={text} drawWords={drawWords} />
    </div>
  );
}
