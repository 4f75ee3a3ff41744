// The conversation's text. It follows the answer that is being written, unless the user has turned back from its end or
// is selecting words.
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Action } from '../frame/action.tsx';
import type { Conversation } from './conversation.ts';
import { sendQuestion } from './draft.ts';
import { TurnArticle } from './turn.tsx';

const STARTERS = ['民法典对违约金过高怎么规定？', '查一查逾期付款的类案'];
/** So near to its end, the conversation follows the answer. */
const NEAR_END_PX = 80;
/** A mouse that is let go over a menu of the system tells of it only with its next movement. */
const RELEASES = ['pointerup', 'pointercancel', 'pointermove'] as const;

export function Paper({ conversation }: { readonly conversation: Conversation }) {
  const paper = useRef<HTMLDivElement>(null);
  const drawnTurns = useRef(0);
  const isFollowing = useRef(true);
  /** The mouse, on the text. */
  const isPressed = useRef(false);
  /** Words of the text, since the last question. */
  const isSelected = useRef(false);
  /** More was written meanwhile. */
  const isHeldBack = useRef(false);
  const size = useRef('');
  const lastTop = useRef(0);
  const { turns } = conversation;
  const setFollowing = (is: boolean) => {
    isFollowing.current = is;
    // The browser keeps a reader's place where the text above it changes. At the end it would lead away from there.
    paper.current!.style.overflowAnchor = is ? 'none' : 'auto';
  };
  const noteScroll = () => {
    const { scrollTop } = paper.current!;
    // Another size moves the text, too. Nobody has turned away from the end then.
    if (sizeOf(paper.current!) === size.current) {
      // The smallest step up turns back. A text that has got shorter also moves up, but to its very end.
      if (scrollTop < lastTop.current) setFollowing(isNearEnd(paper.current!, 1));
      if (scrollTop > lastTop.current && isNearEnd(paper.current!)) setFollowing(true);
    }
    lastTop.current = scrollTop;
  };
  const followEnd = () => {
    // Whoever has selected words reads on there once the end is out of sight.
    if (isSelected.current && !isPressed.current && !isNearEnd(paper.current!)) setFollowing(false);
    isHeldBack.current = isFollowing.current && (isPressed.current || isSelected.current);
    if (!isFollowing.current || isHeldBack.current) return;
    paper.current!.scrollTop = paper.current!.scrollHeight;
    lastTop.current = paper.current!.scrollTop;
  };
  useLayoutEffect(() => {
    // The browser may not have told of the last step yet.
    noteScroll();
    // A new question is shown wherever the user was reading.
    if (turns.length > drawnTurns.current) {
      setFollowing(true);
      isSelected.current = false;
    }
    drawnTurns.current = turns.length;
    followEnd();
  });
  useLayoutEffect(() => {
    // The agent's cards take their room from the conversation's end, as does a smaller window.
    const observer = new ResizeObserver(() => {
      noteScroll();
      size.current = sizeOf(paper.current!);
      followEnd();
    });
    observer.observe(paper.current!);
    const noteSelection = () => {
      isSelected.current = hasSelectedWords(paper.current!);
      if (isHeldBack.current) followEnd();
    };
    // It may be released beside the text.
    const noteRelease = ({ buttons }: PointerEvent) => {
      isPressed.current &&= buttons > 0;
      if (isHeldBack.current) followEnd();
    };
    document.addEventListener('selectionchange', noteSelection);
    for (const event of RELEASES) addEventListener(event, noteRelease);
    return () => {
      observer.disconnect();
      document.removeEventListener('selectionchange', noteSelection);
      for (const event of RELEASES) removeEventListener(event, noteRelease);
    };
  }, []);
  return (
    <div class="paper" ref={paper} onScroll={noteScroll} onPointerDown={() => (isPressed.current = true)}>
      {turns.length === 0 && <Beginning conversation={conversation} />}
      <div class="turns">
        {turns.map((turn, index) => (
          <TurnArticle key={index} turn={turn} conversation={conversation} />
        ))}
      </div>
    </div>
  );
}

function Beginning({ conversation }: { readonly conversation: Conversation }) {
  return (
    <div class="welcome">
      <h1>从哪里开始？</h1>
      {STARTERS.map((text) => (
        <Action key={text} run={() => sendQuestion(conversation, { text, files: [] })}>
          {text}
        </Action>
      ))}
    </div>
  );
}

const sizeOf = ({ clientWidth, clientHeight }: HTMLElement): string => `${clientWidth}×${clientHeight}`;

function isNearEnd({ scrollHeight, scrollTop, clientHeight }: HTMLElement, limit = NEAR_END_PX): boolean {
  return scrollHeight - scrollTop - clientHeight < limit;
}

function hasSelectedWords(paper: HTMLElement): boolean {
  const selection = getSelection()!;
  return selection.containsNode(paper, true) && selection.toString() !== '';
}
