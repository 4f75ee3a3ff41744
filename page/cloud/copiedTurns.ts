// Copies finished turns of shared workspaces to the user's cloud account. The page hands them to the host, which sends
// them. The host reports when a conversation got a new copy, or when its copy was deleted.
import { isBlank } from '#shared/simpleValues.ts';
import type { DeletionMark, TurnDigest } from '#shared/workspaceCopies.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { desk, turnsOf } from '../activeWorkspace.ts';
import { notify, notifyFailure } from '../common/notices.ts';
import { type Conversations, openConversations, titleOf } from '../conversation/conversations.ts';
import { answerWithWarnings } from '../conversation/findings.ts';
import type { ShownTurn } from '../conversation/question.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import type { EndedTurn } from '../pageEvents.ts';
import { findSharedWorkspace } from './sharedWorkspaces.ts';
import { removeMessages, trackWebMessages } from './webMessages.ts';

type NewConversationCopy = WorkspacePushPayload<'onMirrorConversationRecreated'>;

/** When each answer was finished, by turn id. Answers from before the last reload are missing. */
const answerTimeByTurn = new Map<string | null, number>();

/** Storage key for reports about new copies whose user wasn't signed in. They are handled at his next sign-in. */
const MISSED_NEW_COPIES_KEY = 'missed-copies';

// The host sends turns as soon as the user is signed in. So it may report a new copy before a workspace is open here.
hollarvineDesktop.onMirrorConversationRecreated((news) => {
  handleNewConversationCopy(news).catch(notifyFailure);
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

/** Returns the turn's position in its conversation. The first turn has the number 1. */
export function turnNumberOf({ turns }: EndedTurn['conversation'], { turnId }: ShownTurn): number {
  return turns.findIndex((turn) => turn.turnId === turnId) + 1;
}

/**
 * Hands a finished turn to the host, which sends it to the cloud. The host ignores versions that it already has.
 * Returns false if the host can't save the turn.
 */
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
  // Don't wait until the title is saved: a later turn could then reach the host before this one.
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
    answer: answerWithWarnings(turn),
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

/** Handles copies that were deleted in the cloud while this page wasn't running. */
export const handleMissedDeletions = (): Promise<void> => handleDeletions(desk.value.conversations);

/**
 * Handles copies that the user has deleted in the cloud. The host stores a mark for each deletion. A deletion may be
 * reported twice, or late: if the conversation already has a new copy by then, the new copy stays.
 */
async function handleDeletions(conversations: Conversations): Promise<void> {
  const { marks } = await askWorkspace('mirrorOutboxDeletionMarksRead');
  for (const mark of marks) {
    const entry = conversations.find(mark.dshcConversationId);
    const isHandled =
      mark.cloudDeletedThroughTurnSeq !== null && entry?.cloudId !== mark.cloudMirrorConversationId;
    if (entry && mark.cloudDeletedAtMs !== null && !isHandled) await handleDeletionMark(conversations, mark);
  }
}

/**
 * Records the last turn from before the cloud copy was deleted. Turns up to it aren't copied again; later ones go to a
 * new copy.
 */
async function handleDeletionMark(conversations: Conversations, mark: DeletionMark): Promise<void> {
  const { dshcConversationId: id, cloudMirrorConversationId: serverConversationId, cloudDeletedAtMs } = mark;
  // Forget the deleted copy first, so that no answer is sent to it. A newer copy stays.
  if (conversations.find(id)?.cloudId === serverConversationId)
    await conversations.changeEntry(id, { cloudId: undefined, cloudTitle: undefined });
  removeMessages(id);
  await askWorkspace('mirrorInboxUntrack', { serverConversationId });
  const isBeforeDeletion = ({ turnId, view }: ShownTurn) =>
    view !== null && view.status !== 'streaming' && (answerTimeByTurn.get(turnId) ?? 0) <= cloudDeletedAtMs!;
  const countBeforeDeletion = (await turnsOf(conversations, id)).findLastIndex(isBeforeDeletion) + 1;
  const completed = { dshcConversationId: id, cloudDeletedThroughTurnSeq: countBeforeDeletion };
  await askWorkspace('mirrorOutboxDeletionMarksWrite', { marks: [completed] });
  await copySkippedTurns(conversations, id, countBeforeDeletion);
}

/** Sends turns again that the host has skipped although they came after the deletion. They need a higher version. */
async function copySkippedTurns(
  conversations: Conversations,
  id: string,
  countBeforeDeletion: number,
): Promise<void> {
  const skipped = (await readTurnCopies(id)).filter(({ sendStatus }) => sendStatus === 'terminal_skipped');
  const heldBack = new Set(skipped.map(({ turnId }) => turnId));
  const turns = await turnsOf(conversations, id);
  // Hand over all turns at the same time: the host creates a new copy for the first one and adds the others to it.
  await Promise.all(
    turns.map(async (turn, index) => {
      if (index >= countBeforeDeletion && heldBack.has(turn.turnId ?? ''))
        await enqueueTurn(conversations, id, turn, index + 1, 2);
    }),
  );
}

export async function readTurnCopies(dshcConversationId: string): Promise<readonly TurnDigest[]> {
  const request = { dshcConversationId };
  const { turns } = await askWorkspace('mirrorOutboxTurnDigests', request);
  return turns;
}

async function handleNewConversationCopy(news: NewConversationCopy): Promise<void> {
  const { localWorkspaceId, dshcConversationId: id, serverConversationId: cloudId } = news;
  const conversations = await conversationsIn(localWorkspaceId);
  if (!conversations) {
    localStorage.setItem(MISSED_NEW_COPIES_KEY, JSON.stringify([...readMissedNewCopies(), news]));
    return;
  }
  const knownCloudId = conversations.find(id)?.cloudId ?? '';
  if (knownCloudId === news.previousServerConversationId) await conversations.changeEntry(id, { cloudId });
  await trackWebMessages(conversations, id);
}

function readMissedNewCopies(): readonly NewConversationCopy[] {
  return JSON.parse(localStorage.getItem(MISSED_NEW_COPIES_KEY) ?? '[]');
}

/** Handles the saved reports about new copies. Reports that belong to other users are saved again. */
export async function handleMissedNewCopies(): Promise<void> {
  const missed = readMissedNewCopies();
  localStorage.removeItem(MISSED_NEW_COPIES_KEY);
  for (const news of missed) await handleNewConversationCopy(news);
}

/** Returns null if the workspace doesn't belong to the user who is signed in. */
async function conversationsIn(workspaceId: string): Promise<Conversations | null> {
  const workspaces = await askWorkspace('listWorkspaces').catch(() => []);
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  return workspace ? openConversations(workspace) : null;
}
