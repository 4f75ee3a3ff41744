// What the user works on now: the active workspace with its files and conversations, and the open conversation. Other
// conversations can go on in the background.
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { provideModelAccess, type User, user } from './account/account.ts';
import { focusWhenDrawn } from './common/focus.ts';
import { notifyFailure } from './common/notices.ts';
import { pause } from './common/pause.ts';
import { Conversation } from './conversation/conversation.ts';
import { type Conversations, createConversations, openConversations } from './conversation/conversations.ts';
import { openDraft } from './conversation/draft.ts';
import { purgeSession } from './conversation/purge.ts';
import type { ShownTurn } from './conversation/question.ts';
import { focusQuestionBox, questionBox } from './conversation/questionField.ts';
import { type CaseFiles, createCaseFiles } from './files/caseFiles.ts';
import { pageEvents } from './pageEvents.ts';
import { refuseWhileRemoving, removeOnce } from './removals.ts';
import {
  activateWorkspace,
  readWorkspaces,
  type Workspaces,
  watchWorkspace,
} from './workspace/workspaces.ts';

export interface Desk {
  readonly workspaces: Workspaces;
  /** Null if no workspace is active. */
  readonly files: CaseFiles | null;
  readonly conversations: Conversations;
  readonly conversation: Conversation;
}

/** Empty until somebody has signed in. */
export const desk = signal<Desk>({
  workspaces: { all: [], active: null, problem: '' },
  files: null,
  ...withNewConversation(createConversations()),
});

/**
 * Returns `words` while this workspace is open, and otherwise `elsewhere`. Use this for texts that name files: when
 * another workspace is open, another client may be looking at the screen.
 */
export const textIfWorkspaceOpen = (
  workspaceId: string,
  words: string,
  elsewhere: string,
): ReadonlySignal<string> =>
  computed(() => {
    const { files, conversations } = desk.value;
    // If the conversations couldn't be loaded, they have no workspace id. So the files' workspace id also counts.
    return [files?.workspaceId, conversations.workspaceId].includes(workspaceId) ? words : elsewhere;
  });

/** How long a conversation is still followed after an answer: sources, for example, may arrive late. */
const LATE_NEWS_MS = 1000;
/** A conversation that opens in the background is followed at least this long. The engine may have to start first. */
const FOLLOW_WHILE_OPENING_MS = 60_000;
/** Conversations that aren't open, but are still followed: an answer is being written, or something else may arrive. */
const backgroundConversations = signal<readonly Conversation[]>([]);
/** Conversations that are followed even without a running answer. The same conversation can be listed twice. */
const conversationsExpectingNews = signal<readonly Conversation[]>([]);
effect(() => {
  const isBusy = (conversation: Conversation) =>
    conversation.isAnswering.value || conversationsExpectingNews.value.includes(conversation);
  const finished = backgroundConversations.value.filter((conversation) => !isBusy(conversation));
  for (const conversation of finished) conversation.close();
  if (finished.length > 0) backgroundConversations.value = backgroundConversations.value.filter(isBusy);
});

/** Keeps following the conversation for this time, even if no answer is being written. */
export function followFor(conversation: Conversation, withinMs: number): void {
  void followDuring(conversation, pause(withinMs));
}

/** Follows the conversation until the work is done, so that the user sees all changes if he opens it meanwhile. */
export async function followDuring<Result>(
  conversation: Conversation,
  work: Promise<Result>,
): Promise<Result> {
  conversationsExpectingNews.value = [...conversationsExpectingNews.value, conversation];
  try {
    return await work;
  } finally {
    conversationsExpectingNews.value = conversationsExpectingNews.value.toSpliced(
      conversationsExpectingNews.value.indexOf(conversation),
      1,
    );
  }
}

pageEvents.turnEnded.subscribe(({ conversation }) => followFor(conversation, LATE_NEWS_MS));

/** Opens a conversation without showing it. If the id is null, creates a new one. */
export async function openInBackground(
  id: string | null,
  conversations = desk.value.conversations,
): Promise<Conversation> {
  refuseWhileRemoving(id);
  const followed = followedConversation(id);
  if (followed) return followed;
  const conversation = new Conversation(id, conversations);
  followFor(conversation, FOLLOW_WHILE_OPENING_MS);
  backgroundConversations.value = [...backgroundConversations.value, conversation];
  await (id ? conversation.open() : conversation.ensureSession());
  return conversation;
}

let workspaceAbort = new AbortController();
let workspaceOpening = Promise.resolve();

export async function handleSignIn(signedInUser: User): Promise<void> {
  provideModelAccess().catch(notifyFailure);
  await openWorkspace();
  user.value = signedInUser;
  focusWhenDrawn(questionBox);
}

