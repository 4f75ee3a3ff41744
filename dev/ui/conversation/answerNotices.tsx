import type { TurnProps } from './turn.tsx';

/** What the checks of an answer have found. */
export function AnswerNotices({ turn: { view } }: TurnProps) {
  const notices = [view?.citationGateNotice, view?.noEvidenceNotice].filter(Boolean);
  return notices.length > 0 ? <p class="remark">{notices.join('\n')}</p> : null;
}
