// The open conversation: its turns, and below them the place for the next question.
import type { CaseFiles } from '../caseFiles.ts';
import { type AttachedFile, Conversation, type ShownTurn } from '../conversation.ts';
import type { Conversations } from '../conversations.ts';
import { h } from '../dom.ts';
import { attempt, notifyFailure } from '../notices.ts';
import { composer } from './composer.ts';
import { acceptFiles } from './dropTarget.ts';
import { type TurnElement, turnElement } from './turn.ts';

/**
 * Keeps one current conversation and draws its turns into elements that are reused by index.
 * Changes that the conversation reports are gathered into one redraw for the next animation frame.
 * Questions from the composer, the starter buttons and a turn's retry button all go through ask.
 * Opening another conversation swaps the object and empties the elements before the next drawing.
 */
const STARTERS = ['合同约定的违约金过高，怎么主张调整？', '对方逾期付款，发函前要准备哪些证据？'];
/** So near to its end, the conversation follows the answer. */
const NEAR_END_PX = 80;

export interface ChatOptions {
  readonly conversations: Conversations;
  /** Where dropped files go; null while there is no workspace. */
  readonly files: CaseFiles | null;
  /** The list of conversations has another order, or one more. */
  onListChange(): void;
}

export function chat({ conversations, files, onListChange }: ChatOptions) {
  let conversation = start(null);
  let turnElements: TurnElement[] = [];
  let isDrawing = false;
  const turns = h('div', { className: 'turns' });
  const welcome = h('div', { className: 'welcome' }, h('h1', {}, '从哪里开始？'), ...STARTERS.map(starter));
  const input = composer({ send: ask, stop: () => conversation.stop() });
  const paper = h('div', { className: 'paper' }, welcome, turns);
  const element = h('section', { className: 'chat', ariaLabel: '对话' }, paper, input.element);
  // Key events bubble up from the composer, so Escape also works while the user is typing there.
  element.onkeydown = ({ key }) => {
    if (key === 'Escape' && conversation.isAnswering) void attempt(() => conversation.stop());
  };

  function start(id: string | null): Conversation {
    const next: Conversation = new Conversation(id, conversations, {
      // A conversation that has been replaced may still report changes. The comparison drops them,
      // so they cause no redraw.
      onChange: () => next === conversation && drawSoon(),
      onFailure: notifyFailure,
    });
    return next;
  }

  function starter(question: string): HTMLElement {
    return h('button', { type: 'button', onclick: () => attempt(() => ask(question)) }, question);
  }

  if (files)
    acceptFiles(element, async (dropped) => {
      // The session is settled before the first file is attached to it. The files then go one
      // after another and keep their order; if one fails, those before it stay attached and the
      // rest are not tried.
      const sessionId = await conversation.session();
      for (const file of dropped) input.attach(await files.attachTo(sessionId, file));
    });

  async function ask(text: string, attached: readonly AttachedFile[] = []): Promise<void> {
    const asked = conversation.ask(text, attached);
    // Scrolled before the answer is awaited: the next draw then finds the view at its end and
    // keeps following.
    paper.scrollTop = paper.scrollHeight;
    await asked;
    onListChange();
  }

  /** At most once for each picture on the screen. */
  function drawSoon(): void {
    if (isDrawing) return;
    isDrawing = true;
    requestAnimationFrame(() => {
      isDrawing = false;
      draw();
    });
  }

  function draw(): void {
    // Measured before the turns are updated, because new text raises scrollHeight. With 2000 high,
    // 600 visible and scrollTop 1350, 50 px are left and the view follows; at scrollTop 1300 it is
    // 100, and the view stays where the reader put it.
    const isAtEnd = paper.scrollHeight - paper.scrollTop - paper.clientHeight < NEAR_END_PX;
    const shown = conversation.turns();
    for (const [index, turn] of shown.entries()) {
      turnElements[index] ??= addTurn();
      turnElements[index].update(turn);
    }
    // Cuts off the elements beyond the last turn: with three elements and two turns, splice(2)
    // takes out the third.
    for (const { element } of turnElements.splice(shown.length)) element.remove();
    welcome.hidden = shown.length > 0;
    input.showAnswering(conversation.isAnswering);
    if (isAtEnd) paper.scrollTop = paper.scrollHeight;
  }

  function addTurn(): TurnElement {
    const turn = turnElement(({ text, files }: ShownTurn) => attempt(() => ask(text, files)));
    turns.append(turn.element);
    return turn;
  }

  draw();
  return {
    element,
    openId: () => conversation.id,
    attach: input.attach,
    close: () => conversation.close(),
    /** Null begins a new one. */
    async open(id: string | null): Promise<void> {
      conversation.close();
      conversation = start(id);
      // The array and the children of turns must be emptied together, or draw would go on updating
      // elements that are no longer on the page.
      turnElements = [];
      turns.replaceChildren();
      draw();
      input.leaveSession();
      await conversation.open();
    },
  };
}
