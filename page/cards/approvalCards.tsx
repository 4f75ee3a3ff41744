// Cards that ask the user whether the agent may do something.
import { Action } from '../common/action.tsx';
import { focusWhenDrawn } from '../common/focus.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { questionBox } from '../conversation/questionField.ts';
import { CardAlert } from './cardAlert.tsx';
import { type Approval, approvals, sendDecision } from './openCards.ts';

/**
 * Shows only the cards whose session is this conversation's. The approval id as key keeps each
 * card's buttons and state with it when another card is removed.
 */
export function ApprovalCards({ conversation }: { readonly conversation: Conversation }) {
  return approvals.value
    .filter(({ sessionId }) => sessionId === conversation.id)
    .map((card) => <ApprovalCard key={card.approvalId} card={card} />);
}

function ApprovalCard({ card }: { readonly card: Approval }) {
  const { operation, target, summary, risk, rememberable } = card;
  // The decision is already being sent when this is called. If it fails, the focus stays where it
  // is and the error goes on to the `Action` that was pressed.
  const focusQuestionBoxAfter = async (decision: Promise<void>) => {
    await decision;
    focusWhenDrawn(questionBox);
  };
  // The buttons stay outside `CardAlert`, which rebuilds its content whenever the window gets the
  // focus: inside it, a focused button would be replaced. The two buttons for `rememberable` cards
  // also send `allow-once`, and differ only in the scope they add.
  return (
    <section class="card" aria-label="需要您同意" data-risk={risk}>
      <CardAlert>
        <p class="unseen">需要您同意</p>
        <p>
          <b>{operation}</b>
          <span>{target}</span>
        </p>
        <p>{summary}</p>
      </CardAlert>
      <footer>
        <Action class="primary" run={() => focusQuestionBoxAfter(sendDecision(card, 'allow-once'))}>
          允许
        </Action>
        <Action run={() => focusQuestionBoxAfter(sendDecision(card, 'reject'))}>拒绝</Action>
        {rememberable && (
          <span class="end">
            <Action run={() => focusQuestionBoxAfter(sendDecision(card, 'allow-once', 'session'))}>
              本次对话都允许
            </Action>
            <Action run={() => focusQuestionBoxAfter(sendDecision(card, 'allow-once', 'workspace'))}>
              本工作空间都允许
            </Action>
          </span>
        )}
      </footer>
    </section>
  );
}
