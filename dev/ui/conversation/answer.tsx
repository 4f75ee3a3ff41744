import { WithSourceNumbers } from '../sources/sourceLinks.tsx';
import type { ShownTurn } from './conversation.ts';

export function Answer({ text, turn }: { readonly text: string; readonly turn: ShownTurn }) {
  return (
    <div class="answer">
      {text.split(/\n{2,}/).map((paragraph, index) => (
        <p key={index}>
          <WithSourceNumbers text={paragraph} turn={turn} />
        </p>
      ))}
    </div>
  );
}
