// What was written on the web into the copy of a conversation. The host pulls it; here it gets its place between the
// conversation's own turns.
import { computed, signal } from '@preact/signals';
import type { InboxEvent } from '../../../src/services/dsh/workspaceCopies.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Conversations } from '../conversation/conversations.ts';
import type { ShownTurn } from '../conversation/question.ts';
import { desk } from '../desk.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { notifyFailure } from '../notices.ts';
import { findSharedWorkspace } from './sharedWorkspaces.ts';

/** What the web is told while it waits for an answer from here. */
export const DELAY_MESSAGES = {
  waiting: '电脑上的助手在等您确认。在电脑上确认后，回答会出现在这里。',
  working: '电脑还在处理，完成后回答会出现在这里。',
};
/** Before the id of the turn as which a message went to the cloud. */
const OWN_TURN_PREFIX = 'dsh-mirror-';

/** By the conversation's id, its own turns included. */
const messagesByConversation = signal<Readonly<Record<string, readonly InboxEvent[]>>>({});

/** After so long without news the host has stopped, also where more is left. */
const QUIET_AFTER_MS = 1000;
const unfinishedConversations = new Set<string>();
let quietTimer = 0;

hollarvineDesktop.onMirrorInboxUpdated(({ dshcConversationId: id, absorbed, hasMore }) => {
  if (hasMore && absorbed > 0) unfinishedConversations.add(id);
  else unfinishedConversations.delete(id);
  clearTimeout(quietTimer);
  if (unfinishedConversations.size > 0)
    quietTimer = setTimeout(() => pullRest().catch(notifyFailure), QUIET_AFTER_MS);
  // Reading takes all messages each time, so a long conversation is read when it is whole.
  if (!hasMore) readMessagesIfOpen(id).catch(notifyFailure);
});

async function pullRest(): Promise<void> {
  for (const id of unfinishedConversations) await readMessagesIfOpen(id);
  await askWorkspace('mirrorInboxPull', {});
}

async function readMessagesIfOpen(id: string): Promise<void> {
  const { conversation } = desk.value;
  if (id === conversation.id) await readMessages(conversation);
}

/** Has the host look for news of the copy from now on, as long as its workspace is shared. */
export async function trackCopy({ workspaceId, find }: Conversations, id: string): Promise<void> {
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

/** Shows what is known, and asks for more. */
export async function pullMessages(conversation: Conversation): Promise<void> {
  const { id, conversations } = conversation;
  if (!id) return;
  await trackCopy(conversations, id);
  await readMessages(conversation);
  const serverConversationId = conversations.find(id)?.cloudId;
  if (serverConversationId) await askWorkspace('mirrorInboxPull', { serverConversationId });
}

async function readMessages({ id, conversations }: Conversation): Promise<void> {
  const serverConversationId = conversations.find(id)?.cloudId;
  if (!id || !serverConversationId) return;
  const request = { serverConversationId };
  const { events } = await askWorkspace('mirrorInboxEvents', request);
  messagesByConversation.value = { ...messagesByConversation.value, [id]: events.toSorted(compareTimes) };
}

/** Thousands of them: comparing by the rules of a language would take a while. */
function compareTimes({ createdAt: one }: InboxEvent, { createdAt: other }: InboxEvent): number {
  return Number(one > other) - Number(one < other);
}

export function removeMessages(id: string): void {
  const { [id]: _, ...others } = messagesByConversation.value;
  messagesByConversation.value = others;
}

/** Of the open conversation, by the turn after which they were written. */
const messagesByTurn = computed(() => {
  const { id, turns } = desk.value.conversation;
  const byTurn = new Map<string | null, InboxEvent[]>();
  const all = messagesByConversation.value[id ?? ''] ?? [];
  // While the kept turns are being read, their own messages would stand under a question that is asked meanwhile.
  if (all.length === 0 || !turns.some(({ turnId }) => turnId)) return byTurn;
  const known = new Set(turns.map(({ turnId }) => turnId));
  /** Instructions from the web that are asked here, and their answers: where there is no copy, only the words tell. */
  const tasks = turns.filter(({ taskId }) => taskId);
  const repeatedTexts: Readonly<Record<string, ReadonlySet<string | undefined>>> = {
    user: new Set(tasks.map(({ text }) => text.trim())),
    assistant: new Set(Object.values(DELAY_MESSAGES)),
  };
  const answers = tasks.map(({ view }) => view?.answerText.trim() ?? '');
  let currentTurnId = turns[0]?.turnId ?? null;
  for (const message of all) {
    const ownTurn = message.requestId.startsWith(OWN_TURN_PREFIX)
      ? message.requestId.slice(OWN_TURN_PREFIX.length)
      : null;
    if (ownTurn !== null && known.has(ownTurn)) currentTurnId = ownTurn;
    else if (repeatedTexts[message.role]?.has(message.content.trim())) continue;
    else if (message.role === 'assistant' && isSentAnswer(answers, message.content.trim())) continue;
    else if (byTurn.has(currentTurnId)) byTurn.get(currentTurnId)!.push(message);
    else byTurn.set(currentTurnId, [message]);
  }
  return byTurn;
});

/** Behind an answer stands in brackets what was wrong with it then. Since, a missing file may have come, or one expired. */
const isSentAnswer = (answers: readonly string[], words: string): boolean =>
  answers.some((answer) => words.startsWith(answer) && /^(\s*\n\n（|$)/.test(words.slice(answer.length)));

export function messagesAfter({ turnId }: ShownTurn): readonly InboxEvent[] {
  return messagesByTurn.value.get(turnId) ?? [];
}
