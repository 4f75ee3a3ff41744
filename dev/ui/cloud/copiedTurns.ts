// What is answered in a shared workspace is copied to the user's cloud account. The host sends it when it can, and tells
// here what became of a conversation's copy.
import { isBlank } from '../../../src/services/dsh/text.ts';
import type { DeletionMark, TurnDigest } from '../../../src/services/dsh/workspaceCopies.ts';
import type { WorkspacePushPayload } from '../../../src/services/dsh/workspaceRequests.ts';
import { type Conversations, openConversations, titleOf } from '../conversation/conversations.ts';
import { answerWithFindings } from '../conversation/findings.ts';
import type { ShownTurn } from '../conversation/question.ts';
import { desk, turnsOf } from '../desk.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { notify, notifyFailure } from '../notices.ts';
import type { EndedTurn } from '../occasions.ts';
import { findSharedWorkspace } from './sharedWorkspaces.ts';
import { removeMessages, trackCopy } from './webMessages.ts';

type CopyNews = WorkspacePushPayload<'onMirrorConversationRecreated'>;

/** When each answer of this run was there. */
const answerTimeByTurn = new Map<string | null, number>();

/** Copies that were made for somebody who had signed out by then. They wait for him. */
const MISSED_COPIES_KEY = 'missed-copies';

// The host sends as soon as somebody has signed in, which may be before the page has opened the workspace.
hollarvineDesktop.onMirrorConversationRecreated((news) => {
  handleNewCopy(news).catch(notifyFailure);
});
for (const subscribe of [
  hollarvineDesktop.onMirrorConversationDeleted,
  hollarvineDesktop.onMirrorInboxDeleted,
])
  subscribe((news) => handleDeletion(news).catch(notifyFailure));

export async function copyTurn({ conversation, turn }: EndedTurn): Promise<void> {
  const { conversations, id } = conversation;
  if (!id || !findSharedWorkspace(conversations.workspaceId)) return;
  answerTimeByTurn.set(turn.turnId, Date.now());
  const isAccepted = await enqueueTurn(conversations, id, turn, turnNumberOf(conversation, turn));
  if (!isAccepted) notify('这次问答没能送往云端，网页端看不到它');
}

/** Counted from 1. */
export function turnNumberOf({ turns }: EndedTurn['conversation'], { turnId }: ShownTurn): number {
  return turns.findIndex((turn) => turn.turnId === turnId) + 1;
}

/** Nothing happens where the host has this version, or a newer one. False where the host can't keep it. */
export async function enqueueTurn(
  conversations: Conversations,
  conversationId: string,
  turn: ShownTurn,
  turnSeq: number,
  resultVersion = 1,
): Promise<boolean> {
  const { turnId, text, view, taskId } = turn;
  if (view?.status !== 'completed' || isBlank(text) || isBlank(view.answerText)) return true;
  const entry = conversations.find(conversationId);
  const title = entry?.cloudTitle ?? (entry?.cloudId ? entry.title : titleOf(text));
  // Not waited for, so that turns are handed over in their order.
  if (entry?.cloudTitle !== title)
    conversations.changeEntry(conversationId, { cloudTitle: title }).catch(notifyFailure);
  const { accepted, outcome } = await askWorkspace('mirrorOutboxEnqueue', {
    turnId: turnId ?? '',
    taskId,
    resultVersion,
    statusKind: 'completed',
    localWorkspaceId: conversations.workspaceId,
    dshcConversationId: conversationId,
    serverConversationId: entry?.cloudId,
    turnSeq,
    title,
    question: text,
    answer: answerWithFindings(turn),
    citations: view.citations,
  });
  return accepted && outcome !== 'rejected_capacity';
}

async function handleDeletion({
  localWorkspaceId,
}: WorkspacePushPayload<'onMirrorConversationDeleted'>): Promise<void> {
  const conversations = await conversationsIn(localWorkspaceId);
  if (conversations) await handleDeletions(conversations);
}

/** Deletions of copies that the page hasn't heard of, since it didn't run. */
export const handleMissedDeletions = (): Promise<void> => handleDeletions(desk.value.conversations);

