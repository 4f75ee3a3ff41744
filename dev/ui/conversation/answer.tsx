import { WithSourceNumbers } from '../sources/sourceLinks.tsx';
import type { ShownTurn } from './conversation.ts';

export function Answer({ text, turn }: { readonly text: string; readonly turn: ShownTurn }) {
  return (
    <div class="answer">
      {text.split(/\n{2,}/).map((paragraph, index) => (
        <Paragraph key={index} text={paragraph} turn={turn} />
      ))}
    </div>
  );
}

function Paragraph({ text, turn }: { readonly text: string; readonly turn: ShownTurn }) {
  const [, heading] = /^#{1,6} (.+)$/.exec(text) ?? [];
  if (heading) return <h3>{heading}</h3>;
  return (
    <p>
      <WithSourceNumbers text={text} turn={turn} />
    </p>
  );
}
