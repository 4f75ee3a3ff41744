// What lies on the user's desk: the active workspace with its files and conversations, and the open conversation.
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { provideModelAccess, type User, user } from './account/account.ts';
import { Conversation } from './conversation/conversation.ts';
import { type Conversations, conversationsOf, openConversations } from './conversation/conversations.ts';
import { openDraft } from './conversation/draft.ts';
import { purgeSession } from './conversation/purge.ts';
import type { ShownTurn } from './conversation/question.ts';
import { focusQuestionBox, questionBox } from './conversation/questionField.ts';
import { type CaseFiles, createCaseFiles } from './files/caseFiles.ts';
import { focusWhenDrawn } from './frame/focus.ts';
import { refuseWhileRemoving, removeOnce } from './goingAway.ts';
import { notifyFailure } from './notices.ts';
import { pageEvents } from './occasions.ts';
import { pause } from './pause.ts';
import {
  activateWorkspace,
  readWorkspaces,
  type Workspaces,
  watchWorkspace,
} from './workspace/workspaces.ts';

export interface Desk {
  readonly workspaces: Workspaces;
  /** Null while there is no workspace. */
  readonly files: CaseFiles | null;
  readonly conversations: Conversations;
  readonly conversation: Conversation;
}

/** Empty until somebody has signed in. */
export const desk = signal<Desk>({
  workspaces: { all: [], active: null, problem: '' },
  files: null,
  ...withNewConversation(conversationsOf()),
});

/** Words that name a client's files are for the page of his own case: another client may sit beside the user by now. */
export const textForWorkspace = (
  workspaceId: string,
  words: string,
  elsewhere: string,
): ReadonlySignal<string> =>
  computed(() => {
    const { files, conversations } = desk.value;
    // Without what was kept, its conversations know no workspace.
    return [files?.workspaceId, conversations.workspaceId].includes(workspaceId) ? words : elsewhere;
  });

/** After an answer's end so much time is left for what belongs to it, such as sources that were looked up late. */
const LATE_NEWS_MS = 1000;
/** An engine may have to start first. */
const OPENING_LIMIT_MS = 60_000;
/** Conversations that aren't open and still have something to tell: they are followed until they have finished. */
const backgroundConversations = signal<readonly Conversation[]>([]);
/** Of these, and of the open one, something may come although no answer is being written. */
const conversationsExpectingNews = signal<readonly Conversation[]>([]);
effect(() => {
  const isBusy = (conversation: Conversation) =>
    conversation.isAnswering.value || conversationsExpectingNews.value.includes(conversation);
  const finished = backgroundConversations.value.filter((conversation) => !isBusy(conversation));
  for (const conversation of finished) conversation.close();
  if (finished.length > 0) backgroundConversations.value = backgroundConversations.value.filter(isBusy);
});

/** Follows it so long, whether it answers or not. */
export function followFor(conversation: Conversation, withinMs: number): void {
  void followDuring(conversation, pause(withinMs));
}

/** Whoever comes back to it meanwhile finds the same one, with all that the work changes in it. */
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

/** Follows a conversation without showing it; a new one where there is no id. */
export async function openInBackground(
  id: string | null,
  conversations = desk.value.conversations,
): Promise<Conversation> {
  refuseWhileRemoving(id);
  const followed = followedConversation(id);
  if (followed) return followed;
  const conversation = new Conversation(id, conversations);
  followFor(conversation, OPENING_LIMIT_MS);
  backgroundConversations.value = [...backgroundConversations.value, conversation];
  await (id ? conversation.open() : conversation.ensureSession());
  return conversation;
}

let workspaceAbort = new AbortController();
let opening = Promise.resolve();

export async function handleSignIn(signedInUser: User): Promise<void> {
  provideModelAccess().catch(notifyFailure);
  await openWorkspace();
  user.value = signedInUser;
  focusWhenDrawn(questionBox);
}

/** Every way of the user to another workspace ends here. Where he has asked for yet another one since, that counts. */
export async function switchWorkspace(workspaceId: string, isWanted: () => boolean): Promise<void> {
  try {
    if (isWanted()) await activateWorkspace(workspaceId);
    // Also the one that is open: its folder may be another one by now.
    if (isWanted()) await openWorkspace();
  } finally {
    await openActiveWorkspace();
  }
}

/** What is open stays: a lost folder may be missed only when the user has long been writing in another workspace. */
export async function openActiveWorkspace(): Promise<void> {
  await opening;
  const { active } = await readWorkspaces();
  const isOpen = active?.id === desk.value.files?.workspaceId;
  await (isOpen ? refreshWorkspaces() : openWorkspace());
}

/** Opens the workspace that is now the active one. Whoever is overtaken waits for the last. */
function openWorkspace(): Promise<void> {
  opening = loadWorkspace();
  return opening;
}

async function loadWorkspace(): Promise<void> {
  workspaceAbort.abort();
  workspaceAbort = new AbortController();
  const leftWorkspace = workspaceAbort.signal;
  const workspaces = await readWorkspaces().catch(
    ({ message }: Error): Workspaces => ({ all: [], active: null, problem: message }),
  );
  const { active } = workspaces;
  // Without what was kept, one can still ask.
  const conversations = await openConversations(active).catch((error) => {
    notifyFailure(error);
    return conversationsOf();
  });
  if (leftWorkspace.aborted) return opening;
  const files = active && createCaseFiles(active.id, leftWorkspace);
  const { conversation } = desk.value;
  desk.value = { workspaces, files, ...withNewConversation(conversations) };
  backgroundConversations.value = [...backgroundConversations.value, conversation];
  openDraft(desk.value.conversation).catch(notifyFailure);
  for (const other of backgroundConversations.value)
    if (other.conversations !== conversations) other.cancelUnsent();
  pageEvents.workspaceChanged.emit(active).catch(notifyFailure);
  if (!files) return;
  const rescan = () => files.rescan().catch(notifyFailure);
  watchWorkspace(active.id, rescan, leftWorkspace);
  // Nobody waits for the scan: of a large case on a file server it takes minutes.
  await files.refresh().catch(notifyFailure);
  rescan();
}

/** After a change of their names, or of which there are. */
export async function refreshWorkspaces(): Promise<void> {
  const workspaces = await readWorkspaces();
  desk.value = { ...desk.value, workspaces };
}

/** Null begins a new one. */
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

/** The open one, or one that still answers. */
export function followedConversation(id: string | null): Conversation | undefined {
  return followedConversations().find((conversation) => id !== null && conversation.id === id);
}

/** Also of workspaces that aren't open. */
export const followedConversations = (): readonly Conversation[] => [
  desk.value.conversation,
  ...backgroundConversations.value,
];

/** As they stand, or were last seen where the conversation isn't followed. */
export async function turnsOf(conversations: Conversations, id: string): Promise<readonly ShownTurn[]> {
  return followedConversation(id)?.turns ?? conversations.readTurns(id);
}

/** For good. Following it would begin its record anew, so that ends first. It stays in the list when anything fails. */
export const deleteConversation = (id: string, conversations: Conversations): Promise<void> =>
  removeOnce(id, () => deleteWithSessions(id, conversations));

async function deleteWithSessions(id: string, conversations: Conversations): Promise<void> {
  const { conversation } = desk.value;
  const followed = followedConversation(id);
  if (followed === conversation) await openConversation(null);
  backgroundConversations.value = backgroundConversations.value.filter((other) => other !== followed);
  const turns = followed?.turns ?? (await conversations.readTurns(id));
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
