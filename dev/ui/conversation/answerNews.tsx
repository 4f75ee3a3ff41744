// Tells whoever can't see the page what becomes of the answers, each thing once.
import { signal } from '@preact/signals';
import { desk } from '../desk.ts';
import type { Conversation } from './conversation.ts';

/** Told apart also where two have the same words. */
interface Announcement {
  readonly text: string;
}

/** One may come so soon after the other that both have to be there for either to be heard. */
const MAX_ANNOUNCEMENTS = 3;

const announcements = signal<readonly Announcement[]>([]);

export function announce(conversation: Conversation, words: string): void {
  const { id, conversations } = conversation;
  const isOpen = conversation === desk.value.conversation;
  const text = isOpen ? words : `“${conversations.find(id)?.title ?? '另一个对话'}”：${words}`;
  announcements.value = [...announcements.value, { text }].slice(-MAX_ANNOUNCEMENTS);
}

export function AnswerNews() {
  return (
    <div class="unseen" role="status" aria-atomic="false">
      {announcements.value.map((announcement) => (
        <p key={announcement}>{announcement.text}</p>
      ))}
    </div>
  );
}
