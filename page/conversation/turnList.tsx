// The text of the conversation, which scrolls along while an answer is written. This stops when the user scrolls up or
// selects text, and starts again when he returns to the end.
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Action } from '../common/action.tsx';
import type { Conversation } from './conversation.ts';
import { sendQuestion } from './draft.ts';
import { TurnArticle } from './turn.tsx';

const EXAMPLE_QUESTIONS = ['民法典对违约金过高怎么规定？', '查一查逾期付款的类案'];
/** If the text is scrolled this close to its end, it scrolls along with the answer. */
const NEAR_END_PX = 80;

export function TurnList({ conversation }: { readonly conversation: Conversation }) {
  const paper = useRef<HTMLDivElement>(null);
  const drawnTurnCount = useRef(0);
  const isFollowing = useRef(true);
  /** True if the text hasn't scrolled along because the mouse button was pressed. */
  const isPausedByMouse = useRef(false);
  /** The last scroll position, and the lowest possible one at that time. */
  const lastPosition = useRef({ top: 0, lowest: 0 });
  const { turns } = conversation;
  const handleScroll = () => {
    // The last scroll event may arrive after another conversation has replaced this one.
    if (!paper.current) return;
    const { top, lowest } = lastPosition.current;
    lastPosition.current = scrollPositionOf(paper.current);
    // Stop following if the user scrolls up. `top` also gets smaller if the text gets shorter or its area larger, but
    // then `lowest` gets smaller, too.
    if (lastPosition.current.top < top && lastPosition.current.lowest >= lowest) isFollowing.current = false;
    // True if the user has pressed the mouse button in the text and moved the mouse out of it, to extend a selection.
    // While he drags the scroll bar, the mouse counts as inside.
    const isSelecting = paper.current.matches(':active:not(:hover)');
    if (lastPosition.current.top > top && isNearEnd(paper.current) && !isSelecting)
      isFollowing.current = true;
    updateScrollAnchoring(paper.current);
  };
  const followEnd = () => {
    isPausedByMouse.current = isFollowing.current && paper.current!.matches(':active');
    if (isFollowing.current && !isPausedByMouse.current) {
      paper.current!.scrollTop = paper.current!.scrollHeight;
      lastPosition.current = scrollPositionOf(paper.current!);
    }
    updateScrollAnchoring(paper.current!);
  };
  useLayoutEffect(() => {
    // Scroll to a new question, even if the user was reading further up.
    if (turns.length > drawnTurnCount.current) isFollowing.current = true;
    drawnTurnCount.current = turns.length;
    followEnd();
  });
  useLayoutEffect(() => {
    // Scroll again when the text area changes its size, for example because a card appears below it.
    const observer = new ResizeObserver(followEnd);
    observer.observe(paper.current!);
    // Files and sources may also be added after the end of an answer. But if the user opens something in the text, it
    // must stay where it is.
    const contentObserver = new ResizeObserver(() => {
      if (!paper.current!.matches(':focus-within')) followEnd();
    });
    contentObserver.observe(paper.current!.lastElementChild!);
    // Wait for the next frame: while the mouse button is being released, the text still matches `:active`.
    const handleRelease = () =>
      requestAnimationFrame(() => {
        if (paper.current && isPausedByMouse.current) followEnd();
      });
    const handleSelection = () => {
      const { top, lowest } = lastPosition.current;
      if (hasSelectedWords(paper.current!)) isFollowing.current = false;
      // The user has cleared his selection and hasn't scrolled up, so follow the answer again.
      else if (lowest - top < 1 && isNearEnd(paper.current!)) {
        isFollowing.current = true;
        // Scroll now, because the answer may have ended meanwhile. But if the user has clicked in the text, don't move
        // it away under the mouse.
        if (!paper.current!.matches(':hover')) followEnd();
      }
    };
    addEventListener('pointerup', handleRelease);
    document.addEventListener('selectionchange', handleSelection);
    return () => {
      observer.disconnect();
      contentObserver.disconnect();
      removeEventListener('pointerup', handleRelease);
      document.removeEventListener('selectionchange', handleSelection);
    };
  }, []);
  return (
    <div class="paper" ref={paper} onScroll={handleScroll}>
      {turns.length === 0 && <ExampleQuestions conversation={conversation} />}
      <div class="turns">
        {turns.map((turn, index) => (
          <TurnArticle key={index} turn={turn} conversation={conversation} />
        ))}
      </div>
    </div>
  );
}

function ExampleQuestions({ conversation }: { readonly conversation: Conversation }) {
  return (
    <div class="welcome">
      <h1>从哪里开始？</h1>
      {EXAMPLE_QUESTIONS.map((text) => (
        <Action key={text} run={() => sendQuestion(conversation, { text, files: [] })}>
          {text}
        </Action>
      ))}
    </div>
  );
}

function scrollPositionOf({ scrollTop, scrollHeight, clientHeight }: HTMLElement) {
  return { top: scrollTop, lowest: scrollHeight - clientHeight };
}

function isNearEnd(paper: HTMLElement): boolean {
  const { top, lowest } = scrollPositionOf(paper);
  return lowest - top < NEAR_END_PX;
}

/**
 * Switches scroll anchoring on or off. With it, the browser scrolls by itself when text above the reader changes. Near
 * the end, this would look as if the user had scrolled.
 */
function updateScrollAnchoring(paper: HTMLElement): void {
  paper.style.overflowAnchor = isNearEnd(paper) ? 'none' : 'auto';
}

function hasSelectedWords(paper: HTMLElement): boolean {
  const selection = getSelection()!;
  return !selection.isCollapsed && selection.containsNode(paper, true);
}
