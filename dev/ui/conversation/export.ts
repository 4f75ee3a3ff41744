// A conversation as a document, put where the user's downloads go.
import type { ExportedConversation } from '../../../src/services/dsh/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { cutText, isBlank } from '../../../src/services/dsh/text.ts';
import { desk, turnsOf } from '../desk.ts';
import { askAgent, hollarvineDesktop } from '../host.ts';
import { notify } from '../notices.ts';
import type { ConversationEntry } from './conversations.ts';

// Registered once, when the module loads. How the saving ended is told here, because
// exportConversation is already done once the link is clicked.
hollarvineDesktop.onDownloadSaved((saved) => {
  const { filename, state } = saved as { readonly filename: string; readonly state?: 'interrupted' };
  notify(state ? `《${filename}》没有存好，请再试一次` : `《${filename}》已存好`);
});

export async function exportConversation(
  { id, title }: ConversationEntry,
  format: 'word' | 'pdf',
): Promise<void> {
  const turns = await turnsOf(desk.value.conversations, id);
  // The question comes before its answer. A turn without a view gives an empty answer, which the
  // filter drops: two turns, the second unanswered, make three messages. The length limit holds
  // for each message by itself.
  const messages = turns
    .flatMap(({ text, view }) => [
      { role: 'user' as const, content: text },
      { role: 'assistant' as const, content: view?.answerText ?? '' },
    ])
    .filter(({ content }) => !isBlank(content))
    .map(({ role, content }) => ({
      role,
      content: cutText(content, DSH_BRIDGE_LIMITS.maxExportMessageContentLength),
    }));
  // Counted after the blank ones are gone, so the agent isn't asked for an empty document.
  if (messages.length === 0) throw new Error('这个对话还没有内容');
  notify('正在生成文档…');
  download(await askAgent('exportConversation', { title, format, messages }));
}

function download({ filename, mediaType, contentB64 }: ExportedConversation): void {
  // atob gives one character per byte, with codes from 0 to 255. Put into the Blob as a string,
  // those above 127 would become two bytes each.
  const bytes = Uint8Array.from(atob(contentB64), (character) => character.charCodeAt(0));
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([bytes], { type: mediaType }));
  link.download = filename;
  link.click();
  // The download reads it after this.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
