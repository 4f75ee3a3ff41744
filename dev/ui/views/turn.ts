// One question and its answer, written as it arrives: what the agent thinks and does, then the answer, then how it
// ended.
import type { DshTurnView } from '../../../src/services/dsh/messageProjection.ts';
import { DSH_RUNTIME_FAILURE_COPY } from '../../../src/services/dsh/runtimeFailureCopy.ts';
import type { ShownTurn } from '../conversation.ts';
import { h } from '../dom.ts';
import { wordsForTurnFailure } from '../failures.ts';

/**
 * Builds the elements of one turn once and writes the current state into them at each update.
 * Since updates can come with every frame of a streaming answer, text is written only where it
 * differs. Parts without content are hidden. The turn's view may be null; its status and isWaiting
 * then decide together whether progress, an ending or neither is shown.
 */
type Step = DshTurnView['traceTimeline'][number];

export interface TurnElement {
  readonly element: HTMLElement;
  update(turn: ShownTurn): void;
}

export function turnElement(askAgain: (turn: ShownTurn) => void): TurnElement {
  // Has no value until the first update, which must come before retry can be used. The button
  // reads it at the click, so it passes on the latest turn.
  let shown: ShownTurn;
  const question = h('h2');
  const files = h('p', { className: 'remark' });
  const progress = h('summary');
  const thinking = h('p');
  const steps = h('ol');
  const work = h('details', { className: 'work' }, progress, thinking, steps);
  const answer = h('div', { className: 'answer' });
  const sources = h('ol');
  const citations = h('details', { className: 'citations' }, h('summary', {}, '引用依据'), sources);
  const notices = h('p', { className: 'remark' });
  const end = h('span');
  const retry = h('button', { type: 'button', onclick: () => askAgain(shown) }, '重新生成');
  const ending = h('p', { className: 'ending' }, end, retry);
  // Once the user has opened or closed it, it stays that way.
  let opensItself = true;
  progress.onclick = () => {
    opensItself = false;
  };

  return {
    element: h('article', {}, question, files, work, answer, citations, notices, ending),
    update(turn) {
      shown = turn;
      const { view } = turn;
      const isStreaming = view?.status === 'streaming';
      write(question, turn.text);
      write(files, turn.files.map(({ name }) => `《${name}》`).join(' '));
      // Shows the current phase while work goes on, and afterwards how long the thinking took. An
      // empty summary is hidden.
      write(progress, isStreaming || turn.isWaiting ? (view?.phaseSummary ?? '正在准备…') : summaryOf(view));
      if (isStreaming || turn.isWaiting) progress.dataset['mood'] = 'busy';
      else delete progress.dataset['mood'];
      // Open while the agent thinks, folded as soon as the answer starts or the streaming ends,
      // unless the user has taken over.
      if (opensItself) work.open = isStreaming && !view.answerStarted;
      write(thinking, view?.thinkingText ?? '');
      steps.replaceChildren(...(view?.traceTimeline ?? []).map(stepRow));
      writeParagraphs(answer, view?.answerText ?? '');
      // Sources must be both released and present; an empty list gets no heading.
      citations.hidden = !view?.citationsRevealed || view.citations.length === 0;
      if (!citations.hidden)
        sources.replaceChildren(...view!.citations.map(({ document_title }) => h('li', {}, document_title)));
      // Missing notices drop out before joining, so a single one has no stray line break and none
      // at all hides the paragraph.
      write(notices, [view?.citationGateNotice, view?.noEvidenceNotice].filter(Boolean).join('\n'));
      write(end, endOf(turn));
      // Hides the retry button along with the words, so it appears just for turns that have
      // something to say about their end.
      ending.hidden = !end.textContent;
    },
  };
}

function write(element: HTMLElement, text: string): void {
  // Setting textContent replaces the text node even if the words are the same, which would undo
  // the user's selection.
  if (element.textContent !== text) element.textContent = text;
  element.hidden = !text;
}

/** Only what has grown is written again. */
function writeParagraphs(element: HTMLElement, text: string): void {
  // When "a", blank line, "b" grows by "c", the first two paragraphs are left untouched and one is
  // added. Several blank lines count as one border.
  const paragraphs = text.split(/\n{2,}/);
  for (const [index, paragraph] of paragraphs.entries())
    write((element.children[index] as HTMLElement | undefined) ?? element.appendChild(h('p')), paragraph);
  // Removes paragraphs left over when the text has become shorter.
  while (element.children.length > paragraphs.length) element.lastElementChild!.remove();
}

function summaryOf(view: DshTurnView | null): string {
  if (!view || (!view.thinkingText && view.traceTimeline.length === 0)) return '';
  // A missing time counts as 0. 12400 ms give 12 seconds; 400 ms round to 0, and the plain label
  // is used.
  const seconds = Math.round((view.thinkingElapsedMs ?? 0) / 1000);
  return seconds > 0 ? `思考了 ${seconds} 秒` : '思考过程';
}

function stepRow({ title, summary, status, durationMs }: Step): HTMLElement {
  const row = h('li', {}, h('b', {}, title), h('span', {}, summary), h('time', {}, secondsOf(durationMs)));
  row.dataset['mood'] = { running: 'busy', done: 'good', failed: 'bad' }[status];
  return row;
}

function secondsOf(durationMs: number | null): string {
  // Null means no duration is known and leaves the cell empty; 1500 ms become "1.5 秒".
  return durationMs === null ? '' : `${(durationMs / 1000).toFixed(1)} 秒`;
}

function endOf({ view, isWaiting }: ShownTurn): string {
  // Without a view the turn is either still waiting, which is no ending, or was broken off.
  if (!view) return isWaiting ? '' : DSH_RUNTIME_FAILURE_COPY['turn-interrupted'].userCopy;
  if (view.status === 'failed') return wordsForTurnFailure(view.failureMessage);
  return view.status === 'cancelled' ? view.phaseSummary : '';
}
