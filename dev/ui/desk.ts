// What lies on the user's desk: the active workspace with its files and conversations, and the open conversation.
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { provideModelAccess, type User, user } from './account/account.ts';
import { Conversation } from './conversation/conversation.ts';
import { type Conversations, conversationsOf, openConversations } from './conversation/conversations.ts';
import { openDraft } from './conversation/draft.ts';
import { purgeSession } from './conversation/purge.ts';
import type { ShownTurn } from './conversation/question.ts';
import { questionBox, turnToQuestion } from './conversation/questionField.ts';
import { type CaseFiles, caseFilesOf } from './files/caseFiles.ts';
import { focusWhenDrawn } from './frame/focus.ts';
import { refuseWhileGoing, removeOnce } from './goingAway.ts';
import { notifyFailure } from './notices.ts';
import { occasions } from './occasions.ts';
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
export const toldIn = (workspaceId: string, words: string, elsewhere: string): ReadonlySignal<string> =>
  computed(() => {
    const { files, conversations } = desk.value;
    // Without what was kept, its conversations know no workspace.
    return [files?.workspaceId, conversations.workspaceId].includes(workspaceId) ? words : elsewhere;
  });

/** After an answer's end so much time is left for what belongs to it, such as sources that were looked up late. */
const LAST_NEWS_MS = 1000;
/** An engine may have to start first. */
const OPENS_WITHIN_MS = 60_000;
/** Conversations that aren't open and still have something to tell: they are followed until they have finished. */
const aside = signal<readonly Conversation[]>([]);
/** Of these, and of the open one, something may come although no answer is being written. */
const expectant = signal<readonly Conversation[]>([]);
effect(() => {
  const isBusy = (conversation: Conversation) =>
    conversation.isAnswering.value || expectant.value.includes(conversation);
  const finished = aside.value.filter((conversation) => !isBusy(conversation));
  for (const conversation of finished) conversation.close();
  if (finished.length > 0) aside.value = aside.value.filter(isBusy);
});

/** Follows it so long, whether it answers or not. */
export function expectNews(conversation: Conversation, withinMs: number): void {
  void followDuring(conversation, pause(withinMs));
}

/** Whoever comes back to it meanwhile finds the same one, with all that the work changes in it. */
export async function followDuring<Result>(
  conversation: Conversation,
  work: Promise<Result>,
): Promise<Result> {
  expectant.value = [...expectant.value, conversation];
  try {
    return await work;
  } finally {
    expectant.value = expectant.value.toSpliced(expectant.value.indexOf(conversation), 1);
  }
}

occasions.turnEnded.hear(({ conversation }) => expectNews(conversation, LAST_NEWS_MS));

/** Follows a conversation without showing it; a new one where there is no id. */
export async function openAside(
  id: string | null,
  conversations = desk.value.conversations,
): Promise<Conversation> {
  refuseWhileGoing(id);
  const followed = followedConversation(id);
  if (followed) return followed;
  const conversation = new Conversation(id, conversations);
  expectNews(conversation, OPENS_WITHIN_MS);
  aside.value = [...aside.value, conversation];
  await (id ? conversation.open() : conversation.session());
  return conversation;
}

let leaveWorkspace = new AbortController();
let opening = Promise.resolve();

export async function signedIn(who: User): Promise<void> {
  provideModelAccess().catch(notifyFailure);
  await openWorkspace();
  user.value = who;
  focusWhenDrawn(questionBox);
}

/** Every way of the user to another workspace ends here. Where he has asked for yet another one since, that counts. */
export async function goToWorkspace(workspaceId: string, isWanted: () => boolean): Promise<void> {
  try {
    if (isWanted()) await activateWorkspace(workspaceId);
    // Also the one that is open: its folder may be another one by now.
    if (isWanted()) await openWorkspace();
  } finally {
    await openActive();
  }
}

/** What is open stays: a lost folder may be missed only when the user has long been writing in another workspace. */
export async function openActive(): Promise<void> {
  await opening;
  const { active } = await readWorkspaces();
  const isOpen = active?.id === desk.value.files?.workspaceId;
  await (isOpen ? refreshWorkspaces() : openWorkspace());
}

/** Opens the workspace that is now the active one. Whoever is overtaken waits for the last. */
function openWorkspace(): Promise<void> {
  opening = openNow();
  return opening;
}

async function openNow(): Promise<void> {
  leaveWorkspace.abort();
  leaveWorkspace = new AbortController();
  const left = leaveWorkspace.signal;
  const workspaces = await readWorkspaces().catch(
    ({ message }: Error): Workspaces => ({ all: [], active: null, problem: message }),
  );
  const { active } = workspaces;
  // Without what was kept, one can still ask.
  const conversations = await openConversations(active).catch((error) => {
    notifyFailure(error);
    return conversationsOf();
  });
  if (left.aborted) return opening;
  const files = active && caseFilesOf(active.id, left);
  const { conversation } = desk.value;
  desk.value = { workspaces, files, ...withNewConversation(conversations) };
  aside.value = [...aside.value, conversation];
  openDraft(desk.value.conversation).catch(notifyFailure);
  for (const other of aside.value) if (other.conversations !== conversations) other.takeBackUnsent();
  occasions.workspaceChanged.tell(active).catch(notifyFailure);
  if (!files) return;
  const rescan = () => files.rescan().catch(notifyFailure);
  watchWorkspace(active.id, rescan, left);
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
  refuseWhileGoing(id);
  const { conversation, conversations } = desk.value;
  const followed = followedConversation(id);
  const next = followed ?? new Conversation(id, conversations);
  if (next !== conversation) {
    desk.value = { ...desk.value, conversation: next };
    aside.value = [...aside.value.filter((other) => other !== next), conversation];
    openDraft(next).catch(notifyFailure);
  }
  turnToQuestion();
  if (id) occasions.conversationOpened.tell(next).catch(notifyFailure);
  await (followed ? next.session() : next.open());
}

/** The open one, or one that still answers. */
export function followedConversation(id: string | null): Conversation | undefined {
  return followedConversations().find((conversation) => id !== null && conversation.id === id);
}

/** Also of workspaces that aren't open. */
export const followedConversations = (): readonly Conversation[] => [desk.value.conversation, ...aside.value];

/** As they stand, or were last seen where the conversation isn't followed. */
export async function turnsOf(conversations: Conversations, id: string): Promise<readonly ShownTurn[]> {
  return followedConversation(id)?.turns ?? conversations.readTurns(id);
}

/** For good. Following it would begin its record anew, so that ends first. It stays in the list when anything fails. */
export const deleteConversation = (id: string, conversations: Conversations): Promise<void> =>
  removeOnce(id, () => deleteNow(id, conversations));

async function deleteNow(id: string, conversations: Conversations): Promise<void> {
  const { conversation } = desk.value;
  const followed = followedConversation(id);
  if (followed === conversation) await openConversation(null);
  aside.value = aside.value.filter((other) => other !== followed);
  const turns = followed?.turns ?? (await conversations.readTurns(id));
  followed?.forget();
  for (const { subSessionId } of turns.flatMap(({ subAgents = [] }) => subAgents))
    await purgeSession(subSessionId);
  await purgeSession(id);
  await occasions.conversationDeleted.tell({ id });
  await conversations.remove(id);
}

function withNewConversation(conversations: Conversations) {
  return { conversations, conversation: new Conversation(null, conversations) };
}
