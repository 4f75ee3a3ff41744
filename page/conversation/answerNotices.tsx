/*
 * Draws a turn's warnings in one paragraph, joined by line breaks, or nothing if there are none.
 */
import { warningsOf } from './findings.ts';
import type { TurnProps } from './turn.tsx';

export function AnswerNotices({ turn }: TurnProps) {
  const findings = warningsOf(turn);
  return findings.length > 0 ? <p class="remark">{findings.join('\n')}</p> : null;
}
