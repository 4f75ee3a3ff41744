// Turns numbers such as [1] in an answer into links to its sources.
import type { ComponentChildren } from 'preact';
import type { ShownTurn } from '../conversation/question.ts';
import type { TurnProps } from '../conversation/turn.tsx';
import { showSource, sourcesOf } from './source.ts';
import { sourceName } from './sourceName.ts';

/** The text is split here: before and after each number such as [1], and after commas, full stops and similar marks. */
const BETWEEN_PIECES = /(?=\[\d{1,3}\])|(?<=\[\d{1,3}\]|\p{Po})/u;

/**
 * Draws a part of an answer, with links at numbers such as [1]. The text is split into small pieces, because the
 * browser clears the user's selection in a piece that changes. When more text arrives, usually only the last piece
 * changes.
 */
export function WithSourceNumbers({ text, turn }: { readonly text: string; readonly turn: ShownTurn }) {
  const sources = sourcesOf(turn);
  return text.split(BETWEEN_PIECES).map((piece, index) => {
    const [, digits] = /^\[(\d+)\]$/.exec(piece) ?? [];
    const number = Number(digits);
    const source = sources[number - 1];
    if (!source) return piece;
    return (
      <SourceLink key={index} turn={turn} number={number} title={sourceName(source)}>
        {piece}
      </SourceLink>
    );
  });
}

export function SourceCount({ turn }: TurnProps) {
  const { length } = sourcesOf(turn);
  if (length === 0) return null;
  return (
    <p class="remark">
      <SourceLink turn={turn} number={1}>
        {length} 条来源
      </SourceLink>
    </p>
  );
}

interface SourceLinkProps {
  readonly turn: ShownTurn;
  readonly number: number;
  readonly title?: string;
  readonly children: ComponentChildren;
}

function SourceLink({ turn, number, title, children }: SourceLinkProps) {
  const show = (event: Event) => {
    event.preventDefault();
    showSource(turn, number);
  };
  return (
    <a href={`#source-${number}`} title={title} onClick={show}>
      {children}
    </a>
  );
}
