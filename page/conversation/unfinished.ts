// After a reload of the page, follows all conversations again in which an answer was being written, even in workspaces
// that aren't open. The agent may be waiting for the user there.
import { effect } from '@preact/signals';
import { desk, followedConversations, openInBackground } from '../activeWorkspace.ts';
import { openConversations } from './conversations.ts';

interface Unfinished {
  readonly id: string;
  readonly workspaceId: string;
}

/** The list is in `sessionStorage`, which belongs to this window and is deleted with it. */
const STORAGE_KEY = 'unfinished-conversations';

let unfinished: readonly Unfinished[] = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? '[]');

effect(() => {
  const answering = followedConversations().flatMap(({ id, conversations, isAnswering }) =>
    id && isAnswering.value && conversations.find(id) ? { id, workspaceId: conversations.workspaceId } : [],
  );
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(answering));
});

/** Follows only conversations of the signed-in user. The list may contain those of a user who was signed in before. */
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
