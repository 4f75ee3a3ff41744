// Lists the workspace's conversations in the sidebar. The conversation that was used last comes first.
import { desk, openConversation } from '../activeWorkspace.ts';
import { Action } from '../common/action.tsx';
import { Menu } from '../common/menu.tsx';
import { conversationMarks, conversationMenu } from '../pageParts.ts';
import type { ConversationEntry } from './conversations.ts';

/**
 * The rows follow the order of `entries`, which `addOrMoveToTop` maintains, so nothing is sorted
 * here. Reading the signal while rendering makes the list render again when `keepEntries` assigns
 * a new array.
 */
export function ConversationList() {
  // A new conversation whose id is null matches no entry, so no row is marked as current.
  const { conversations, conversation } = desk.value;
  return (
    <nav aria-label="对话列表">
      {conversations.entries.value.map((entry) => (
        <div class="entry" key={entry.id}>
          <Action
            run={() => openConversation(entry.id)}
            isRepeatable
            aria-current={entry.id === conversation.id || undefined}
            title={entry.title}
          >
            <Mark entry={entry} />
            {entry.title}
          </Action>
          <Menu items={conversationMenu} subject={entry} />
        </div>
      ))}
    </nav>
  );
}

/**
 * The first mark whose `isShown` accepts the entry wins, so the order of `conversationMarks` sets
 * the priority. Without a match, nothing is rendered.
 */
function Mark({ entry }: { readonly entry: ConversationEntry }) {
  const mark = conversationMarks.find(({ isShown }) => isShown(entry));
  return mark ? <span data-mood={mark.mood} role="img" aria-label={mark.label} title={mark.label} /> : null;
}
