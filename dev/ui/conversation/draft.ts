// The question that is being written, with all that goes with it. Each conversation has its own, which outlasts the
// window.
import { effect, signal } from '@preact/signals';
import { cutText, isBlank, toOneLine } from '../../../src/services/dsh/text.ts';
import {
  ATTACH_AGAIN_ADVICE,
  DISPLAY_NAME_MAX_LENGTH,
} from '../../../src/services/dsh/workspaceResourceRef.ts';
import { desk, textForWorkspace } from '../desk.ts';
import { idOf } from '../files/ownVersions.ts';
import { clearUndoHistory } from '../frame/undo.ts';
import { runAfterComposition } from '../frame/word.ts';
import { notifyFailure } from '../notices.ts';
import { pause } from '../pause.ts';
import { hasLeftWorkspace } from '../workspace/workspaces.ts';
import { waitForFiles } from './attaching.ts';
import { type Conversation, NOT_SENT } from './conversation.ts';
import { type Conversations, flushAllSaves } from './conversations.ts';
import { AFTER_ALL_QUESTIONS, type Draft, EMPTY_DRAFT, insertInOrder, joinDrafts } from './joinedDrafts.ts';
import type { AttachedFile } from './question.ts';
import { questionBox, showInQuestionBox } from './questionField.ts';

const SAVE_DELAY_MS = 1000;

export const draft = signal(EMPTY_DRAFT);
/** False while what was kept of it is on its way. Whoever wrote or sent before that would do it with two at once. */
export const isDraftLoaded = signal(true);

/** Whose draft it is. */
let owner: Conversation | null = null;
/** What comes into the box while a word is being put together there. */
let pendingInsertions: ((inBox: Draft) => Draft)[] = [];
let saveTimer = 0;
/**
 * Questions for an agent that may have to start first, and answers that are being written on its cards. What doesn't reach
 * it comes to the question box, also after the window has gone.
 */
const unsentTexts = new Map<object, UnsentText>();

interface UnsentText {
  readonly conversation: Conversation;
  readonly written: Draft;
  /** In which it was written. With its first question a conversation gets a box of its own. */
  readonly sentFrom: Box;
}

/** A listed conversation has its own. All others of a workspace share one: nobody finds the way back to them. */
interface Box {
  readonly conversations: Conversations;
  readonly id: string | null;
}

const boxOf = ({ id, conversations }: Conversation): Box => ({
  conversations,
  id: conversations.find(id)?.id ?? null,
});

draft.subscribe(saveSoon);

effect(() => showInQuestionBox(draft.value.text, !isDraftLoaded.value));

// An application that quits hides its window, and ends without closing it.
addEventListener('blur', saveDrafts);
addEventListener('beforeunload', () => {
  void saveDrafts();
  flushAllSaves();
});

/** Whoever writes without a pause has it kept, too. */
function saveSoon(): void {
  saveTimer ||= setTimeout(saveDrafts, SAVE_DELAY_MS);
}

/** For a user who signs out: what didn't reach the agent stands in the question box when he is back. */
export async function withdrawQuestions(): Promise<void> {
  const askedConversations = new Set([...unsentTexts.values()].map(({ conversation }) => conversation));
  await Promise.all([...askedConversations].map((conversation) => conversation.withdrawFromHost()));
  // What comes back is put into its box right afterwards.
  await pause(0);
  await returningToBoxes;
  await Promise.all([
    saveDrafts(),
    ...[...askedConversations].map((conversation) => saveBox(boxOf(conversation))),
  ]);
}

export async function saveDrafts(): Promise<void> {
  clearTimeout(saveTimer);
  saveTimer = 0;
  const boxes = [...unsentTexts.values()].flatMap(({ conversation, sentFrom }) => [
    sentFrom,
    boxOf(conversation),
  ]);
  if (owner) boxes.push(boxOf(owner));
  await Promise.all(boxes.map(saveBox));
}

/** With what may still come back to it. A question that the host has is kept with its conversation. */
async function saveBox(box: Box): Promise<void> {
  if (isBoxOpen(box) && !isDraftLoaded.value) return;
  const { conversations, id } = box;
  const comingBack = [...unsentTexts.values()].flatMap(({ conversation, written }) => {
    const isGone = conversation.isDeleted || conversation.isAtHost(written);
    return !isGone && areSameBoxes(boxOf(conversation), box) ? written : [];
  });
  const inBox = isBoxOpen(box) ? draftWithInsertions() : (conversations.leftDrafts.get(id) ?? EMPTY_DRAFT);
  // What is kept beside it is on its way, and must not be read back from there.
  if (!isBoxOpen(box)) conversations.leftDrafts.set(id, inBox);
  const all = [...comingBack, inBox].reduce(joinDrafts);
  await conversations.keepDraft(id, all === EMPTY_DRAFT ? null : all).catch(notifyFailure);
}

