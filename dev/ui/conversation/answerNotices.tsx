import type { TurnProps } from './turn.tsx';

/** What the checks of an answer have found. */
export function AnswerNotices({ turn: { view, files, unsentFiles = [] } }: TurnProps) {
  // The agent had no need to open what came with the question.
  const isWithFiles = files.length > unsentFiles.length;
  const notices = [view?.citationGateNotice, !isWithFiles && view?.noEvidenceNotice].filter(Boolean);
  return notices.length > 0 ? <p class="remark">{notices.join('\n')}</p> : null;
}
