import type { ButtonHTMLAttributes } from 'preact';
import { attempt } from './notices.ts';

interface ActionProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  run(): Promise<unknown>;
  /** True if the button can be pressed again while its work is still running. */
  readonly isRepeatable?: boolean;
}

/** A button that runs some work. If the work fails, the user is told why. */
export function Action({ run, isRepeatable, ...rest }: ActionProps) {
  const press = ({ currentTarget }: { currentTarget: Element }) =>
    void attempt(run, isRepeatable ? null : currentTarget);
  return <button type="button" onClick={press} {...rest} />;
}
