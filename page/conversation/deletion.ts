import { deleteConversation, desk } from '../activeWorkspace.ts';
import { askToConfirm } from '../common/notices.ts';
import type { ConversationEntry } from './conversations.ts';

export async function confirmDeletion({ id, title, cloudId }: ConversationEntry): Promise<void> {
  // Read this now: another case may be open by the time the user answers.
  const { conversations } = desk.value;
  const kept = cloudId ? '已保存的文件和网页端的副本' : '已保存的文件';
  askToConfirm(`永久删除“${title}”？${kept}会留下。`, '永久删除', () =>
    deleteConversation(id, conversations),
  );
}
