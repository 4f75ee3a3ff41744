// The question that is being written, with all that goes with it. Each conversation has its own, which outlasts the
// window.
import { effect, signal } from '@preact/signals';
import { cutText, isBlank, toOneLine } from '../../../src/services/dsh/text.ts';
import {
  DISPLAY_NAME_MAX_LENGTH,
  WORKSPACE_ATTACH_ANEW,
} from '../../../src/services/dsh/workspaceResourceRef.ts';
import { desk, toldIn } from '../desk.ts';
import { idOf } from '../files/ownVersions.ts';
import { forgetWriting } from '../frame/undo.ts';
import { afterWord } from '../frame/word.ts';
import { notifyFailure } from '../notices.ts';
import { pause } from '../pause.ts';
import { isLeft } from '../workspace/workspaces.ts';
import { waitForFiles } from './attaching.ts';
import { type Conversation, NOT_SENT } from './conversation.ts';
import { type Conversations, sendAllKept } from './conversations.ts';
import { BEHIND_ALL, type Draft, EMPTY, inOrder, joined } from './joinedDrafts.ts';
import type { AttachedFile } from './question.ts';
import { questionBox, showInField } from './questionField.ts';

const KEPT_AFTER_MS = 1000;

export const draft = signal(EMPTY);
/** False while what was kept of it is on its way. Whoever wrote or sent before that would do it with two at once. */
export const isDraftRead = signal(true);

/** Whose draft it is. */
let owner: Conversation | null = null;
/** What comes into the box while a word is being put together there. */
let arriving: ((inBox: Draft) => Draft)[] = [];
let timer = 0;
/**
 * Questions for an agent that may have to start first, and answers that are being written on its cards. What doesn't reach
 * it comes to the question box, also after the window has gone.
 */
const onWay = new Map<object, OnWay>();