/**
 * The host's marks tell which copies are gone. The news of one may come twice, and late: by then the conversation may
 * have another copy, which stays.
 */
async function handleDeletions(conversations: Conversations): Promise<void> {
  const { marks } = await askWorkspace('mirrorOutboxDeletionMarksRead');
  for (const mark of marks) {
    const entry = conversations.find(mark.dshcConversationId);
    const isHandled =
      mark.cloudDeletedThroughTurnSeq !== null && entry?.cloudId !== mark.cloudMirrorConversationId;
    if (entry && mark.cloudDeletedAtMs !== null && !isHandled) await completeMark(conversations, mark);
  }
}

/** What had been answered when the host heard of it doesn't come back. Later answers begin a new copy. */
async function completeMark(conversations: Conversations, mark: DeletionMark): Promise<void> {
  const { dshcConversationId: id, cloudMirrorConversationId: serverConversationId, cloudDeletedAtMs } = mark;
  // First, so that no answer is sent there any more. Told of twice at once, the conversation may have a new copy by now.
  if (conversations.find(id)?.cloudId === serverConversationId)
    await conversations.changeEntry(id, { cloudId: undefined, cloudTitle: undefined });
  removeMessages(id);
  await askWorkspace('mirrorInboxUntrack', { serverConversationId });
  const isCovered = ({ turnId, view }: ShownTurn) =>
    view !== null && view.status !== 'streaming' && (answerTimeByTurn.get(turnId) ?? 0) <= cloudDeletedAtMs!;
  const coveredCount = (await turnsOf(conversations, id)).findLastIndex(isCovered) + 1;
  const completed = { dshcConversationId: id, cloudDeletedThroughTurnSeq: coveredCount };
  await askWorkspace('mirrorOutboxDeletionMarksWrite', { marks: [completed] });
  await copySkippedTurns(conversations, id, coveredCount);
}

/** Until the host knew how far the deletion reaches, it has sent nothing. Only a newer version is sent after all. */
async function copySkippedTurns(
  conversations: Conversations,
  id: string,
  coveredCount: number,
): Promise<void> {
  const skipped = (await copiesOf(id)).filter(({ sendStatus }) => sendStatus === 'terminal_skipped');
  const heldBack = new Set(skipped.map(({ turnId }) => turnId));
  const turns = await turnsOf(conversations, id);
  // All at once: the first makes the new copy for the others, too.
  await Promise.all(
    turns.map(async (turn, index) => {
      if (index >= coveredCount && heldBack.has(turn.turnId ?? ''))
        await enqueueTurn(conversations, id, turn, index + 1, 2);
    }),
  );
}

export async function copiesOf(dshcConversationId: string): Promise<readonly TurnDigest[]> {
  const request = { dshcConversationId };
  const { turns } = await askWorkspace('mirrorOutboxTurnDigests', request);
  return turns;
}

async function handleNewCopy(news: CopyNews): Promise<void> {
  const { localWorkspaceId, dshcConversationId: id, serverConversationId: cloudId } = news;
  const conversations = await conversationsIn(localWorkspaceId);
  if (!conversations) {
    localStorage.setItem(MISSED_COPIES_KEY, JSON.stringify([...readMissedCopies(), news]));
    return;
  }
  const known = conversations.find(id)?.cloudId ?? '';
  if (known === news.previousServerConversationId) await conversations.changeEntry(id, { cloudId });
  await trackCopy(conversations, id);
}

function readMissedCopies(): readonly CopyNews[] {
  return JSON.parse(localStorage.getItem(MISSED_COPIES_KEY) ?? '[]');
}

/** Those of other users go back to where they wait. */
export async function handleMissedCopies(): Promise<void> {
  const missed = readMissedCopies();
  localStorage.removeItem(MISSED_COPIES_KEY);
  for (const news of missed) await handleNewCopy(news);
}

/** Null for a workspace of somebody who has signed out meanwhile. */
async function conversationsIn(workspaceId: string): Promise<Conversations | null> {
  const workspaces = await askWorkspace('listWorkspaces').catch(() => []);
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  return workspace ? openConversations(workspace) : null;
}
