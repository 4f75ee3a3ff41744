// The conversation's text. It follows the answer that is being written, unless the user has turned back from its end or
// selected words. Going to the end makes it follow again.
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Action } from '../frame/action.tsx';
import type { Conversation } from './conversation.ts';
import { sendQuestion } from './draft.ts';
import { TurnArticle } from './turn.tsx';

const EXAMPLE_QUESTIONS = ['民法典对违约金过高怎么规定？', '查一查逾期付款的类案'];
/** So near to its end, the conversation follows the answer. */
const NEAR_END_PX = 80;

export function Paper({ conversation }: { readonly conversation: Conversation }) {
  const paper = useRef<HTMLDivElement>(null);
  const drawnTurnCount = useRef(0);
  const isFollowing = useRef(true);
  /** By a pressed mouse, while more was written. */
  const isPausedByMouse = useRef(false);
  /** How far down the text stood, and how far it could. */
  const lastPosition = useRef({ top: 0, lowest: 0 });
  const { turns } = conversation;
  const handleScroll = () => {
    // The last scrolling is told after another conversation has taken the place.
    if (!paper.current) return;
    const { top, lowest } = lastPosition.current;
    lastPosition.current = scrollPositionOf(paper.current);
    // The smallest step up turns back. A text that has got shorter, or more room for it, also moves it up.
    if (lastPosition.current.top < top && lastPosition.current.lowest >= lowest) isFollowing.current = false;
    // Whoever selects words down to the end has the mouse pressed outside. On the scroll bar it counts as inside.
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
    // A new question is shown wherever the user was reading.
    if (turns.length > drawnTurnCount.current) isFollowing.current = true;
    drawnTurnCount.current = turns.length;
    followEnd();
  });
  useLayoutEffect(() => {
    // The agent's cards take their room from the conversation's end, as does a smaller window.
    const observer = new ResizeObserver(followEnd);
    observer.observe(paper.current!);
    // Files and sources come below an answer that has ended, too. What the user opens in the text stays in its place.
    const contentObserver = new ResizeObserver(() => {
      if (!paper.current!.matches(':focus-within')) followEnd();
    });
    contentObserver.observe(paper.current!.lastElementChild!);
    // The mouse may be released beside the text, which still counts as pressed at that moment.
    const handleRelease = () =>
      requestAnimationFrame(() => {
        if (paper.current && isPausedByMouse.current) followEnd();
      });
    const handleSelection = () => {
      const { top, lowest } = lastPosition.current;
      if (hasSelectedWords(paper.current!)) isFollowing.current = false;
      // Nothing is selected any more, and he hasn't turned back.
      else if (lowest - top < 1 && isNearEnd(paper.current!)) {
        isFollowing.current = true;
        // The answer may have ended meanwhile. A click into the text moves nothing under the mouse.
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

/** The browser does so where the text above a reader changes. Near the end that would seem to be a step of his. */
function updateScrollAnchoring(paper: HTMLElement): void {
  paper.style.overflowAnchor = isNearEnd(paper) ? 'none' : 'auto';
}

function hasSelectedWords(paper: HTMLElement): boolean {
  const selection = getSelection()!;
  return !selection.isCollapsed && selection.containsNode(paper, true);
}
