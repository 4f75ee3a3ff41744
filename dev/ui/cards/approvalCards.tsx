// The agent wants to do something that needs the user's consent.
import type { Conversation } from '../conversation/conversation.ts';
import { questionBox } from '../conversation/draft.ts';
import { Action } from '../frame/action.tsx';
import { focusWhenDrawn } from '../frame/focus.ts';
import { type Approval, approvals, decide } from './openCards.ts';

export function ApprovalCards({ conversation }: { readonly conversation: Conversation }) {
  // The signal holds the approvals of every followed conversation, hence the filter. Reading it
  // while drawing makes the cards follow it as they come and go.
  return approvals.value
    .filter(({ sessionId }) => sessionId === conversation.id)
    .map((card) => <ApprovalCard key={card.approvalId} card={card} />);
}

function ApprovalCard({ card }: { readonly card: Approval }) {
  // With `rememberable`, two more buttons appear. They also send 'allow-once', but add 'session'
  // or 'workspace' as the grant.
  const { operation, target, summary, risk, rememberable } = card;
  // Takes the parameters of `decide` after the card and returns the handler for a button:
  // `run('reject')` calls `decide(card, 'reject')` on the click, not while drawing.
  const run =
    (...decision: Parameters<typeof decide> extends [unknown, ...infer Rest] ? Rest : never) =>
    async () => {
      await decide(card, ...decision);
      // Reached only if the host took the decision. The card then goes, and the clicked button
      // with it, so the focus needs a new place.
      focusWhenDrawn(questionBox);
    };
  return (
    <section class="card" aria-label="需要您同意" data-risk={risk}>
      <p role="alert">
        <b>{operation}</b>
        <span>{target}</span>
      </p>
      <p>{summary}</p>
      <footer>
        <Action class="primary" run={run('allow-once')}>
          允许
        </Action>
        <Action run={run('reject')}>拒绝</Action>
        {rememberable && (
          <span class="end">
            <Action run={run('allow-once', 'session')}>本次对话都允许</Action>
            <Action run={run('allow-once', 'workspace')}>本工作空间都允许</Action>
          </span>
        )}
      </footer>
    </section>
  );
}
