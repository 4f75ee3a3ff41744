// Conversations that were answering when the page was loaded again are followed on: the agent may be waiting for the
// user in one of them.
import { effect } from '@preact/signals';
import { desk, followedConversation, openAside } from '../desk.ts';

/** Of this window, and gone with it. */
const PLACE = 'unfinished-conversations';

let unfinished: readonly string[] = JSON.parse(sessionStorage.getItem(PLACE) ?? '[]');

effect(() => {
  const { entries } = desk.value.conversations;
  const answering = entries.value.filter(({ id }) => followedConversation(id)?.isAnswering.value);
  sessionStorage.setItem(PLACE, JSON.stringify(answering.map(({ id }) => id)));
});

export async function followUnfinished(): Promise<void> {
  const { find } = desk.value.conversations;
  const found = unfinished.filter(find);
  unfinished = unfinished.filter((id) => !find(id));
  await Promise.all(found.map(openAside));
}
