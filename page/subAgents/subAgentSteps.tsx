/*
 * Looks up the session that belongs to a step's call, feeds its events into a projection and draws
 * the resulting steps and answer. The subscription lives as long as the component shows the same
 * session id.
 */
import { useEffect, useState } from 'preact/hooks';
import { createDshMessageProjection, type DshTurnView } from '#shared/messageProjection.ts';
import { notifyFailure } from '../common/notices.ts';
import { Answer } from '../conversation/answer.tsx';
import { type StepProps, Steps } from '../conversation/steps.tsx';
import { followSession } from '../host.ts';

/** Shows what a sub-agent does. The page follows its session while the step is open. */
export function SubAgentSteps({ step, turn, conversation }: StepProps) {
  const [view, setView] = useState<DshTurnView | null>(null);
  // Undefined until the turn has an entry for this call. The effect depends on the id, so
  // following starts once it is there.
  const sessionId = turn.subAgents?.find(({ callId }) => callId === step.callId)?.subSessionId;
  useEffect(() => {
    if (!sessionId) return;
    let isClosed = false;
    const projection = createDshMessageProjection({ sessionId });
    const subscription = followSession(sessionId, (event) => {
      if (isClosed || event.kind !== 'events') return;
      projection.applyAll(event.events);
      // Only the projection's last view is drawn.
      setView(projection.views().at(-1) ?? null);
    });
    subscription.catch(notifyFailure);
    // `followSession` returns a promise, so the function that stops it may not exist yet at
    // cleanup. The flag ignores events that arrive until then.
    return () => {
      isClosed = true;
      subscription.then((stop) => stop()).catch(() => {});
    };
  }, [sessionId]);
  if (!sessionId) return <p class="remark">{step.status === 'running' ? '还没有开始' : '没有开始'}</p>;
  return (
    view && (
      <div class="sub-agent">
        <Steps steps={view.traceTimeline} turn={turn} conversation={conversation} />
        {view.answerText && <Answer text={view.answerText} />}
      </div>
    )
  );
}
