// Tells users of screen readers when an answer begins or ends, or when the agent waits for them.
import { signal } from '@preact/signals';
import { desk } from '../activeWorkspace.ts';
import type { Conversation } from './conversation.ts';

/** An object, so that two announcements with the same text have different keys. */
interface Announcement {
  readonly text: string;
}

/** Several announcements stay on the page: a new one may come before the previous one has been read aloud. */
const MAX_ANNOUNCEMENTS = 3;

const announcements = signal<readonly Announcement[]>([]);

export function announce(conversation: Conversation, words: string): void {
  const { id, conversations } = conversation;
  const isOpen = conversation === desk.value.conversation;
  const text = isOpen ? words : `“${conversations.find(id)?.title ?? '另一个对话'}”：${words}`;
  announcements.value = [...announcements.value, { text }].slice(-MAX_ANNOUNCEMENTS);
}

export function Announcements() {
  return (
    <div class="unseen" role="status" aria-atomic="false">
      {announcements.value.map((announcement) => (
        <p key={announcement}>{announcement.text}</p>
      ))}
    </div>
  );
}