/** Opens the workspace that the user has chosen. `isWanted` returns false if he has chosen another one since. */
export async function switchWorkspace(workspaceId: string, isWanted: () => boolean): Promise<void> {
  try {
    if (isWanted()) await activateWorkspace(workspaceId);
    // Do this even if the workspace is already open: its folder may have changed.
    if (isWanted()) await openWorkspace();
  } finally {
    await openActiveWorkspace();
  }
}

/** Opens the workspace that is active in the host, unless it is already open: the user may be writing there. */
export async function openActiveWorkspace(): Promise<void> {
  await workspaceOpening;
  const { active } = await readWorkspaces();
  const isOpen = active?.id === desk.value.files?.workspaceId;
  await (isOpen ? refreshWorkspaces() : openWorkspace());
}

/**
 * Opens the workspace that is active in the host. If an earlier call is still loading a workspace, that workspace isn't
 * shown, and the earlier call ends together with this one.
 */
function openWorkspace(): Promise<void> {
  workspaceOpening = loadWorkspace();
  return workspaceOpening;
}

async function loadWorkspace(): Promise<void> {
  workspaceAbort.abort();
  workspaceAbort = new AbortController();
  const abortSignal = workspaceAbort.signal;
  const workspaces = await readWorkspaces().catch(
    ({ message }: Error): Workspaces => ({ all: [], active: null, problem: message }),
  );
  const { active } = workspaces;
  // If the saved conversations can't be loaded, the user can still ask questions.
  const conversations = await openConversations(active).catch((error) => {
    notifyFailure(error);
    return createConversations();
  });
  if (abortSignal.aborted) return workspaceOpening;
  const files = active && createCaseFiles(active.id, abortSignal);
  const { conversation } = desk.value;
  desk.value = { workspaces, files, ...withNewConversation(conversations) };
  backgroundConversations.value = [...backgroundConversations.value, conversation];
  openDraft(desk.value.conversation).catch(notifyFailure);
  for (const other of backgroundConversations.value)
    if (other.conversations !== conversations) other.cancelUnsent();
  pageEvents.workspaceChanged.emit(active).catch(notifyFailure);
  if (!files) return;
  const rescan = () => files.rescan().catch(notifyFailure);
  watchWorkspace(active.id, rescan, abortSignal);
  // Show the files that the host already knows. Don't wait for the scan, which may take minutes.
  await files.refresh().catch(notifyFailure);
  rescan();
}

/** Reloads the list of workspaces. The open files and conversations stay. */
export async function refreshWorkspaces(): Promise<void> {
  const workspaces = await readWorkspaces();
  desk.value = { ...desk.value, workspaces };
}

/** Shows a conversation. If the id is null, shows a new one. */
export async function openConversation(id: string | null): Promise<void> {
  refuseWhileRemoving(id);
  const { conversation, conversations } = desk.value;
  const followed = followedConversation(id);
  const next = followed ?? new Conversation(id, conversations);
  if (next !== conversation) {
    desk.value = { ...desk.value, conversation: next };
    backgroundConversations.value = [
      ...backgroundConversations.value.filter((other) => other !== next),
      conversation,
    ];
    openDraft(next).catch(notifyFailure);
  }
  focusQuestionBox();
  if (id) pageEvents.conversationOpened.emit(next).catch(notifyFailure);
  await (followed ? next.ensureSession() : next.open());
}

/** Returns the conversation if it is open or followed in the background. */
export function followedConversation(id: string | null): Conversation | undefined {
  return followedConversations().find((conversation) => id !== null && conversation.id === id);
}

/** Includes conversations of workspaces that aren't open. */
export const followedConversations = (): readonly Conversation[] => [
  desk.value.conversation,
  ...backgroundConversations.value,
];

/** Returns the conversation's current turns, or the saved ones if the conversation isn't followed. */
export async function turnsOf(conversations: Conversations, id: string): Promise<readonly ShownTurn[]> {
  return followedConversation(id)?.turns ?? conversations.readTurns(id);
}

/** Deletes the conversation permanently. If something fails, the conversation stays in the list for another try. */
export const deleteConversation = (id: string, conversations: Conversations): Promise<void> =>
  removeOnce(id, () => deleteWithSessions(id, conversations));

async function deleteWithSessions(id: string, conversations: Conversations): Promise<void> {
  const { conversation } = desk.value;
  const followed = followedConversation(id);
  if (followed === conversation) await openConversation(null);
  backgroundConversations.value = backgroundConversations.value.filter((other) => other !== followed);
  const turns = followed?.turns ?? (await conversations.readTurns(id));
  // Stop following the session before it is deleted: otherwise, the page would create it again.
  followed?.discard();
  for (const { subSessionId } of turns.flatMap(({ subAgents = [] }) => subAgents))
    await purgeSession(subSessionId);
  await purgeSession(id);
  await pageEvents.conversationDeleted.emit({ id });
  await conversations.remove(id);
}

function withNewConversation(conversations: Conversations) {
  return { conversations, conversation: new Conversation(null, conversations) };
}
