// The draft: the question that the user is writing, with its files and choices. Each conversation in the list has its
// own draft. Drafts are saved, so they are still there after a restart.
import { effect, signal } from '@preact/signals';
import { cutText, isBlank, toOneLine } from '#shared/simpleValues.ts';
import { ATTACH_AGAIN_ADVICE, DISPLAY_NAME_MAX_LENGTH } from '#shared/workspaceResourceRef.ts';
import { desk, textIfWorkspaceOpen } from '../activeWorkspace.ts';
import { runAfterComposition } from '../common/inputMethod.ts';
import { notifyFailure } from '../common/notices.ts';
import { pause } from '../common/pause.ts';
import { clearUndoHistory } from '../common/undo.ts';
import { idOf } from '../files/userVersions.ts';
import { hasLeftWorkspace } from '../workspace/workspaces.ts';
import { waitForFiles } from './attaching.ts';
import { type Conversation, NOT_SENT } from './conversation.ts';
import { type Conversations, flushAllSaves } from './conversations.ts';
import { AFTER_ALL_QUESTIONS, type Draft, EMPTY_DRAFT, insertInOrder, joinDrafts } from './joinedDrafts.ts';
import type { AttachedFile } from './question.ts';
import { questionBox, showInQuestionBox } from './questionField.ts';

const SAVE_DELAY_MS = 1000;

export const draft = signal(EMPTY_DRAFT);
/** False while a stored draft is being loaded. The question box is read-only until then. */
export const isDraftLoaded = signal(true);

/** The conversation to which the draft belongs. */
let draftConversation: Conversation | null = null;
/** Changes to the draft that wait until the user has finished composing a word in the question box. */
let pendingInsertions: ((boxDraft: Draft) => Draft)[] = [];
let saveTimer = 0;
/**
 * Texts that the agent doesn't have yet: questions that are being sent, and answers that the user is writing on cards.
 * If such a text doesn't reach the agent, it returns to the question box, even after a restart.
 */
const unsentTexts = new Map<object, UnsentText>();

interface UnsentText {
  readonly conversation: Conversation;
  readonly written: Draft;
  /**
   * The question box in which the text was written. The conversation may have another box by now, because it gets its
   * own box when its first question is sent.
   */
  readonly sentFrom: QuestionBox;
}

/**
 * A question box. Each conversation in the list has its own. All new conversations of a workspace share one, with the
 * id null, because the user can't return to a conversation that isn't in the list.
 */
interface QuestionBox {
  readonly conversations: Conversations;
  readonly id: string | null;
}

const boxOf = ({ id, conversations }: Conversation): QuestionBox => ({
  conversations,
  id: conversations.find(id)?.id ?? null,
});

draft.subscribe(saveSoon);

effect(() => showInQuestionBox(draft.value.text, !isDraftLoaded.value));

// When the application quits, it only hides its window. Then there is a `blur` event, but no `beforeunload`.
addEventListener('blur', saveDrafts);
addEventListener('beforeunload', () => {
  void saveDrafts();
  flushAllSaves();
});

/** A running timer isn't restarted, so the draft is also saved while the user writes without a pause. */
function saveSoon(): void {
  saveTimer ||= setTimeout(saveDrafts, SAVE_DELAY_MS);
}

/** Called when the user signs out: questions that haven't reached the agent return to the question box. */
export async function withdrawQuestions(): Promise<void> {
  const askedConversations = new Set([...unsentTexts.values()].map(({ conversation }) => conversation));
  await Promise.all([...askedConversations].map((conversation) => conversation.withdrawFromHost()));
  // A cancelled question is put back into its box a moment later, so wait for that.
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
  if (draftConversation) boxes.push(boxOf(draftConversation));
  await Promise.all(boxes.map(saveBox));
}

/**
 * Saves the text of a question box, together with the texts that may still return to the box. A question that the host
 * already has is stored with its conversation instead.
 */
async function saveBox(box: QuestionBox): Promise<void> {
  if (isBoxOpen(box) && !isDraftLoaded.value) return;
  const { conversations, id } = box;
  const comingBack = [...unsentTexts.values()].flatMap(({ conversation, written }) => {
    const isGone = conversation.isDeleted || conversation.isAtHost(written);
    return !isGone && areSameBoxes(boxOf(conversation), box) ? written : [];
  });
  const boxDraft = isBoxOpen(box)
    ? draftWithInsertions()
    : (conversations.inactiveDrafts.get(id) ?? EMPTY_DRAFT);
  // The stored draft also contains texts that may still return. Remember the box without them, to avoid duplicates.
  if (!isBoxOpen(box)) conversations.inactiveDrafts.set(id, boxDraft);
  const all = [...comingBack, boxDraft].reduce(joinDrafts);
  await conversations.keepDraft(id, all === EMPTY_DRAFT ? null : all).catch(notifyFailure);
}

