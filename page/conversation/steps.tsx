// The steps that the agent takes for an answer, one per line. Some can be opened to show details.
import { useState } from 'preact/hooks';
import type { DshTurnView } from '#shared/messageProjection.ts';
import { stepDetails } from '../pageParts.ts';
import type { TurnProps } from './turn.tsx';

export type Step = DshTurnView['traceTimeline'][number];

export interface StepProps extends TurnProps {
  readonly step: Step;
}

/**
 * The keys are the values of a step's `status`. A step that goes from `running` to `failed`
 * changes its `data-mood` from `busy` to `bad`.
 */
const MOODS = { running: 'busy', done: 'good', failed: 'bad' } as const;

export function Steps({ steps, ...turnProps }: TurnProps & { readonly steps: readonly Step[] }) {
  return (
    <ol>
      {steps.map((step) => (
        <li key={step.key} data-mood={MOODS[step.status]}>
          <StepRow step={step} {...turnProps} />
        </li>
      ))}
    </ol>
  );
}

function StepRow(props: StepProps) {
  const { title, summary, durationMs } = props.step;
  // Mirrors the state of the `<details>` element, so that the details are created only on opening.
  // Closing removes them, together with any state of their own.
  const [isOpen, setOpen] = useState(false);
  // The first entry that matches wins, so the order of `stepDetails` matters. Without a match, the
  // step is a plain line.
  const Details = stepDetails.find(({ isFor }) => isFor(props.step))?.component;
  const line = (
    <>
      <b>{title}</b>
      <span>{summary}</span>
      <time>{durationMs === null ? '' : `${(durationMs / 1000).toFixed(1)} 秒`}</time>
    </>
  );
  if (!Details) return line;
  return (
    <details onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>{line}</summary>
      {isOpen && <Details {...props} />}
    </details>
  );
}
