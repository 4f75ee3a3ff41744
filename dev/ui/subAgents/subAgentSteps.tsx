/*
 * Looks up the session that belongs to a step's call, follows its events and shows the steps and
 * answer they add up to. A projection gathers the events, and its last view is what gets rendered.
 * Closing the step ends the following, whichever stage it has reached.
 */
import { useEffect, useState } from 'preact/hooks';
import { createDshMessageProjection, type DshTurnView } from '../../../src/services/dsh/messageProjection.ts';
import { Answer } from '../conversation/answer.tsx';
import { type StepProps, Steps } from '../conversation/steps.tsx';
import { followSession } from '../host.ts';
import { notifyFailure } from '../notices.ts';
import { sessionOfCall } from './subAgents.ts';

/** What a background assistant does, followed while the step is open. */
export function SubAgentSteps({ step, turn, conversation }: StepProps) {
  const [view, show] = useState<DshTurnView | null>(null);
  useEffect(() => {
    const { callId = '' } = step;
    let isClosed = false;
    let stop = () => {};
    async function follow(): Promise<void> {
      const sessionId = await sessionOfCall(conversation, callId);
      // The step may have been closed during the lookup, and a call may have no session; either
      // way nothing is followed.
      if (!sessionId || isClosed) return;
      const projection = createDshMessageProjection({ sessionId });
      stop = await followSession(sessionId, (event) => {
        if (event.kind !== 'events') return;
        projection.applyAll(event.events);
        show(projection.views().at(-1) ?? null);
      });
      // Closed while followSession was still pending: the cleanup then called only the empty stop,
      // so the real one is called here.
      if (isClosed) stop();
    }
    follow().catch(notifyFailure);
    return () => {
      isClosed = true;
      stop();
    };
  }, [step.callId, conversation]);
  if (!view) return <p class="remark">还没有开始</p>;
  return (
    <div class="sub-agent">
      <Steps steps={view.traceTimeline} turn={turn} conversation={conversation} />
      {view.answerText && <Answer text={view.answerText} />}
    </div>
  );
}
