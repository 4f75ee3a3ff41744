import { deleteConversation, desk } from '../desk.ts';
import { askFirst } from '../notices.ts';
import type { ConversationEntry } from './conversations.ts';

export async function offerDeletion({ id, title, cloudId }: ConversationEntry): Promise<void> {
  // Another case may be open by the time the user answers.
  const { conversations } = desk.value;
  const kept = cloudId ? '已保存的文件和网页端的副本' : '已保存的文件';
  askFirst(`永久删除“${title}”？${kept}会留下。`, '永久删除', () => deleteConversation(id, conversations));
}
