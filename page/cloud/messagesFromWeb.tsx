import { useState } from 'preact/hooks';
import { Action } from '../common/action.tsx';
import { Answer } from '../conversation/answer.tsx';
import type { TurnProps } from '../conversation/turn.tsx';
import { messagesAfter } from './webMessages.ts';

const INITIAL_COUNT = 50;

/** Shows messages that were written on the web after this turn. At first only the last ones: there may be thousands. */
export function MessagesFromWeb({ turn }: TurnProps) {
  const [limit, setLimit] = useState(INITIAL_COUNT);
  const messages = messagesAfter(turn);
  const hiddenCount = Math.max(messages.length - limit, 0);
  return (
    <>
      {hiddenCount > 0 && (
        <p class="remark">
          <Action run={async () => setLimit(4 * limit)}>更早的 {hiddenCount} 条来自网页端的消息</Action>
        </p>
      )}
      {messages.slice(hiddenCount).map(({ messageId, role, content }) => (
        <section key={messageId} class="from-web">
          <small>{role === 'user' ? '来自网页端' : '来自网页端的回答'}</small>
          {role === 'user' ? <p>{content}</p> : <Answer text={content} />}
        </section>
      ))}
    </>
  );
}
