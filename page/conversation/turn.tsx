// Shows a question with its answer: what the agent thinks and does, then the text, then how the answer ended.
import { useMemo, useState } from 'preact/hooks';
import type { DshTurnView } from '#shared/messageProjection.ts';
import { ownValue } from '#shared/simpleValues.ts';
import { Action } from '../common/action.tsx';
import { fileCalled } from '../files/hostNames.ts';
import { distinctName } from '../files/sameNames.ts';
import { answerExtras } from '../pageParts.ts';
import { Answer } from './answer.tsx';
import { askAgain } from './askAgain.ts';
import type { Conversation } from './conversation.ts';
import { explainIncompleteAnswer } from './ending.ts';
import type { ShownTurn } from './question.ts';
import { Steps } from './steps.tsx';

export interface TurnProps {
  readonly turn: ShownTurn;
  readonly conversation: Conversation;
}

/** Draws the turn again only if it has changed, because a conversation may have hundreds of turns. */
export function TurnArticle({ turn, conversation }: TurnProps) {
  return useMemo(() => <TurnContent turn={turn} conversation={conversation} />, [turn, conversation]);
}

function TurnContent({ turn, conversation }: TurnProps) {
  const { text, files, view } = turn;
  const ending = explainIncompleteAnswer(turn);
  return (
    <article>
      {text && <h2 class={isLong(text) ? 'long' : undefined}>{text}</h2>}
      {files.length > 0 && <QuestionFiles turn={turn} />}
      <AgentWork turn={turn} conversation={conversation} />
      {view?.answerText && <Answer text={view.answerText} turn={turn} />}
      {answerExtras.map((Piece) => (
        <Piece key={Piece} turn={turn} conversation={conversation} />
      ))}
      {/* Hidden while cloud work is running, so that the user doesn't order and pay for this work twice. */}
      {ending && !conversation.hasRunningTaskFor(turn) && (
        <p class="ending">
          {ending}
          {!turn.isAskedAgain && <Action run={() => askAgain({ turn, conversation })}>重新生成</Action>}
        </p>
      )}
    </article>
  );
}

/** True if the question is too long to be shown as a heading, for example because it contains a pasted text. */
const isLong = (text: string) => text.length > 120 || text.split('\n').length > 4;

function QuestionFiles({ turn }: Pick<TurnProps, 'turn'>) {
  const { files, unsentFiles = [], unsentReasons = {} } = turn;
  const filesNotSent = unsentFiles.map((name) => fileCalled(name, files));
  const sent = files.filter((file) => !filesNotSent.includes(file));
  const unsentRemarks = unsentFiles.map((name) => {
    const reason = ownValue(unsentReasons, name);
    return `未发送《${name}》${reason ? `：${reason}` : ''}`;
  });
  return (
    <>
      {sent.length > 0 && (
        <p class="remark">{sent.map((file) => `《${distinctName(file, files)}》`).join(' ')}</p>
      )}
      {unsentRemarks.length > 0 && <p class="remark">{unsentRemarks.join('\n')}</p>}
    </>
  );
}

/** Shows the agent's thoughts and steps. They are hidden when the answer begins, unless the user has opened them. */
function AgentWork({ turn, conversation }: TurnProps) {
  const [openChoice, setOpenChoice] = useState<boolean | null>(null);
  const { view, isWaiting } = turn;
  const isStreaming = view?.status === 'streaming';
  const isBusy = isStreaming || isWaiting;
  const progress = isBusy
    ? (view?.phaseSummary ?? describePreparation({ turn, conversation }))
    : describeThinking(view);
  if (!progress) return null;
  const isOpen = openChoice ?? (isStreaming && !view.answerStarted);
  const handleToggle = ({ currentTarget: { open } }: { currentTarget: HTMLDetailsElement }) => {
    if (open !== isOpen) setOpenChoice(open);
  };
  return (
    <details class="work" open={isOpen} onToggle={handleToggle}>
      <summary data-mood={isBusy ? 'busy' : undefined}>{progress}</summary>
      {view?.thinkingText && <p>{view.thinkingText}</p>}
      <Steps steps={view?.traceTimeline ?? []} turn={turn} conversation={conversation} />
    </details>
  );
}

function describePreparation({ turn, conversation }: TurnProps): string {
  const isReadingPdf = conversation.isAtHost(turn) && turn.files.some(({ name }) => /\.pdf$/i.test(name));
  return isReadingPdf ? '正在读文件，扫描件可能要几分钟…' : '正在准备…';
}

function describeThinking(view: DshTurnView | null): string {
  if (!view || (!view.thinkingText && view.traceTimeline.length === 0)) return '';
  const seconds = Math.round((view.thinkingElapsedMs ?? 0) / 1000);
  return seconds > 0 ? `用时 ${seconds} 秒` : '思考过程';
}