interface OnWay {
  readonly conversation: Conversation;
  readonly written: Draft;
  /** In which it was written. With its first question a conversation gets a box of its own. */
  readonly from: Box;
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

draft.subscribe(keepSoon);

effect(() => showInField(draft.value.text, !isDraftRead.value));

// An application that quits hides its window, and ends without closing it.
addEventListener('blur', keepDrafts);
addEventListener('beforeunload', () => {
  void keepDrafts();
  sendAllKept();
});

/** Whoever writes without a pause has it kept, too. */
function keepSoon(): void {
  timer ||= setTimeout(keepDrafts, KEPT_AFTER_MS);
}

/** For a user who signs out: what didn't reach the agent stands in the question box when he is back. */
export async function takeBackDrafts(): Promise<void> {
  const asked = new Set([...onWay.values()].map(({ conversation }) => conversation));
  await Promise.all([...asked].map((conversation) => conversation.withdrawFromHost()));
  // What comes back is put into its box right afterwards.
  await pause(0);
  await puttingBack;
  await Promise.all([keepDrafts(), ...[...asked].map((conversation) => keep(boxOf(conversation)))]);
}

export async function keepDrafts(): Promise<void> {
  clearTimeout(timer);
  timer = 0;
  const boxes = [...onWay.values()].flatMap(({ conversation, from }) => [from, boxOf(conversation)]);
  if (owner) boxes.push(boxOf(owner));
  await Promise.all(boxes.map(keep));
}

/** With what may still come back to it. A question that the host has is kept with its conversation. */
async function keep(box: Box): Promise<void> {
  if (isOpen(box) && !isDraftRead.value) return;
  const { conversations, id } = box;
  const comingBack = [...onWay.values()].flatMap(({ conversation, written }) => {
    const isGone = conversation.isDeleted || conversation.isAtHost(written);
    return !isGone && isSame(boxOf(conversation), box) ? written : [];
  });
  const inBox = isOpen(box) ? withArriving() : (conversations.leftDrafts.get(id) ?? EMPTY);
  // What is kept beside it is on its way, and must not be read back from there.
  if (!isOpen(box)) conversations.leftDrafts.set(id, inBox);
  const all = [...comingBack, inBox].reduce(joined);
  await conversations.keepDraft(id, all === EMPTY ? null : all).catch(notifyFailure);
}

export const isOnWay = (asked: Draft): boolean => onWay.has(asked);

const isSame = (one: Box, other: Box): boolean =>
  one.conversations === other.conversations && one.id === other.id;

export const isSameBox = (one: Conversation, other: Conversation): boolean =>
  isSame(boxOf(one), boxOf(other));

const isOpen = (box: Box): boolean => owner !== null && isSame(boxOf(owner), box);

export function noteOnCard(card: object, conversation: Conversation, text: string): void {
  if (isBlank(text)) onWay.delete(card);
  else onWay.set(card, { conversation, written: { ...EMPTY, text }, from: boxOf(conversation) });
  keepSoon();
}

/** What was written on a card that goes without having been answered stands in the question box then. */
export function endCard(card: object, isAnswered: boolean): void {
  const left = onWay.get(card);
  if (!left) return;
  onWay.delete(card);
  if (!isAnswered && !left.conversation.isDeleted) void putBackInTurn(left.conversation, left.written);
  keepSoon();
}

/** Puts away that of the conversation before, and takes out this one's. */
export async function openDraft(conversation: Conversation): Promise<void> {
  takeIn();
  void keepDrafts();
  const { value: left } = draft;
  const leaver = owner;
  owner = conversation;
  draft.value = EMPTY;
  forgetWriting(questionBox.current);
  if (leaver && isDraftRead.value) leaver.conversations.leftDrafts.set(boxOf(leaver).id, left);
  else if (leaver && left !== EMPTY) void putBackInTurn(leaver, left);
  isDraftRead.value = false;
  try {
    await puttingBack;
    const box = boxOf(conversation);
    const known = await draftIn(box);
    if (owner !== conversation) return;
    const { conversations } = conversation;
    conversations.leftDrafts.delete(box.id);
    if (known.sessionId && !conversations.find(known.sessionId)) conversation.takeUp(known.sessionId);
    // A file may have been attached meanwhile, or a question have come back.
    draft.value = joined(known, draft.value);
  } finally {
    if (owner === conversation) isDraftRead.value = true;
  }
}

/** Of a box that isn't open yet. With what the user has left there, the cache has what was on its way then. */
const draftIn = async ({ conversations, id }: Box): Promise<Draft> =>
  conversations.leftDrafts.get(id) ?? (await conversations.readDraft(id)) ?? EMPTY;

/** For a conversation that is being opened. */
export const draftOf = (conversation: Conversation): Promise<Draft> => draftIn(boxOf(conversation));

/** Of a workspace that lists no conversation: in its question box, or in a question that may still come back to it. */
export async function hasText(conversations: Conversations): Promise<boolean> {
  const mayComeBack = onWay.values().some((asked) => asked.conversation.conversations === conversations);
  await puttingBack;
  return mayComeBack || !isBlank((await draftIn({ conversations, id: null })).text);
}

export function changeDraft(changes: Partial<Draft>): void {
  draft.value = { ...draft.value, ...changes };
}

export function detachFile(fileId: string): void {
  const { files, refusal = '' } = draft.value;
  const detached = files.find(({ id }) => id === fileId);
  const left = files.filter((file) => file !== detached);
  const others = detached ? refusal.replace(nameInRefusal(detached), '') : refusal;
  // Of those that have changed, the user still has to look at the others.
  const isForOthers =
    others.endsWith(WORKSPACE_ATTACH_ANEW) && left.some((file) => others.includes(nameInRefusal(file)));
  changeDraft({ files: left, refusal: isForOthers ? others : undefined });
}

/** As the host tells it. */
const nameInRefusal = ({ name }: AttachedFile): string =>
  `《${cutText(toOneLine(name), DISPLAY_NAME_MAX_LENGTH)}》`;

/** The user may be in another conversation by now. */
export async function putInBox(
  conversation: Conversation,
  file: AttachedFile,
  sessionId?: string,
): Promise<void> {
  if (conversation.isDeleted) return;
  if (!isOpen(boxOf(conversation))) {
    await putBackInTurn(conversation, { ...EMPTY, files: [file], sessionId });
    return;
  }
  if (sessionId) {
    owner?.takeUp(sessionId);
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
  draft.value = EMPTY;
  await sendQuestion(owner, { ...value, refusal: undefined }, waitForFiles);
}

/** What is refused stands in the question box then, with the reason, to be sent once more. */
export async function sendQuestion(
  conversation: Conversation,
  written: Draft,
  untilComplete: typeof waitForFiles = async () => {},
): Promise<void> {
  const asked = { ...written, sentAs: crypto.randomUUID() };
  const place = ++questionsSent;
  const from = boxOf(conversation);
  onWay.set(asked, { conversation, written: asked, from });
  void keepDrafts();
  try {
    await conversation.ask(asked, untilComplete(asked, conversation)).finally(() => onWay.delete(asked));
  } catch (error) {
    if (conversation.isDeleted) throw error;
    const { message: refusal } = error as Error;
    // What has changed may lie in a folder that nobody watches. Once it is in view, it can be attached anew.
    if (refusal.endsWith(WORKSPACE_ATTACH_ANEW)) void desk.value.files?.rescan().catch(notifyFailure);
    await putBackInTurn(conversation, { ...asked, refusal }, place);
    // Whoever is about to leave the box doesn't see the reason there.
    const { workspaceId } = conversation.conversations;
    if (!isOpen(boxOf(conversation)) || isLeft(workspaceId))
      throw Object.assign(error as Error, { told: toldIn(workspaceId, refusal, NOT_SENT) });
  } finally {
    // Others that come back with it stand neither on their way nor in the box until then.
    await puttingBack;
    void keepDrafts();
    for (const box of [from, boxOf(conversation)]) void keep(box);
  }
}

/** For a conversation whose only question came back. What was written in its box goes to that of all new ones. */
export async function unlist(conversation: Conversation): Promise<void> {
  const { id, conversations } = conversation;
  if (id === null) return;
  // At once, with its box: the user may go on writing there, or leave it.
  const unlisted = conversations.takeOffList(id);
  const isOpenHere = owner === conversation;
  const left = conversations.leftDrafts.get(isOpenHere ? null : id) ?? EMPTY;
  for (const [asked, other] of onWay)
    if (other.conversation === conversation) onWay.set(asked, { ...other, from: boxOf(conversation) });
  if (isOpenHere) conversations.leftDrafts.delete(null);
  if (left !== EMPTY) void putBackInTurn(conversation, left, BEHIND_ALL);
  await unlisted;
  await conversations.remove(id);
}

let puttingBack = Promise.resolve();
let questionsSent = 0;

/** Several may come back at once. What was no question yet stands first. */
function putBackInTurn(conversation: Conversation, asked: Draft, place = 0): Promise<void> {
  const add = (inBox: Draft) => inOrder(asked, place, inBox);
  if (isOpen(boxOf(conversation))) bringIn(add);
  else puttingBack = puttingBack.then(() => putBack(conversation, add)).catch(notifyFailure);
  return puttingBack;
}

/** The user may be in another conversation by now. */
async function putBack(conversation: Conversation, add: (inBox: Draft) => Draft): Promise<void> {
  const box = boxOf(conversation);
  if (isOpen(box)) return bringIn(add);
  box.conversations.leftDrafts.set(box.id, add(await draftIn(box)));
  // With the others that come back by now: they stand nowhere else.
  void puttingBack.then(() => keep(box));
}

/** Into the open box. Another text there would break up a word that is being put together. */
function bringIn(add: (inBox: Draft) => Draft): void {
  arriving.push(add);
  afterWord(questionBox.current, takeIn);
}

function takeIn(): void {
  const all = withArriving();
  arriving = [];
  draft.value = all;
}

/** Kept as if it stood there already. */
const withArriving = (): Draft => arriving.reduce((inBox, add) => add(inBox), draft.value);