export const isBeingSent = (asked: Draft): boolean => unsentTexts.has(asked);

const areSameBoxes = (one: QuestionBox, other: QuestionBox): boolean =>
  one.conversations === other.conversations && one.id === other.id;

export const haveSameBox = (one: Conversation, other: Conversation): boolean =>
  areSameBoxes(boxOf(one), boxOf(other));

const isBoxOpen = (box: QuestionBox): boolean =>
  draftConversation !== null && areSameBoxes(boxOf(draftConversation), box);

export function saveCardText(card: object, conversation: Conversation, text: string): void {
  if (isBlank(text)) unsentTexts.delete(card);
  else
    unsentTexts.set(card, { conversation, written: { ...EMPTY_DRAFT, text }, sentFrom: boxOf(conversation) });
  saveSoon();
}

/** Called when a card disappears. If the card wasn't answered, its text moves to the question box. */
export function discardOrReturnCardText(card: object, isAnswered: boolean): void {
  const cardText = unsentTexts.get(card);
  if (!cardText) return;
  unsentTexts.delete(card);
  if (!isAnswered && !cardText.conversation.isDeleted)
    void returnToBox(cardText.conversation, cardText.written);
  saveSoon();
}

/** Remembers the draft of the previous conversation, and loads the draft of this one. */
export async function openDraft(conversation: Conversation): Promise<void> {
  applyInsertions();
  void saveDrafts();
  const { value: previousDraft } = draft;
  const previousConversation = draftConversation;
  draftConversation = conversation;
  draft.value = EMPTY_DRAFT;
  clearUndoHistory(questionBox.current);
  if (previousConversation && isDraftLoaded.value)
    previousConversation.conversations.inactiveDrafts.set(boxOf(previousConversation).id, previousDraft);
  else if (previousConversation && previousDraft !== EMPTY_DRAFT)
    void returnToBox(previousConversation, previousDraft);
  isDraftLoaded.value = false;
  try {
    await returningToBoxes;
    const box = boxOf(conversation);
    const keptDraft = await keptDraftIn(box);
    if (draftConversation !== conversation) return;
    const { conversations } = conversation;
    conversations.inactiveDrafts.delete(box.id);
    if (keptDraft.sessionId && !conversations.find(keptDraft.sessionId))
      conversation.adoptSession(keptDraft.sessionId);
    // Meanwhile, a file may have been attached, or a question may have come back.
    draft.value = joinDrafts(keptDraft, draft.value);
  } finally {
    if (draftConversation === conversation) isDraftLoaded.value = true;
  }
}

/**
 * Returns the draft of a box that isn't open. A draft in memory is better than the stored one, which may also contain
 * questions that were being sent.
 */
const keptDraftIn = async ({ conversations, id }: QuestionBox): Promise<Draft> =>
  conversations.inactiveDrafts.get(id) ?? (await conversations.readDraft(id)) ?? EMPTY_DRAFT;

/** Returns the draft that a conversation had when it was last left. Use this while the conversation is being opened. */
export const keptDraftOf = (conversation: Conversation): Promise<Draft> => keptDraftIn(boxOf(conversation));

/**
 * True if the user has written text for a new conversation of the workspace, or if one of his texts in the workspace
 * hasn't reached the agent yet.
 */
export async function hasText(conversations: Conversations): Promise<boolean> {
  const mayComeBack = unsentTexts
    .values()
    .some((asked) => asked.conversation.conversations === conversations);
  await returningToBoxes;
  return mayComeBack || !isBlank((await keptDraftIn({ conversations, id: null })).text);
}

export function changeDraft(changes: Partial<Draft>): void {
  draft.value = { ...draft.value, ...changes };
}

export function detachFile(fileId: string): void {
  const { files, refusal = '' } = draft.value;
  const detached = files.find(({ id }) => id === fileId);
  const remainingFiles = files.filter((file) => file !== detached);
  const remainingRefusal = detached ? refusal.replace(nameInRefusal(detached), '') : refusal;
  // The message names the files that have changed. Keep it while such a file is still attached.
  const isStillValid =
    remainingRefusal.endsWith(ATTACH_AGAIN_ADVICE) &&
    remainingFiles.some((file) => remainingRefusal.includes(nameInRefusal(file)));
  changeDraft({ files: remainingFiles, refusal: isStillValid ? remainingRefusal : undefined });
}

/** Returns the file's name as the host writes it in its message. */
const nameInRefusal = ({ name }: AttachedFile): string =>
  `《${cutText(toOneLine(name), DISPLAY_NAME_MAX_LENGTH)}》`;

