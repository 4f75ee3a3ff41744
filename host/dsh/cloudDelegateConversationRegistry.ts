// Remembers which cloud conversations the delegations from this computer created, so that the page can leave
// them out of its list of cloud workspaces.
import { filledTextUpTo } from '../../src/services/dsh/recordShape.ts';
import { createListDocument } from '../common/listDocument.ts';
import type { DocumentFiles } from '../common/smallDocument.ts';

export const CONVERSATION_ID_MAX_LENGTH = 128;
export const CLOUD_DELEGATE_CONVERSATION_MAX_ENTRIES = 512;

export const isValidConversationId = filledTextUpTo(CONVERSATION_ID_MAX_LENGTH);

export type CloudDelegateConversationRegistry = ReturnType<typeof createCloudDelegateConversationRegistry>;

export function createCloudDelegateConversationRegistry(
  files: DocumentFiles & { readonly filePath: string },
) {
  const { list, change } = createListDocument({
    ...files,
    listKey: 'conversation_ids',
    isItem: isValidConversationId,
    maxItems: CLOUD_DELEGATE_CONVERSATION_MAX_ENTRIES,
  });
  return {
    /** True when the id is now the newest in the file. */
    record: (conversationId: unknown): boolean =>
      isValidConversationId(conversationId) &&
      change((ids) => [...ids.filter((id) => id !== conversationId), conversationId]),
    /** Oldest first. */
    list,
  };
}
