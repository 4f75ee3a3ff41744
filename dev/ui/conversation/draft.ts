// The question that is being written, with all that goes with it. Each conversation has its own, which outlasts the
// window.
import { effect, signal } from '@preact/signals';
import { createRef } from 'preact';
import { isBlank } from '../../../src/services/dsh/text.ts';
import type { CaseFile } from '../files/caseFiles.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
import { notifyFailure } from '../notices.ts';
import { showConversation } from '../tabs.ts';
import type { AttachedFile, Conversation } from './conversation.ts';
import type { PromptChoices } from './prompt.ts';

export interface Draft {
  readonly text: string;
  readonly files: readonly AttachedFile[];
  /** Made in the question box's menu, for this question only. */
  readonly choices?: PromptChoices;
  /** Of the instruction from the web that it repeats. */
  readonly taskId?: string;
  /** Of the conversation into which files were dropped. A new one isn't found again by anything else. */
  readonly sessionId?: string;
  /** Why it came back instead of being answered, in words for the user. */
  readonly refusal?: string;
}

const EMPTY: Draft = { text: '', files: [], choices: {} };
const KEPT_AFTER_MS = 1000;

export const draft = signal(EMPTY);
/** False while what was kept of it is on its way. Whoever wrote or sent before that would do it with two at once. */
export const isDraftRead = signal(true);
export const questionBox = createRef<HTMLTextAreaElement>();

/** Whose draft it is. */
let owner: Conversation | null = null;
let timer = 0;
/** What the cache holds of it, and under which conversation: null for any that isn't in the list yet. */
let kept = EMPTY;
let keptUnder: string | null = null;
/** Questions that were sent, for an agent that may have to start first. The window may go before that. */
const onWay = new Map<Draft, Conversation>();
/** What else stood in the boxes that the user has left since. */
const leftDrafts = new Map<string, Draft>();
/** Answers that are being written on the agent's cards. A card may go before that, and so may the window. */
const onCards = new Map<object, { readonly conversation: Conversation; readonly written: Draft }>();

effect(() => {
  if (isDraftRead.value && draft.value !== kept) keepSoon();
});

// Without waiting for the page to be drawn: somebody may write faster than that, and would write into a text that is no
// longer the draft's.
effect(() => {
  const { text } = draft.value;
  const isReadOnly = !isDraftRead.value;
  const box = questionBox.current;
  if (!box) return;
  if (box.value !== text) box.value = text;
  box.readOnly = isReadOnly;
});

// An application that quits hides its window, and ends without closing it.
addEventListener('blur', keepDraft);
addEventListener('beforeunload', () => {
  void keepDraft();
  const elsewhere = [...onWay].filter(([, conversation]) => !isAtBox(conversation));
  for (const [place, questions] of Map.groupBy(elsewhere, ([, conversation]) => placeOf(conversation))) {
    const unsent = questions.map(([question]) => question);
    const [[, conversation]] = questions as [[Draft, Conversation]];
    const all = [...unsent, leftDrafts.get(place) ?? EMPTY].reduce(joined);
    void conversation.conversations.keepDraft(listedIdOf(conversation), all);
  }
});

function keepSoon(): void {
  clearTimeout(timer);
  timer = setTimeout(keepDraft, KEPT_AFTER_MS);
}

/** With all that was written here and may still come back. */
export function keepDraft(): Promise<void> {
  const unsent = [...onWay.keys()].filter((question) => isAtBox(onWay.get(question)!));
  const unanswered = [...onCards.values()].filter(
    ({ conversation }) => !conversation.isDeleted && isAtBox(conversation),
  );
  return keep([...unsent, ...unanswered.map(({ written }) => written), draft.value].reduce(joined));
}

export function noteOnCard(card: object, conversation: Conversation, text: string): void {
  if (isBlank(text)) onCards.delete(card);
  else onCards.set(card, { conversation, written: { ...EMPTY, text } });
  keepSoon();
}

/** What was written on a card that goes without having been answered stands in the question box then. */
export function endCard(card: object, isAnswered: boolean): void {
  const left = onCards.get(card);
  if (!left) return;
  onCards.delete(card);
  if (!isAnswered && !left.conversation.isDeleted) void putBackInTurn(left.conversation, left.written);
  keepSoon();
}

async function keep(next: Draft): Promise<void> {
  clearTimeout(timer);
  if (!owner || !isDraftRead.value || next === kept) return;
  const { conversations } = owner;
  const id = listedIdOf(owner);
  const writes = id === keptUnder ? [] : [conversations.keepDraft(keptUnder, null)];
  kept = next;
  keptUnder = id;
  writes.push(conversations.keepDraft(id, kept === EMPTY ? null : kept));
  await Promise.all(writes).catch(notifyFailure);
}

/** All of a workspace that aren't in the list yet share one question box. */
function isAtBox(conversation: Conversation): boolean {
  return (
    owner?.conversations === conversation.conversations && listedIdOf(owner) === listedIdOf(conversation)
  );
}

