// Messages that were written on the web in the copy of a conversation. The host downloads them. This file finds the
// turn after which each message is shown.
import { computed, signal } from '@preact/signals';
import type { InboxEvent } from '#shared/workspaceCopies.ts';
import { desk } from '../activeWorkspace.ts';
import { notifyFailure } from '../common/notices.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Conversations } from '../conversation/conversations.ts';
import type { ShownTurn } from '../conversation/question.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { findSharedWorkspace } from './sharedWorkspaces.ts';

/** Sent to the web in place of an answer that takes too long. */
export const DELAY_MESSAGES = {
  waiting: '电脑上的助手在等您确认。在电脑上确认后，回答会出现在这里。',
  working: '电脑还在处理，完成后回答会出现在这里。',
};
/** Begins the `requestId` of messages that are copies of local turns. The turn's id follows the prefix. */
const LOCAL_TURN_PREFIX = 'dsh-mirror-';

/** The messages in each conversation's copy, by the local conversation's id. Copies of local turns are included. */
const messagesByConversation = signal<Readonly<Record<string, readonly InboxEvent[]>>>({});

/**
 * If the host has announced more messages but reports none for this long, it may have stopped too early. The page then
 * asks for them.
 */
const QUIET_AFTER_MS = 1000;
const incompleteDownloads = new Set<string>();
let quietTimer = 0;

hollarvineDesktop.onMirrorInboxUpdated(({ dshcConversationId: id, absorbed, hasMore }) => {
  if (hasMore && absorbed > 0) incompleteDownloads.add(id);
  else incompleteDownloads.delete(id);
  clearTimeout(quietTimer);
  if (incompleteDownloads.size > 0)
    quietTimer = setTimeout(() => pullRemainingMessages().catch(notifyFailure), QUIET_AFTER_MS);
  // Reading loads all messages of the conversation, not only the new ones. So wait until the download is complete.
  if (!hasMore) loadMessagesIfOpen(id).catch(notifyFailure);
});

async function pullRemainingMessages(): Promise<void> {
  for (const id of incompleteDownloads) await loadMessagesIfOpen(id);
  await askWorkspace('mirrorInboxPull', {});
}

async function loadMessagesIfOpen(id: string): Promise<void> {
  const { conversation } = desk.value;
  if (id === conversation.id) await loadMessages(conversation);
}

/** Tells the host to download new messages of the conversation's copy, as long as the workspace is shared. */
export async function trackWebMessages({ workspaceId, find }: Conversations, id: string): Promise<void> {
  const serverConversationId = find(id)?.cloudId;
  if (!serverConversationId) return;
  const workspace = findSharedWorkspace(workspaceId);
  await askWorkspace('mirrorInboxTrack', {
    serverConversationId,
    dshcConversationId: id,
    serverWorkspaceId: workspace?.conversation_workspace_id,
    localWorkspaceId: workspaceId,
    shared: workspace !== undefined,
  });
}

/** Shows the messages that the host already has, then tells it to download new ones. */
export async function pullMessages(conversation: Conversation): Promise<void> {
  const { id, conversations } = conversation;
  if (!id) return;
  await trackWebMessages(conversations, id);
  await loadMessages(conversation);
  const serverConversationId = conversations.find(id)?.cloudId;
  if (serverConversationId) await askWorkspace('mirrorInboxPull', { serverConversationId });
}

async function loadMessages({ id, conversations }: Conversation): Promise<void> {
  const serverConversationId = conversations.find(id)?.cloudId;
  if (!id || !serverConversationId) return;
  const request = { serverConversationId };
  const { events } = await askWorkspace('mirrorInboxEvents', request);
  messagesByConversation.value = { ...messagesByConversation.value, [id]: events.toSorted(compareTimes) };
}

/** Compares the times as plain strings. With thousands of messages, `localeCompare` would be too slow. */
function compareTimes({ createdAt: one }: InboxEvent, { createdAt: other }: InboxEvent): number {
  return Number(one > other) - Number(one < other);
}

export function removeMessages(id: string): void {
  const { [id]: _, ...others } = messagesByConversation.value;
  messagesByConversation.value = others;
}

/** Messages that were written on the web in the open conversation, by the id of the turn before them. */
const messagesByTurn = computed(() => {
  const { id, turns } = desk.value.conversation;
  const byTurn = new Map<string | null, InboxEvent[]>();
  const all = messagesByConversation.value[id ?? ''] ?? [];
  // Wait until the saved turns are loaded. Otherwise the copies of these turns would be shown as messages from the web.
  if (all.length === 0 || !turns.some(({ turnId }) => turnId)) return byTurn;
  const knownTurnIds = new Set(turns.map(({ turnId }) => turnId));
  /** Turns with a question from the web. Messages with the same texts aren't shown: they would repeat these turns. */
  const turnsFromWeb = turns.filter(({ taskId }) => taskId);
  const repeatedTexts: Readonly<Record<string, ReadonlySet<string | undefined>>> = {
    user: new Set(turnsFromWeb.map(({ text }) => text.trim())),
    assistant: new Set(Object.values(DELAY_MESSAGES)),
  };
  const answers = turnsFromWeb.map(({ view }) => view?.answerText.trim() ?? '');
  let currentTurnId = turns[0]?.turnId ?? null;
  for (const message of all) {
    const localTurnId = message.requestId.startsWith(LOCAL_TURN_PREFIX)
      ? message.requestId.slice(LOCAL_TURN_PREFIX.length)
      : null;
    if (localTurnId !== null && knownTurnIds.has(localTurnId)) currentTurnId = localTurnId;
    else if (repeatedTexts[message.role]?.has(message.content.trim())) continue;
    else if (message.role === 'assistant' && isSentAnswer(answers, message.content.trim())) continue;
    else if (byTurn.has(currentTurnId)) byTurn.get(currentTurnId)!.push(message);
    else byTurn.set(currentTurnId, [message]);
  }
  return byTurn;
});

/** True if the message repeats an answer. A remark in brackets after the answer may differ, so it is ignored. */
const isSentAnswer = (answers: readonly string[], words: string): boolean =>
  answers.some((answer) => words.startsWith(answer) && /^(\s*\n\n（|$)/.test(words.slice(answer.length)));

export function messagesAfter({ turnId }: ShownTurn): readonly InboxEvent[] {
  return messagesByTurn.value.get(turnId) ?? [];
}
