// The ways from an answer to what it stands on.
import type { ComponentChildren } from 'preact';
import type { ShownTurn } from '../conversation/question.ts';
import type { TurnProps } from '../conversation/turn.tsx';
import { showSource, sourcesOf } from './source.ts';
import { sourceName } from './sourceName.ts';

/** A text of an answer, in which each [n] leads to the source of that number. */
export function WithSourceNumbers({ text, turn }: { readonly text: string; readonly turn: ShownTurn }) {
  const sources = sourcesOf(turn);
  if (sources.length === 0) return text;
  // The group in the pattern makes split keep the marks, at odd places: "See [2]." becomes "See ",
  // "[2]" and ".".
  return text.split(/(\[[0-9]{1,3}\])/).map((piece, index) => {
    const number = index % 2 === 1 ? Number(piece.slice(1, -1)) : 0;
    // Numbers count from 1. Plain text has number 0 and so looks at index -1, where there is
    // nothing; [0], or [7] among three sources, also stays plain text.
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
  // Also while the answer is being written, as sourcesOf gives an empty list until then.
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
    // The address of the page stays as it is; showSource opens the tab, which does the scrolling.
    event.preventDefault();
    showSource(turn, number);
  };
  return (
    <a href={`#source-${number}`} title={title} onClick={show}>
      {children}
    </a>
  );
}
