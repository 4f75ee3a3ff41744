import { deleteConversation } from '../desk.ts';
import { askFirst } from '../notices.ts';
import type { ConversationEntry } from './conversations.ts';

export async function offerDeletion({ id, title }: ConversationEntry): Promise<void> {
  askFirst(`永久删除“${title}”？已保存的文件会留下。`, '永久删除', () => deleteConversation(id));
}
