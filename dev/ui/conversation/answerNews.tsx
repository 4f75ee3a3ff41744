// Tells whoever can't see the page what becomes of the answers, each thing once.
import { signal } from '@preact/signals';
import { desk } from '../desk.ts';
import type { Conversation } from './conversation.ts';

/** Told apart also where two have the same words. */
interface News {
  readonly text: string;
}

/** One may come so soon after the other that both have to be there for either to be heard. */
const KEPT = 3;

const news = signal<readonly News[]>([]);

export function tellOfAnswer(conversation: Conversation, words: string): void {
  const { id, conversations } = conversation;
  const isOpen = conversation === desk.value.conversation;
  const text = isOpen ? words : `“${conversations.find(id)?.title ?? '另一个对话'}”：${words}`;
  news.value = [...news.value, { text }].slice(-KEPT);
}

export function AnswerNews() {
  return (
    <div class="unseen" role="status" aria-atomic="false">
      {news.value.map((one) => (
        <p key={one}>{one.text}</p>
      ))}
    </div>
  );
}
