import type { ButtonHTMLAttributes } from 'preact';
import { attempt } from '../notices.ts';

interface ActionProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  run(): Promise<unknown>;
}

/** A button. Where its work fails, the user is told. */
export function Action({ run, ...rest }: ActionProps) {
  return <button type="button" onClick={() => void attempt(run)} {...rest} />;
}
