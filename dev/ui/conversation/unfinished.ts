// Conversations that were answering when the page was loaded again are followed on, whatever workspace is open: the agent
// may be waiting for the user in one of them.
import { effect } from '@preact/signals';
import { desk, followedConversations, openInBackground } from '../desk.ts';
import { openConversations } from './conversations.ts';

interface Unfinished {
  readonly id: string;
  readonly workspaceId: string;
}

/** Of this window, and gone with it. */
const STORAGE_KEY = 'unfinished-conversations';

let unfinished: readonly Unfinished[] = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? '[]');

effect(() => {
  const answering = followedConversations().flatMap(({ id, conversations, isAnswering }) =>
    id && isAnswering.value && conversations.find(id) ? { id, workspaceId: conversations.workspaceId } : [],
  );
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(answering));
});

/** Those of another user wait until he is back. */
export async function followUnfinished(): Promise<void> {
  const { all } = desk.value.workspaces;
  const workspaceOf = ({ workspaceId }: Unfinished) => all.find(({ id }) => id === workspaceId);
  const found = unfinished.filter(workspaceOf);
  unfinished = unfinished.filter((one) => !workspaceOf(one));
  await Promise.all(
    found.map(async (one) => {
      const conversations = await openConversations(workspaceOf(one) ?? null);
      if (conversations.find(one.id)) await openInBackground(one.id, conversations);
    }),
  );
}
