import type { ButtonHTMLAttributes } from 'preact';
import { attempt } from '../notices.ts';

interface ActionProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  run(): Promise<unknown>;
  /** Each press is a wish of its own, also while the one before is at work. */
  readonly isRepeatable?: boolean;
}

/** A button. Where its work fails, the user is told. */
export function Action({ run, isRepeatable, ...rest }: ActionProps) {
  const press = ({ currentTarget }: { currentTarget: Element }) =>
    void attempt(run, isRepeatable ? null : currentTarget);
  return <button type="button" onClick={press} {...rest} />;
}
