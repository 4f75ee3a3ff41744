// The conversations of a workspace. The engine has their records; the page keeps their titles, and what was asked and
// answered last, in the host's sealed cache.
import { cutCodePoints, toOneLine } from '../../src/services/dsh/text.ts';
import type { ShownTurn } from './conversation.ts';
import { askCache, askWorkspace } from './host.ts';
import type { Workspace } from './workspaces.ts';

export interface ConversationEntry {
  readonly id: string;
  readonly title: string;
}

const TITLE_LENGTH = 24;

export type Conversations = Awaited<ReturnType<typeof openConversations>>;

/** Without a workspace they last as long as the page. */
export async function openConversations(workspace: Workspace | null) {
  const conversationWorkspaceId = workspace && (await bindWorkspace(workspace));
  const read = async <Value>(cacheKind: string, cacheKey: string): Promise<readonly Value[]> => {
    const entry = { conversationWorkspaceId, cacheKind, cacheKey };
    return (conversationWorkspaceId && (await askCache<readonly Value[]>('read', entry))) || [];
  };
  const write = async (cacheKind: string, cacheKey: string, payload: readonly unknown[]): Promise<void> => {
    const entry = { conversationWorkspaceId, cacheKind, cacheKey, payload };
    if (conversationWorkspaceId) await askCache('write', entry);
  };
  let entries = await read<ConversationEntry>('history', 'conversations');

  return {
    /** The last used first. */
    entries: () => entries,
    /** Puts a conversation first, with its first question as its title. */
    async note(id: string, firstQuestion: string): Promise<void> {
      const title = cutCodePoints(toOneLine(firstQuestion), TITLE_LENGTH);
      const known = entries.find((entry) => entry.id === id);
      entries = [known ?? { id, title }, ...entries.filter((entry) => entry !== known)];
      await write('history', 'conversations', entries);
    },
    /** As they were last seen. */
    readTurns: (id: string) => read<ShownTurn>('messages', id),
    keepTurns: (id: string, turns: readonly ShownTurn[]) => write('messages', id, turns),
  };
}

/** Conversations are kept under an id that the cloud gives a workspace; where none has, the page makes one. */
async function bindWorkspace({ id, conversation_workspace_id: bound }: Workspace): Promise<string> {
  if (bound) return bound;
  const conversationWorkspaceId = crypto.randomUUID();
  await askWorkspace('setConversationWorkspaceId', { workspaceId: id, conversationWorkspaceId });
  return conversationWorkspaceId;
}
