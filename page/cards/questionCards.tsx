// Cards with questions from the agent. The user chooses options, writes an answer, or both.
import type { DshQuestionItemDto } from '#shared/protocol/projectedEvents.ts';
import { isBlank } from '#shared/simpleValues.ts';
import { focusWhenDrawn } from '../common/focus.ts';
import { attempt } from '../common/notices.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { questionBox } from '../conversation/questionField.ts';
import { CardAlert } from './cardAlert.tsx';
import { type AgentQuestion, answerOf, changeAnswer, questions, sendAnswers } from './openCards.ts';

/**
 * Reading `questions.value` here makes the list redraw when a card arrives or goes. What the user
 * has entered is kept in the card's own signal, so it survives when this component is removed and
 * drawn again.
 */
export function QuestionCards({ conversation }: { readonly conversation: Conversation }) {
  return questions.value
    .filter(({ sessionId }) => sessionId === conversation.id)
    .map((card) => <QuestionCard key={card.questionId} card={card} />);
}

function QuestionCard({ card }: { readonly card: AgentQuestion }) {
  // One answered question is enough to enable the button. `sendAnswers` still sends an entry for
  // each question; an unanswered one goes out with no options and empty text.
  const hasAnswer = card.questions.some(({ id }) => {
    const { selected, custom } = answerOf(card, id);
    return selected.length > 0 || !isBlank(custom);
  });
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    // When a card has been answered, `removeCard` doesn't move the cursor, so that happens here.
    // If `sendAnswers` throws, for example because an answer is too long, the focus isn't moved.
    void attempt(async () => {
      await sendAnswers(card);
      focusWhenDrawn(questionBox);
    }, event.submitter);
  };
  return (
    <form class="card" ref={card.form} aria-label="助手想问您" onSubmit={submit}>
      <CardAlert>
        <p class="hint">助手想问您</p>
      </CardAlert>
      {card.questions.map((item) => (
        <QuestionItem key={item.id} card={card} item={item} />
      ))}
      <footer>
        <button type="submit" class="primary" disabled={!hasAnswer}>
          回答
        </button>
      </footer>
    </form>
  );
}

function QuestionItem({ card, item }: { readonly card: AgentQuestion; readonly item: DshQuestionItemDto }) {
  const { id, question, header, detail, options = [], multiSelect } = item;
  const { selected, custom } = answerOf(card, id);
  /** Selects an option. A second click on the same option deselects it. */
  const toggle = (label: string) => {
    const selectedBefore = answerOf(card, id).selected;
    const others = selectedBefore.filter((other) => other !== label);
    const keptLabels = multiSelect ? others : [];
    // `others` is shorter only if the label was already selected. With multiple choice, A and B
    // selected, a click on B leaves A, and a click on C gives A, B and C. With single choice, a
    // click on B replaces A.
    changeAnswer(card, id, {
      selected: others.length < selectedBefore.length ? others : [...keptLabels, label],
    });
  };
  // Keep exactly one `input` per question, in the order of `card.questions`: `cursorIn` computes
  // the cursor's place in the saved text from the form's inputs. The option buttons need
  // `type="button"`, because a button in a form submits it by default.
  return (
    <fieldset>
      <legend>
        {header && <span>{header}</span>}
        <b>{question}</b>
      </legend>
      {detail && <p>{detail}</p>}
      {options.map(({ label, description }) => (
        <button
          type="button"
          key={label}
          aria-pressed={selected.includes(label)}
          onClick={() => toggle(label)}
        >
          {label}
          {description && <small>{description}</small>}
        </button>
      ))}
      <input
        aria-label={question}
        placeholder={options.length > 0 ? '或者自己写' : '请写下您的回答'}
        value={custom}
        onInput={({ currentTarget }) => changeAnswer(card, id, { custom: currentTarget.value })}
      />
    </fieldset>
  );
}
