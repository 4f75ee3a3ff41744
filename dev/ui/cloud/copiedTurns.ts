// What is answered in a shared workspace is copied to the user's cloud account. The host sends it when it can, and tells
// here what became of a conversation's copy.
import type { ShownTurn } from '../conversation/conversation.ts';
import { type Conversations, openConversations } from '../conversation/conversations.ts';
import { desk, followedConversation } from '../desk.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { notifyFailure } from '../notices.ts';
import type { TurnNews } from '../occasions.ts';
import type { Workspace } from '../workspace/workspaces.ts';
import { isShared } from './sharing.ts';
import { followCopy, forgetCopy } from './webMessages.ts';

/** What the page reads of the host's news about the copy of a conversation. */
interface CopyNews {
  readonly dshcConversationId: string;
  readonly localWorkspaceId: string;
  readonly serverConversationId: string;
}

interface DeletionMark {
  readonly dshcConversationId: string;
  readonly cloudMirrorConversationId: string;
  readonly cloudDeletedAtMs: number | null;
  readonly cloudDeletedThroughTurnSeq: number | null;
}

// The host sends as soon as somebody has signed in, which may be before the page has opened the workspace.
hollarvineDesktop.onMirrorConversationRecreated(hearing(noteCopy));
hollarvineDesktop.onMirrorConversationDeleted(hearing(noteDeletion));
hollarvineDesktop.onMirrorInboxDeleted(hearing(noteDeletion));

function hearing(hear: (news: CopyNews) => Promise<void>) {
  return (news: unknown) => void hear(news as CopyNews).catch(notifyFailure);
}

export async function copyTurn({ conversation, turn }: TurnNews): Promise<void> {
  const { conversations, id, turns } = conversation;
  const place = turns.findIndex(({ turnId }) => turnId === turn.turnId);
  if (id && isShared(conversations.workspaceId)) await enqueueTurn(conversations, id, turn, place + 1);
}

/** Nothing happens where the host has it already. */
export async function enqueueTurn(
  conversations: Conversations,
  conversationId: string,
  { turnId, text, view, taskId }: ShownTurn,
  turnSeq: number,
): Promise<void> {
  if (view?.status !== 'completed') return;
  const entry = conversations.find(conversationId);
  await askWorkspace('mirrorOutboxEnqueue', {
    turnId,
    taskId,
    resultVersion: 1,
    statusKind: 'completed',
    localWorkspaceId: conversations.workspaceId,
    dshcConversationId: conversationId,
    serverConversationId: entry?.cloudId,
    turnSeq,
    title: entry?.title,
    question: text,
    answer: view.answerText,
    citations: view.citations,
  });
}

/** Deletions of copies that the page hasn't heard of, since it didn't run. */
export async function noteMissedDeletions(): Promise<void> {
  const { conversations } = desk.value;
  const { marks } = await askWorkspace<{ marks: readonly DeletionMark[] }>('mirrorOutboxDeletionMarksRead');
  for (const mark of marks) {
    const entry = conversations.find(mark.dshcConversationId);
    const isNoted =
      mark.cloudDeletedThroughTurnSeq !== null && entry?.cloudId !== mark.cloudMirrorConversationId;
    if (entry && mark.cloudDeletedAtMs !== null && !isNoted) await markDeletion(conversations, entry.id);
  }
}

async function noteCopy(news: CopyNews): Promise<void> {
  const conversations = await conversationsIn(news.localWorkspaceId);
  await conversations?.change(news.dshcConversationId, { cloudId: news.serverConversationId });
  if (conversations) await followCopy(conversations, news.dshcConversationId);
}

async function noteDeletion({ localWorkspaceId, dshcConversationId }: CopyNews): Promise<void> {
  const conversations = await conversationsIn(localWorkspaceId);
  if (conversations) await markDeletion(conversations, dshcConversationId);
}

/** What had been answered by now doesn't come back. Later answers begin a new copy. */
async function markDeletion(conversations: Conversations, id: string): Promise<void> {
  const turns = followedConversation(id)?.turns ?? (await conversations.readTurns(id));
  const isAnswered = ({ view }: ShownTurn) => view !== null && view.status !== 'streaming';
  const mark = { dshcConversationId: id, cloudDeletedThroughTurnSeq: turns.findLastIndex(isAnswered) + 1 };
  await askWorkspace('mirrorOutboxDeletionMarksWrite', { marks: [mark] });
  await conversations.change(id, { cloudId: undefined });
  forgetCopy(id);
}

async function conversationsIn(workspaceId: string): Promise<Conversations | null> {
  const workspaces = await askWorkspace<readonly Workspace[]>('listWorkspaces');
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  return workspace ? openConversations(workspace) : null;
}