/** Attaches a file to the draft of the conversation, even if another conversation is open by now. */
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
    draftConversation?.adoptSession(sessionId);
    changeDraft({ sessionId });
  }
  // If the file is already attached, detach it first. This also removes the message that the file has changed.
  const earlierFile = draft.value.files.find((other) => idOf(other) === file.id);
  if (earlierFile) detachFile(earlierFile.id);
  changeDraft({ files: [...draft.value.files, file] });
}

/** Sends the draft in the conversation to which it belongs, even if the page still shows another one. */
export async function sendDraft(): Promise<void> {
  const { value } = draft;
  if (!draftConversation || isBlank(value.text)) return;
  draft.value = EMPTY_DRAFT;
  await sendQuestion(draftConversation, { ...value, refusal: undefined }, waitForFiles);
}

/** Sends a question. If it is refused, it returns to the question box with the reason. */
export async function sendQuestion(
  conversation: Conversation,
  written: Draft,
  untilComplete: typeof waitForFiles = async () => {},
): Promise<void> {
  const asked = { ...written, sentAs: crypto.randomUUID() };
  const sendOrder = ++sentQuestionCount;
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
    // An attached file has changed. Update the list of files, so that the user can attach the new version.
    if (refusal.endsWith(ATTACH_AGAIN_ADVICE)) void desk.value.files?.rescan().catch(notifyFailure);
    await returnToBox(conversation, { ...asked, refusal }, sendOrder);
    // If the user has left the question box or is leaving it, he doesn't see the reason there, so he gets a notice.
    const { workspaceId } = conversation.conversations;
    if (!isBoxOpen(boxOf(conversation)) || hasLeftWorkspace(workspaceId))
      throw Object.assign(error as Error, { told: textIfWorkspaceOpen(workspaceId, refusal, NOT_SENT) });
  } finally {
    // Wait until all returning questions are back in their boxes. Before that, some would be missing in what is saved.
    await returningToBoxes;
    void saveDrafts();
    for (const box of [sentFrom, boxOf(conversation)]) void saveBox(box);
  }
}

/**
 * Takes a conversation off the list because its only question wasn't sent. The text in its question box moves to the
 * box for new conversations.
 */
export async function discardUnsentConversation(conversation: Conversation): Promise<void> {
  const { id, conversations } = conversation;
  if (id === null) return;
  // No `await` until the text has moved: the user may go on writing in the question box, or leave the conversation.
  const unlisted = conversations.removeEntry(id);
  const isOpenHere = draftConversation === conversation;
  const boxDraft = conversations.inactiveDrafts.get(isOpenHere ? null : id) ?? EMPTY_DRAFT;
  for (const [asked, other] of unsentTexts)
    if (other.conversation === conversation)
      unsentTexts.set(asked, { ...other, sentFrom: boxOf(conversation) });
  if (isOpenHere) conversations.inactiveDrafts.delete(null);
  if (boxDraft !== EMPTY_DRAFT) void returnToBox(conversation, boxDraft, AFTER_ALL_QUESTIONS);
  await unlisted;
  await conversations.remove(id);
}

let returningToBoxes = Promise.resolve();
let sentQuestionCount = 0;

/** Puts a text back into its question box. Returning questions keep the order in which they were sent. */
function returnToBox(conversation: Conversation, asked: Draft, sendOrder = 0): Promise<void> {
  const addToDraft = (boxDraft: Draft) => insertInOrder(asked, sendOrder, boxDraft);
  if (isBoxOpen(boxOf(conversation))) insertIntoOpenBox(addToDraft);
  else
    returningToBoxes = returningToBoxes
      .then(() => returnToClosedBox(conversation, addToDraft))
      .catch(notifyFailure);
  return returningToBoxes;
}

/** Puts a text back into a question box that was closed. The user may have opened the box since. */
async function returnToClosedBox(
  conversation: Conversation,
  addToDraft: (boxDraft: Draft) => Draft,
): Promise<void> {
  const box = boxOf(conversation);
  if (isBoxOpen(box)) return insertIntoOpenBox(addToDraft);
  box.conversations.inactiveDrafts.set(box.id, addToDraft(await keptDraftIn(box)));
  // Save only when all returning texts are in their boxes. Until then, the others would be missing in what is saved.
  void returningToBoxes.then(() => saveBox(box));
}

/** Changes the draft in the open question box. If the user is composing a word there, waits for its end. */
function insertIntoOpenBox(addToDraft: (boxDraft: Draft) => Draft): void {
  pendingInsertions.push(addToDraft);
  runAfterComposition(questionBox.current, applyInsertions);
}

function applyInsertions(): void {
  const all = draftWithInsertions();
  pendingInsertions = [];
  draft.value = all;
}

/** Returns the draft as it will be after the waiting changes. */
const draftWithInsertions = (): Draft =>
  pendingInsertions.reduce((boxDraft, addToDraft) => addToDraft(boxDraft), draft.value);
