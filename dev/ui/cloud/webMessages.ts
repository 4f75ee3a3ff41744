// What was written on the web into the copy of a conversation. The host pulls it; here it gets its place between the
// conversation's own turns.
import { computed, signal } from '@preact/signals';
import type { Conversation, ShownTurn } from '../conversation/conversation.ts';
import type { Conversations } from '../conversation/conversations.ts';
import { desk } from '../desk.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { notifyFailure } from '../notices.ts';

export interface CloudMessage {
  readonly messageId: string;
  readonly role: string;
  readonly content: string;
  readonly createdAt: string;
  readonly requestId: string;
}

/** Before the id of the turn as which a message went to the cloud. */
const OWN_TURN = 'dsh-mirror-';

/** By the conversation's id, its own turns included. */
const messages = signal<Readonly<Record<string, readonly CloudMessage[]>>>({});

hollarvineDesktop.onMirrorInboxUpdated((news) => {
  const { conversation } = desk.value;
  const { dshcConversationId } = news as { readonly dshcConversationId: string };
  if (dshcConversationId === conversation.id) readMessages(conversation).catch(notifyFailure);
});

/** Has the host look for news of the copy from now on, as long as its workspace is shared. */
export async function followCopy({ workspaceId, find }: Conversations, id: string): Promise<void> {
  const serverConversationId = find(id)?.cloudId;
  if (!serverConversationId) return;
  const workspace = desk.value.workspaces.all.find((known) => known.id === workspaceId);
  await askWorkspace('mirrorInboxTrack', {
    serverConversationId,
    dshcConversationId: id,
    serverWorkspaceId: workspace?.conversation_workspace_id,
    localWorkspaceId: workspaceId,
    shared: workspace?.shared ?? false,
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
  const { events } = await askWorkspace<{ events: readonly CloudMessage[] }>('mirrorInboxEvents', request);
  const inOrder = events.toSorted((one, other) => one.createdAt.localeCompare(other.createdAt));
  messages.value = { ...messages.value, [id]: inOrder };
}

export function forgetCopy(id: string): void {
  const { [id]: _, ...others } = messages.value;
  messages.value = others;
}

/** Of the open conversation, by the turn after which they were written. */
const placed = computed(() => {
  const { id, turns } = desk.value.conversation;
  const places = new Map<string | null, CloudMessage[]>();
  const all = messages.value[id ?? ''] ?? [];
  const known = new Set(all.length > 0 ? turns.map(({ turnId }) => turnId) : []);
  let place = turns[0]?.turnId ?? null;
  for (const message of all) {
    const ownTurn = message.requestId.startsWith(OWN_TURN) ? message.requestId.slice(OWN_TURN.length) : null;
    if (ownTurn !== null && known.has(ownTurn)) place = ownTurn;
    else if (places.has(place)) places.get(place)!.push(message);
    else places.set(place, [message]);
  }
  return places;
});

export function messagesAfter({ turnId }: ShownTurn): readonly CloudMessage[] {
  return placed.value.get(turnId) ?? [];
}
