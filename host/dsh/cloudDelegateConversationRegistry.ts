// Stores the ids of the cloud conversations that began when this computer gave a task to a cloud agent. The page can
// ask for these ids, so that it can leave the conversations out of its list of cloud workspaces.
import { filledTextUpTo } from '#shared/recordShape.ts';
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
    /** Adds the id as the newest entry. Returns false if the id is invalid or can't be saved. */
    record: (conversationId: unknown): boolean =>
      isValidConversationId(conversationId) &&
      change((ids) => [...ids.filter((id) => id !== conversationId), conversationId]),
    /** Returns the ids, the oldest first. */
    list,
  };
}