export const isBeingSent = (asked: Draft): boolean => unsentTexts.has(asked);

const areSameBoxes = (one: Box, other: Box): boolean =>
  one.conversations === other.conversations && one.id === other.id;

export const haveSameBox = (one: Conversation, other: Conversation): boolean =>
  areSameBoxes(boxOf(one), boxOf(other));

const isBoxOpen = (box: Box): boolean => owner !== null && areSameBoxes(boxOf(owner), box);

export function saveCardText(card: object, conversation: Conversation, text: string): void {
  if (isBlank(text)) unsentTexts.delete(card);
  else
    unsentTexts.set(card, { conversation, written: { ...EMPTY_DRAFT, text }, sentFrom: boxOf(conversation) });
  saveSoon();
}

/** What was written on a card that goes without having been answered stands in the question box then. */
export function releaseCardText(card: object, isAnswered: boolean): void {
  const cardText = unsentTexts.get(card);
  if (!cardText) return;
  unsentTexts.delete(card);
  if (!isAnswered && !cardText.conversation.isDeleted)
    void returnToBox(cardText.conversation, cardText.written);
  saveSoon();
}

/** Puts away that of the conversation before, and takes out this one's. */
export async function openDraft(conversation: Conversation): Promise<void> {
  applyInsertions();
  void saveDrafts();
  const { value: previousDraft } = draft;
  const previousOwner = owner;
  owner = conversation;
  draft.value = EMPTY_DRAFT;
  clearUndoHistory(questionBox.current);
  if (previousOwner && isDraftLoaded.value)
    previousOwner.conversations.leftDrafts.set(boxOf(previousOwner).id, previousDraft);
  else if (previousOwner && previousDraft !== EMPTY_DRAFT) void returnToBox(previousOwner, previousDraft);
  isDraftLoaded.value = false;
  try {
    await returningToBoxes;
    const box = boxOf(conversation);
    const keptDraft = await draftIn(box);
    if (owner !== conversation) return;
    const { conversations } = conversation;
    conversations.leftDrafts.delete(box.id);
    if (keptDraft.sessionId && !conversations.find(keptDraft.sessionId))
      conversation.adoptSession(keptDraft.sessionId);
    // A file may have been attached meanwhile, or a question have come back.
    draft.value = joinDrafts(keptDraft, draft.value);
  } finally {
    if (owner === conversation) isDraftLoaded.value = true;
  }
}

/** Of a box that isn't open yet. With what the user has left there, the cache has what was on its way then. */
const draftIn = async ({ conversations, id }: Box): Promise<Draft> =>
  conversations.leftDrafts.get(id) ?? (await conversations.readDraft(id)) ?? EMPTY_DRAFT;

/** For a conversation that is being opened. */
export const draftOf = (conversation: Conversation): Promise<Draft> => draftIn(boxOf(conversation));

/** Of a workspace that lists no conversation: in its question box, or in a question that may still come back to it. */
export async function hasText(conversations: Conversations): Promise<boolean> {
  const mayComeBack = unsentTexts
    .values()
    .some((asked) => asked.conversation.conversations === conversations);
  await returningToBoxes;
  return mayComeBack || !isBlank((await draftIn({ conversations, id: null })).text);
}

export function changeDraft(changes: Partial<Draft>): void {
  draft.value = { ...draft.value, ...changes };
}

export function detachFile(fileId: string): void {
  const { files, refusal = '' } = draft.value;
  const detached = files.find(({ id }) => id === fileId);
  const remainingFiles = files.filter((file) => file !== detached);
  const remainingRefusal = detached ? refusal.replace(nameInRefusal(detached), '') : refusal;
  // Of those that have changed, the user still has to look at the others.
  const isStillValid =
    remainingRefusal.endsWith(ATTACH_AGAIN_ADVICE) &&
    remainingFiles.some((file) => remainingRefusal.includes(nameInRefusal(file)));
  changeDraft({ files: remainingFiles, refusal: isStillValid ? remainingRefusal : undefined });
}

/** As the host tells it. */
const nameInRefusal = ({ name }: AttachedFile): string =>
  `《${cutText(toOneLine(name), DISPLAY_NAME_MAX_LENGTH)}》`;

/** The user may be in another conversation by now. */
export async function attachToDraft(
  conversation: Conversation,
  file: AttachedFile,
  sessionId?: string,
): Promise<void> {
  if (conversation.isDeleted) return;
  if (!isBoxOpen(boxOf(conversation))) {
    await returnToBox(conversation, { ...EMPTY_DRAFT, files: [file], sessionId });
    return;
  }
  if (sessionId) {
    owner?.adoptSession(sessionId);
    changeDraft({ sessionId });
  }
  // Whoever attaches it anew has seen to it, also where it was away for a while.
  const earlier = draft.value.files.find((other) => idOf(other) === file.id);
  if (earlier) detachFile(earlier.id);
  changeDraft({ files: [...draft.value.files, file] });
}

