// The conversation's text. It follows the answer that is being written, unless the user has turned back from its end.
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Action } from '../frame/action.tsx';
import type { Conversation } from './conversation.ts';
import { sendQuestion } from './draft.ts';
import { TurnArticle } from './turn.tsx';

const STARTERS = ['民法典对违约金过高怎么规定？', '查一查逾期付款的类案'];
/** So near to its end, the conversation follows the answer. */
const NEAR_END_PX = 80;

export function Paper({ conversation }: { readonly conversation: Conversation }) {
  const paper = useRef<HTMLDivElement>(null);
  const drawnTurns = useRef(0);
  const isAtEnd = useRef(true);
  const size = useRef('');
  const { turns } = conversation;
  const noteScroll = () => {
    // Another size moves the text, too. Nobody has turned away from the end then.
    if (sizeOf(paper.current!) === size.current)
      isAtEnd.current = distanceToEnd(paper.current!) < NEAR_END_PX;
  };
  const followEnd = () => {
    if (isAtEnd.current) paper.current!.scrollTop = paper.current!.scrollHeight;
  };
  useLayoutEffect(() => {
    // A new question is shown wherever the user was reading.
    isAtEnd.current ||= turns.length > drawnTurns.current;
    followEnd();
    drawnTurns.current = turns.length;
  });
  // The agent's cards take their room from the conversation's end, as does a smaller window.
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => {
      size.current = sizeOf(paper.current!);
      followEnd();
    });
    observer.observe(paper.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <div class="paper" ref={paper} onScroll={noteScroll}>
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

function distanceToEnd({ scrollHeight, scrollTop, clientHeight }: HTMLElement): number {
  return scrollHeight - scrollTop - clientHeight;
}
