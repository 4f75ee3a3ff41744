// Exports a conversation as a Word or PDF document, which is saved like a download.
import { desk, openInBackground, turnsOf } from '../activeWorkspace.ts';
import { notify } from '../common/notices.ts';
import { pause } from '../common/pause.ts';
import { download } from '../files/download.ts';
import { askAgent } from '../host.ts';
import type { ConversationEntry, Conversations } from './conversations.ts';
import { splitIntoDocuments } from './exportedMessages.ts';
import type { ShownTurn } from './question.ts';

const LOADING_LIMIT_MS = 15_000;
const POLL_MS = 200;

export async function exportConversation(
  { id, title }: ConversationEntry,
  format: 'word' | 'pdf',
): Promise<void> {
  notify('正在生成文档…');
  const { conversations } = desk.value;
  const turns = await loadCompleteTurns(id, conversations);
  const documents = splitIntoDocuments(turns);
  if (documents.length === 0) throw new Error('这个对话还没有内容');
  for (const [index, messages] of documents.entries()) {
    const name = documents.length > 1 ? `${title}（${index + 1}）` : title;
    const exported = await askAgent('exportConversation', { title: name, format, messages });
    const bytes = Uint8Array.from(atob(exported.contentB64), (character) => character.charCodeAt(0));
    const content = new Blob([bytes], { type: exported.mediaType });
    download(exported.filename, content, conversations.workspaceId);
  }
  const missingCount = turns.filter(isTextMissing).length;
  if (missingCount > 0) notify(`有 ${missingCount} 个回答没有读到，文档里缺少它们的文字`);
}

/**
 * Returns the turns, if possible with all answers. For a long conversation, the page may store only some of the
 * answers. The engine may send the others again when the page follows the conversation.
 */
async function loadCompleteTurns(id: string, conversations: Conversations): Promise<readonly ShownTurn[]> {
  const turns = await turnsOf(conversations, id);
  if (!turns.some(isTextMissing)) return turns;
  const conversation = await openInBackground(id, conversations);
  for (let waited = 0; waited < LOADING_LIMIT_MS && conversation.turns.some(isTextMissing); waited += POLL_MS)
    await pause(POLL_MS);
  return conversation.turns;
}

/**
 * True if the answer's text isn't complete on the page. If a streaming answer isn't the last one, the engine is sending
 * an old turn again.
 */
function isTextMissing({ view }: ShownTurn, index: number, turns: readonly ShownTurn[]): boolean {
  if (view?.status === 'streaming') return turns.slice(index + 1).some((later) => later.view);
  return view?.status === 'completed' && view.answerText === '';
}
