// Divides a conversation into messages and documents for the export. The host limits the size of both, so long texts
// are split and nothing is left out.
import type { ConversationToExport } from '#shared/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { cutText, isBlank } from '#shared/simpleValues.ts';
import { sourceName } from '../sources/sourceName.ts';
import { answerWithWarnings, type CheckedTurn } from './findings.ts';

interface ExportedTurn extends CheckedTurn {
  readonly text: string;
}

type Message = ConversationToExport['messages'][number];

const { maxExportConversationBytes, maxExportMessages, maxExportMessageContentLength } = DSH_BRIDGE_LIMITS;
/** Leaves room for the title and the rest of the request. */
const MAX_DOCUMENT_BYTES = maxExportConversationBytes - 10_000;

/** Returns the messages for one or several documents, depending on their size. An answer stays with its question. */
export function splitIntoDocuments(turns: readonly ExportedTurn[]): readonly Message[][] {
  const documents: Message[][] = [];
  let bytesLeft = 0;
  for (const turn of turns) {
    const messages = [
      ...splitIntoMessages('user', turn.text),
      ...splitIntoMessages('assistant', answerOf(turn)),
    ];
    if (messages.length === 0) continue;
    const size = new TextEncoder().encode(JSON.stringify(messages)).length;
    if (size > bytesLeft || documents.at(-1)!.length + messages.length > maxExportMessages) {
      documents.push([]);
      bytesLeft = MAX_DOCUMENT_BYTES;
    }
    documents.at(-1)!.push(...messages);
    bytesLeft -= size;
  }
  return documents;
}

/** Returns the text of the answer, followed by a list of the sources to which its numbers refer. */
function answerOf(turn: ExportedTurn): string {
  const { view } = turn;
  if (!view || isBlank(view.answerText)) return '';
  const sources = view.citations.map((source, index) => `[${index + 1}] ${sourceName(source)}`);
  return [
    answerWithWarnings(turn),
    ...(view.status === 'completed' ? [] : ['（这个回答不完整）']),
    ...(sources.length > 0 ? ['来源：', ...sources] : []),
  ].join('\n\n');
}

function splitIntoMessages(role: Message['role'], text: string): readonly Message[] {
  const messages: Message[] = [];
  for (let start = 0; start < text.length; start += messages.at(-1)!.content.length)
    messages.push({ role, content: cutText(text.slice(start), maxExportMessageContentLength) });
  return messages.filter(({ content }) => !isBlank(content));
}
