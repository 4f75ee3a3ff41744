/*
 * Renders the web messages that belong after a turn; messagesAfter reads a computed signal, so
 * later arrivals redraw it.
 */
import type { TurnProps } from '../conversation/turn.tsx';
import { messagesAfter } from './webMessages.ts';

export function MessagesFromWeb({ turn }: TurnProps) {
  return messagesAfter(turn).map(({ messageId, role, content }) => (
    <section key={messageId} class="from-web">
      <small>{role === 'user' ? '来自网页端' : '来自网页端的回答'}</small>
      <p>{content}</p>
    </section>
  ));
}
