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
import { findShared } from './sharedWorkspaces.ts';

/** What the web is told while it waits for an answer from here. */
export const DELAYS = {
  waiting: '电脑上的助手在等您确认。在电脑上确认后，回答会出现在这里。',
  working: '电脑还在处理，完成后回答会出现在这里。',
};
/** Before the id of the turn as which a message went to the cloud. */
const OWN_TURN = 'dsh-mirror-';

/** By the conversation's id, its own turns included. */
const messages = signal<Readonly<Record<string, readonly InboxEvent[]>>>({});

/** After so long without news the host has stopped, also where more is left. */
const QUIET_AFTER_MS = 1000;
const unfinished = new Set<string>();
let quiet = 0;

hollarvineDesktop.onMirrorInboxUpdated(({ dshcConversationId: id, absorbed, hasMore }) => {
  if (hasMore && absorbed > 0) unfinished.add(id);
  else unfinished.delete(id);
  clearTimeout(quiet);
  if (unfinished.size > 0) quiet = setTimeout(() => goOn().catch(notifyFailure), QUIET_AFTER_MS);
  // Reading takes all messages each time, so a long conversation is read when it is whole.
  if (!hasMore) readOpenMessages(id).catch(notifyFailure);
});

async function goOn(): Promise<void> {
  for (const id of unfinished) await readOpenMessages(id);
  await askWorkspace('mirrorInboxPull', {});
}

async function readOpenMessages(id: string): Promise<void> {
  const { conversation } = desk.value;
  if (id === conversation.id) await readMessages(conversation);
}

/** Has the host look for news of the copy from now on, as long as its workspace is shared. */
export async function followCopy({ workspaceId, find }: Conversations, id: string): Promise<void> {
  const serverConversationId = find(id)?.cloudId;
  if (!serverConversationId) return;
  const workspace = findShared(workspaceId);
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
  await followCopy(conversations, id);
  await readMessages(conversation);
  const serverConversationId = conversations.find(id)?.cloudId;
  if (serverConversationId) await askWorkspace('mirrorInboxPull', { serverConversationId });
}

async function readMessages({ id, conversations }: Conversation): Promise<void> {
  const serverConversationId = conversations.find(id)?.cloudId;
  if (!id || !serverConversationId) return;
  const request = { serverConversationId };
  const { events } = await askWorkspace('mirrorInboxEvents', request);
  messages.value = { ...messages.value, [id]: events.toSorted(byTime) };
}

/** Thousands of them: comparing by the rules of a language would take a while. */
function byTime({ createdAt: one }: InboxEvent, { createdAt: other }: InboxEvent): number {
  return Number(one > other) - Number(one < other);
}

export function forgetCopy(id: string): void {
  const { [id]: _, ...others } = messages.value;
  messages.value = others;
}

/** Of the open conversation, by the turn after which they were written. */
const placed = computed(() => {
  const { id, turns } = desk.value.conversation;
  const places = new Map<string | null, InboxEvent[]>();
  const all = messages.value[id ?? ''] ?? [];
  // While the kept turns are being read, their own messages would stand under a question that is asked meanwhile.
  if (all.length === 0 || !turns.some(({ turnId }) => turnId)) return places;
  const known = new Set(turns.map(({ turnId }) => turnId));
  /** Instructions from the web that are asked here, and their answers: where there is no copy, only the words tell. */
  const tasks = turns.filter(({ taskId }) => taskId);
  const words: Readonly<Record<string, ReadonlySet<string | undefined>>> = {
    user: new Set(tasks.map(({ text }) => text.trim())),
    assistant: new Set(Object.values(DELAYS)),
  };
  const answers = tasks.map(({ view }) => view?.answerText.trim() ?? '');
  let place = turns[0]?.turnId ?? null;
  for (const message of all) {
    const ownTurn = message.requestId.startsWith(OWN_TURN) ? message.requestId.slice(OWN_TURN.length) : null;
    if (ownTurn !== null && known.has(ownTurn)) place = ownTurn;
    else if (words[message.role]?.has(message.content.trim())) continue;
    else if (message.role === 'assistant' && wasSentAs(answers, message.content.trim())) continue;
    else if (places.has(place)) places.get(place)!.push(message);
    else places.set(place, [message]);
  }
  return places;
});

/** Behind an answer stands in brackets what was wrong with it then. Since, a missing file may have come, or one expired. */
const wasSentAs = (answers: readonly string[], words: string): boolean =>
  answers.some((answer) => words.startsWith(answer) && /^(\s*\n\n（|$)/.test(words.slice(answer.length)));

export function messagesAfter({ turnId }: ShownTurn): readonly InboxEvent[] {
  return placed.value.get(turnId) ?? [];
}
