import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';

export interface State {
  readonly text: string;
  readonly mood?: 'good' | 'busy' | 'off';
}

interface StateRowProps {
  readonly label: string;
  read(): Promise<State>;
  /** Shown below the state. */
  readonly children?: ComponentChildren;
}

export const NOT_CONNECTED: State = { text: '尚未接通', mood: 'off' };

/** Shows a label and a state. The state is read when the row appears. */
export function StateRow({ label, read, children }: StateRowProps) {
  const [{ text, mood }, setState] = useState<State>({ text: '…' });
  useEffect(() => void read().then(setState, () => setState(NOT_CONNECTED)), [read]);
  return (
    <>
      <dt>{label}</dt>
      <dd>
        <span data-mood={mood}>{text}</span>
        {children}
      </dd>
    </>
  );
}