/** In its own conversation, also where the page still shows the one before. */
export async function sendDraft(): Promise<void> {
  const { value } = draft;
  if (!owner || isBlank(value.text)) return;
  draft.value = EMPTY_DRAFT;
  await sendQuestion(owner, { ...value, refusal: undefined }, waitForFiles);
}

/** What is refused stands in the question box then, with the reason, to be sent once more. */
export async function sendQuestion(
  conversation: Conversation,
  written: Draft,
  untilComplete: typeof waitForFiles = async () => {},
): Promise<void> {
  const asked = { ...written, sentAs: crypto.randomUUID() };
  const sendOrder = ++questionsSent;
  const sentFrom = boxOf(conversation);
  unsentTexts.set(asked, { conversation, written: asked, sentFrom });
  void saveDrafts();
  try {
    await conversation
      .ask(asked, untilComplete(asked, conversation))
      .finally(() => unsentTexts.delete(asked));
  } catch (error) {
    if (conversation.isDeleted) throw error;
    const { message: refusal } = error as Error;
    // What has changed may lie in a folder that nobody watches. Once it is in view, it can be attached anew.
    if (refusal.endsWith(ATTACH_AGAIN_ADVICE)) void desk.value.files?.rescan().catch(notifyFailure);
    await returnToBox(conversation, { ...asked, refusal }, sendOrder);
    // Whoever is about to leave the box doesn't see the reason there.
    const { workspaceId } = conversation.conversations;
    if (!isBoxOpen(boxOf(conversation)) || hasLeftWorkspace(workspaceId))
      throw Object.assign(error as Error, { told: textForWorkspace(workspaceId, refusal, NOT_SENT) });
  } finally {
    // Others that come back with it stand neither on their way nor in the box until then.
    await returningToBoxes;
    void saveDrafts();
    for (const box of [sentFrom, boxOf(conversation)]) void saveBox(box);
  }
}

/** For a conversation whose only question came back. What was written in its box goes to that of all new ones. */
export async function unlistConversation(conversation: Conversation): Promise<void> {
  const { id, conversations } = conversation;
  if (id === null) return;
  // At once, with its box: the user may go on writing there, or leave it.
  const unlisted = conversations.removeEntry(id);
  const isOpenHere = owner === conversation;
  const boxDraft = conversations.leftDrafts.get(isOpenHere ? null : id) ?? EMPTY_DRAFT;
  for (const [asked, other] of unsentTexts)
    if (other.conversation === conversation)
      unsentTexts.set(asked, { ...other, sentFrom: boxOf(conversation) });
  if (isOpenHere) conversations.leftDrafts.delete(null);
  if (boxDraft !== EMPTY_DRAFT) void returnToBox(conversation, boxDraft, AFTER_ALL_QUESTIONS);
  await unlisted;
  await conversations.remove(id);
}

let returningToBoxes = Promise.resolve();
let questionsSent = 0;

/** Several may come back at once. What was no question yet stands first. */
function returnToBox(conversation: Conversation, asked: Draft, sendOrder = 0): Promise<void> {
  const add = (inBox: Draft) => insertInOrder(asked, sendOrder, inBox);
  if (isBoxOpen(boxOf(conversation))) insertIntoOpenBox(add);
  else
    returningToBoxes = returningToBoxes.then(() => returnToClosedBox(conversation, add)).catch(notifyFailure);
  return returningToBoxes;
}

/** The user may be in another conversation by now. */
async function returnToClosedBox(conversation: Conversation, add: (inBox: Draft) => Draft): Promise<void> {
  const box = boxOf(conversation);
  if (isBoxOpen(box)) return insertIntoOpenBox(add);
  box.conversations.leftDrafts.set(box.id, add(await draftIn(box)));
  // With the others that come back by now: they stand nowhere else.
  void returningToBoxes.then(() => saveBox(box));
}

/** Into the open box. Another text there would break up a word that is being put together. */
function insertIntoOpenBox(add: (inBox: Draft) => Draft): void {
  pendingInsertions.push(add);
  runAfterComposition(questionBox.current, applyInsertions);
}

function applyInsertions(): void {
  const all = draftWithInsertions();
  pendingInsertions = [];
  draft.value = all;
}

/** Kept as if it stood there already. */
const draftWithInsertions = (): Draft => pendingInsertions.reduce((inBox, add) => add(inBox), draft.value);
