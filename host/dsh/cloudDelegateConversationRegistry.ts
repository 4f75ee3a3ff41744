// Remembers which cloud conversations the delegations from this computer created, so that the page can leave
// them out of its list of cloud workspaces.
import { filledText } from '../../src/services/dsh/recordShape.ts';
import { isRecord, parseJson } from '../../src/services/dsh/text.ts';
import type { DocumentFiles } from '../common/smallDocument.ts';

const FILE_VERSION = 1;
export const CONVERSATION_ID_MAX_LENGTH = 128;
export const CLOUD_DELEGATE_CONVERSATION_MAX_ENTRIES = 512;

export const isValidConversationId = filledText(CONVERSATION_ID_MAX_LENGTH);

export type CloudDelegateConversationRegistry = ReturnType<typeof createCloudDelegateConversationRegistry>;

export function createCloudDelegateConversationRegistry({
  filePath,
  existsSync,
  readFileSync,
  writeFileSync,
}: DocumentFiles & { readonly filePath: string }) {
  /** Fails where the disk does: a list that is there but can't be read now must not be written over. */
  function read(): string[] {
    return existsSync(filePath) ? conversationIdsOf(readFileSync(filePath, 'utf8')) : [];
  }

  return {
    /** True when the id is now the newest in the file. */
    record(conversationId: unknown): boolean {
      if (!isValidConversationId(conversationId)) return false;
      try {
        const ids = [...read().filter((id) => id !== conversationId), conversationId];
        const document = {
          version: FILE_VERSION,
          conversation_ids: ids.slice(-CLOUD_DELEGATE_CONVERSATION_MAX_ENTRIES),
        };
        writeFileSync(filePath, `${JSON.stringify(document)}\n`);
        return true;
      } catch {
        return false;
      }
    },
    /** Oldest first. */
    list(): string[] {
      try {
        return read();
      } catch {
        return [];
      }
    },
  };
}

function conversationIdsOf(text: string): string[] {
  const document = parseJson(text);
  if (!isRecord(document) || document.version !== FILE_VERSION) return [];
  return Array.isArray(document.conversation_ids)
    ? document.conversation_ids.filter(isValidConversationId)
    : [];
}
