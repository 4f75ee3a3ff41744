// Checks the questions that the model asks the user, and the user's answers. Invalid parts of a question are left out.
import type { UserQuestionAnswer } from '#shared/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import type { DshQuestionItemDto, DshQuestionOptionDto } from '#shared/protocol/projectedEvents.ts';
import { filledTextUpTo, nonBlankTextUpTo, textUpTo, type Unchecked } from '#shared/recordShape.ts';
import { replaceMarkersByNames } from '#shared/resourceMarker.ts';
import { isBlank, isFilled, isListOf, isRecord, textOrEmpty } from '#shared/simpleValues.ts';

const LIMITS = DSH_BRIDGE_LIMITS;
const isItemId = filledTextUpTo(LIMITS.maxIdLength);
const isQuestion = nonBlankTextUpTo(LIMITS.maxQuestionTextLength);
const isHeader = filledTextUpTo(LIMITS.maxQuestionLabelLength);
const isDetail = filledTextUpTo(LIMITS.maxQuestionDescriptionLength);
const isOptionLabel = nonBlankTextUpTo(LIMITS.maxQuestionLabelLength);
const isOptionDescription = textUpTo(LIMITS.maxQuestionDescriptionLength);
const isSelectedLabel = filledTextUpTo(LIMITS.maxQuestionLabelLength);
const isCustomAnswer = textUpTo(LIMITS.maxQuestionAnswerTextLength);

/** Returns null if no question is valid, if there are too many questions, or if two have the same id. */
export function normalizeQuestionItems(raw: unknown): DshQuestionItemDto[] | null {
  if (!Array.isArray(raw) || raw.length > LIMITS.maxQuestionItemsPerRequest) return null;
  const items = raw.map(normalizeItem).filter((item) => item !== null);
  const ids = new Set(items.map(({ id }) => id));
  return items.length === 0 || ids.size < items.length ? null : items;
}

function normalizeItem(raw: unknown): DshQuestionItemDto | null {
  if (!isRecord(raw)) return null;
  const { id, question, header, detail, multiSelect } = raw;
  if (!isItemId(id) || !isQuestion(question)) return null;
  const options = normalizeOptions(raw.options);
  return {
    id,
    question,
    ...(isHeader(header) && { header }),
    ...(isDetail(detail) && { detail }),
    ...(options.length > 0 && { options }),
    ...(multiSelect === true && { multiSelect }),
  };
}

function normalizeOptions(raw: unknown): DshQuestionOptionDto[] {
  const options: DshQuestionOptionDto[] = [];
  for (const option of Array.isArray(raw) ? raw : []) {
    if (options.length === LIMITS.maxQuestionOptionsPerItem) break;
    if (!isRecord(option) || !isOptionLabel(option.label)) continue;
    const { label, description } = option;
    options.push({ label, ...(isOptionDescription(description) && { description }) });
  }
  return options;
}

/** True if every question is answered once and at least one answer isn't empty. */
export function validateQuestionAnswers(
  questions: readonly DshQuestionItemDto[],
  answers: unknown,
): answers is readonly UserQuestionAnswer[] {
  if (!isListOf(answers, isRecord, questions.length, questions.length)) return false;
  return (
    new Set(answers.map(({ id }) => id)).size === answers.length &&
    answers.every((answer) => isValidAnswer(questions, answer)) &&
    answers.some(
      ({ selected, custom }) =>
        (selected as readonly string[]).length > 0 || (isFilled(custom) && !isBlank(custom)),
    )
  );
}

function isValidAnswer(
  questions: readonly DshQuestionItemDto[],
  { id, selected, custom }: Unchecked<UserQuestionAnswer>,
): boolean {
  const item = questions.find((question) => question.id === id);
  return (
    item !== undefined &&
    isListOf(selected, isSelectedLabel, 0, LIMITS.maxQuestionOptionsPerItem) &&
    selected.every((label) => !item.options || item.options.some((option) => option.label === label)) &&
    (custom === undefined || isCustomAnswer(custom))
  );
}

/**
 * Changes the selected labels back to the model's own labels. The card shows file names, but the model may have written
 * markers.
 */
export function restoreModelLabels(
  originalQuestions: readonly unknown[],
  answers: readonly UserQuestionAnswer[],
) {
  return answers.map((answer) => {
    const { options } = originalQuestions.filter(isRecord).find(({ id }) => id === answer.id) ?? {};
    const labels = Array.isArray(options) ? options.map((option) => textOrEmpty(option?.label)) : [];
    const selected = answer.selected.map((shownLabel) => {
      // If two files have the same name, it is unknown which marker the user means. The model then gets the name.
      const [label = shownLabel, ...others] = labels.filter(
        (originalLabel) => replaceMarkersByNames(originalLabel) === shownLabel,
      );
      return others.length === 0 ? label : shownLabel;
    });
    return { ...answer, selected };
  });
}
