// Builds the data that the page shows for created files and for the agent's questions.
import type {
  ArtifactRefDto,
  DshQuestionItemDto,
  DshQuestionOptionDto,
} from '../protocol/projectedEvents.ts';

export interface ArtifactChip {
  readonly artifactId: string;
  readonly uri: string;
  readonly displayName: string;
  readonly mimeType: string | null;
  readonly contentVersion: string | null;
}

export interface QuestionCard {
  readonly questionId: string;
  readonly questions: readonly DshQuestionItemDto[];
}

/**
 * An empty display name falls back to the id, because `||` also catches ''. A missing type or
 * version becomes null, but '' stays ''.
 */
export function toArtifactChip(artifact: ArtifactRefDto): ArtifactChip {
  const { artifactId, uri, displayName, mimeType, version } = artifact;
  return {
    artifactId,
    uri,
    displayName: displayName || artifactId,
    mimeType: mimeType ?? null,
    contentVersion: version ?? null,
  };
}

/**
 * Takes only these two fields, so a whole event can be passed in without its other fields reaching
 * the card. The arrays and objects are new at each level.
 */
export function copyQuestionCard({ questionId, questions }: QuestionCard): QuestionCard {
  return { questionId, questions: questions.map(copyQuestion) };
}

/**
 * Spreading undefined, '' or false adds no key, so a false `multiSelect` is left out. An empty
 * `options` array is truthy and stays as [].
 */
function copyQuestion({ id, question, header, detail, options, multiSelect }: DshQuestionItemDto) {
  return {
    id,
    question,
    ...(header && { header }),
    ...(detail && { detail }),
    ...(options && { options: options.map(copyOption) }),
    ...(multiSelect && { multiSelect }),
  };
}

function copyOption({ label, description }: DshQuestionOptionDto) {
  return description ? { label, description } : { label };
}