/** Puts away that of the conversation before, and takes out this one's. */
export async function openDraft(conversation: Conversation): Promise<void> {
  const [before, left] = [owner, draft.value];
  const putAway = keep(left);
  const isLeftUnread = !isDraftRead.value;
  if (before && !isLeftUnread) leftDrafts.set(placeOf(before), left);
  owner = conversation;
  keptUnder = listedIdOf(conversation);
  kept = EMPTY;
  draft.value = EMPTY;
  isDraftRead.value = false;
  if (before && isLeftUnread && left !== EMPTY) void putBackInTurn(before, left);
  try {
    // They may lie in the same place.
    await Promise.all([putAway, puttingBack]);
    const known = await conversation.conversations.readDraft(listedIdOf(conversation));
    if (!known || owner !== conversation) return;
    if (known.sessionId && !conversation.conversations.find(known.sessionId))
      conversation.takeUp(known.sessionId);
    kept = known;
    // A file may have been attached meanwhile, or a question have come back.
    draft.value = joined(known, draft.value);
  } finally {
    if (owner === conversation) isDraftRead.value = true;
  }
}

/** Nobody finds the way back to another one. */
const listedIdOf = ({ id, conversations }: Conversation): string | null => conversations.find(id)?.id ?? null;

const placeOf = (conversation: Conversation): string =>
  `${conversation.conversations.workspaceId}/${listedIdOf(conversation)}`;

export function changeDraft(changes: Partial<Draft>): void {
  draft.value = { ...draft.value, ...changes };
}

/** In place of the same file attached before, which may have been another version. */
export function attachFile(file: AttachableFile): void {
  turnToQuestion();
  const attached = sendableFile(file);
  const others = draft.value.files.filter(({ id }) => id !== file.id);
  changeDraft({ files: [...others, attached] });
}

export function detachFile(fileId: string): void {
  changeDraft({ files: draft.value.files.filter(({ id }) => id !== fileId) });
}

type AttachableFile = AttachedFile & Pick<CaseFile, 'capability'>;

/** The host refuses pictures with a question. The agent reads them by itself, once it knows of them. */
function sendableFile(file: AttachableFile): AttachedFile {
  if (file.capability.preview_kind === 'image')
    throw new Error(`图片不能附在问题上。在问题里写上《${file.name}》，助手就会去读`);
  return attachedFile(file);
}

/** The agent may have had to start first, and the user may be in another conversation by now. */
export async function attachDropped(
  conversation: Conversation,
  sessionId: string,
  file: AttachableFile,
): Promise<void> {
  if (isAtBox(conversation)) {
    owner?.takeUp(sessionId);
    changeDraft({ sessionId });
    attachFile(file);
  } else await putBackInTurn(conversation, { ...EMPTY, files: [sendableFile(file)], sessionId });
}

export function turnToQuestion(): void {
  showConversation();
  focusWhenDrawn(questionBox);
}

export async function sendDraft(conversation: Conversation): Promise<void> {
  const { value } = draft;
  if (isBlank(value.text)) return;
  draft.value = EMPTY;
  await sendQuestion(conversation, { ...value, refusal: undefined });
}

/** What is refused stands in the question box then, with the reason, to be sent once more. */
export async function sendQuestion(conversation: Conversation, asked: Draft): Promise<void> {
  onWay.set(asked, conversation);
  keepSoon();
  try {
    await conversation.ask(asked);
    onWay.delete(asked);
  } catch (error) {
    onWay.delete(asked);
    if (conversation.isDeleted) throw error;
    await putBackInTurn(conversation, { ...asked, refusal: (error as Error).message });
    if (!isAtBox(conversation)) throw error;
  } finally {
    keepSoon();
  }
}

let puttingBack = Promise.resolve();

/** Several may come back at once. */
function putBackInTurn(conversation: Conversation, asked: Draft): Promise<void> {
  puttingBack = puttingBack.then(() => putBack(conversation, asked)).catch(notifyFailure);
  return puttingBack;
}

/** The user may be in another conversation by now. */
async function putBack(conversation: Conversation, asked: Draft): Promise<void> {
  if (isAtBox(conversation)) {
    draft.value = joined(asked, draft.value);
    return;
  }
  const { conversations } = conversation;
  const id = listedIdOf(conversation);
  const all = joined(asked, (await conversations.readDraft(id)) ?? EMPTY);
  leftDrafts.set(placeOf(conversation), all);
  await conversations.keepDraft(id, all);
}

/** Nothing that was written is lost where two drafts meet. */
function joined(first: Draft, second: Draft): Draft {
  if (second === EMPTY) return first;
  const others = second.files.filter(({ id }) => !first.files.some((file) => file.id === id));
  return {
    text: [first.text, second.text].filter(Boolean).join('\n\n'),
    files: [...first.files, ...others],
    choices: { ...first.choices, ...second.choices },
    sessionId: first.sessionId ?? second.sessionId,
    refusal: first.refusal ?? second.refusal,
  };
}

/** What is kept of a file with its question. */
export function attachedFile(file: AttachedFile): AttachedFile {
  const { id, workspace_id, name, area, content_hash, truncationLimit } = file;
  return { id, workspace_id, name, area, content_hash, truncationLimit };
}
