// Works out how a save changes a draft. The model sees no personal numbers, and only the beginning of a long text. If
// it sends back such an incomplete value, the stored value stays. The model is told, unless it sent exactly what it was
// shown.
import { isBlank, isRecord, ownValue } from '#shared/simpleValues.ts';
import {
  type ElementCompletion,
  type ElementFieldView,
  type ElementValues,
  evaluateElementCompletion,
  hasValue,
} from '../elementIndictment/completion.ts';
import { namesIn, omitRemovedParties } from '../elementIndictment/parties.ts';
import {
  DSH_REDACTION_PLACEHOLDERS,
  hasPlaceholder,
  redactSensitiveContent,
} from '../resourceContext/index.ts';
import type { DraftState, ElementDraft } from './pleadingDrafts.ts';
import { maskAndShorten } from './pleadingTemplate.ts';

interface SaveInput {
  readonly values: Readonly<Record<string, unknown>>;
  readonly confirmed?: unknown;
  readonly repeatGroups?: unknown;
}

interface DraftChange extends Pick<ElementCompletion, 'invalidChoices' | 'missingLabels'> {
  readonly draft: Pick<ElementDraft, 'values' | 'repeatGroups' | 'confirmed' | 'ready' | 'missingCount'>;
  /** Fields that keep their stored values. To change one of them, the model has to send the complete value. */
  readonly unchanged: readonly string[];
  /** True if repeated parts are lost because the model didn't send them as a list. */
  readonly areGroupsLost: boolean;
}

/** Returns the changed draft and what to tell the model about it. `draft` is null if the save is for new parties. */
export function computeDraftChange(
  fields: readonly ElementFieldView[],
  draftState: DraftState,
  draft: ElementDraft | null,
  given: SaveInput,
): DraftChange {
  const { drafts, hasNews } = draftState;
  const stored = draft?.values ?? {};
  const { values, unclear } = readNewValues(given.values, stored, drafts);
  const { invalidChoices } = evaluateElementCompletion(fields, values);
  const allValues = { ...omitRemovedParties(fields, stored, { ...given.values, ...values }), ...values };
  const mergedValues = Object.fromEntries(Object.entries(allValues).filter(([, text]) => text !== ''));
  const { ready, missingCount, missingLabels } = evaluateElementCompletion(fields, mergedValues);
  const newlyConfirmed = Array.isArray(given.confirmed) ? given.confirmed : [];
  const confirmed = [...new Set([...(draft?.confirmed ?? []), ...newlyConfirmed])].filter(
    (id) => typeof id === 'string' && Object.hasOwn(mergedValues, id),
  );

  // If the save contains no repeated parts, the stored ones are deleted, unless the save changes only names and
  // signatures.
  const names = namesIn(fields, values);
  const isChanged = Object.entries(values).some(
    ([id, text]) => !names.has(id) && text !== ownValue(stored, id),
  );
  const storedGroups = draft?.repeatGroups ?? [];
  const givenGroups = given.repeatGroups ?? (isChanged ? [] : storedGroups);
  const { repeatGroups, isPart } = readNewRepeatGroups(givenGroups, storedGroups);

  // The model sees only masked numbers, so it can't notice that a newly read file contains a newer one. Tell it which
  // stored numbers this save didn't change.
  const unseenNumbers = hasNews
    ? findSensitiveFields(mergedValues).filter((id) => !Object.hasOwn(values, id))
    : [];
  return {
    draft: { values: mergedValues, repeatGroups, confirmed, ready, missingCount },
    invalidChoices,
    missingLabels,
    unchanged: [...new Set([...unclear, ...unseenNumbers, ...(isPart ? [REPEAT_GROUPS_ID] : [])])],
    areGroupsLost:
      repeatGroups.length === 0 &&
      !Array.isArray(given.repeatGroups) &&
      holdsText([storedGroups, given.repeatGroups]),
  };
}

/**
 * The model sends this text to delete a value. An empty string usually deletes nothing: some models send one for
 * everything they don't know.
 */
const DELETION_TEXT = '（删除）';
/** True if the text says only that the field should be empty, such as 删掉, （删除此项） and 【该栏留空】. */
const isDeletionRequest = (text: string) =>
  /^(?:已?删[除去掉]|[留清]空|不填)+$/.test(
    text.replace(/\P{L}|[请将暂]|[此该本](?:项|栏|处|字段)(?:内容)?/gu, ''),
  );

interface NewValues {
  /** An empty string deletes the stored value. */
  readonly values: ElementValues;
  /** Fields that keep their stored values, although the model may have wanted to change them. */
  readonly unclear: readonly string[];
}

export function readNewValues(
  given: Readonly<Record<string, unknown>>,
  stored: ElementValues,
  /** Includes the drafts of other parties: the model may send back an incomplete value that it saw in any draft. */
  drafts: readonly ElementDraft[],
): NewValues {
  const givenTexts = Object.entries(given)
    .filter((entry): entry is [string, string] => hasValue(entry[1]))
    .map(([id, text]) => [id, isDeletionRequest(text) ? '' : text.trim()] as const);
  const isIncomplete = ([id, text]: readonly [string, string]) =>
    hasPlaceholder(text) ||
    isFromBeginningOnly(text, ownValue(stored, id)) ||
    drafts.some(({ values }) => isMaskedOrShortened(text, ownValue(values, id)));
  const partialTexts = givenTexts.filter(isIncomplete);
  return {
    values: Object.fromEntries(givenTexts.filter((text) => !partialTexts.includes(text))),
    unclear: partialTexts
      .filter(([id, text]) => !isMaskedOrShortened(text, ownValue(stored, id)))
      .map(([id]) => id),
  };
}

/** Returns the repeated parts to store. The stored parts stay if the model sent placeholders for their numbers. */
export function readNewRepeatGroups(
  given: unknown,
  stored: readonly unknown[],
): { readonly repeatGroups: readonly unknown[]; readonly isPart: boolean } {
  const groups = Array.isArray(given) ? given : [];
  const isPart = hasPlaceholder(JSON.stringify(groups));
  const isNumberLost = isPart && redactSensitiveContent(JSON.stringify(stored)).applied;
  return { repeatGroups: isNumberLost ? stored : groups.map(removePlaceholders), isPart };
}

/** Empties every string in the value, at any depth, that contains a placeholder or asks for deletion. */
function removePlaceholders(value: unknown): unknown {
  if (typeof value === 'string') return hasPlaceholder(value) || isDeletionRequest(value) ? '' : value;
  if (Array.isArray(value)) return value.map(removePlaceholders);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, removePlaceholders(member)]));
}

const findSensitiveFields = (values: ElementValues): string[] =>
  Object.keys(values).filter((id) => redactSensitiveContent(values[id]).applied);

/** Stands for the repeated parts in lists of field ids. */
const REPEAT_GROUPS_ID = 'repeatGroups';

const MAX_NAMED_FIELDS = 10;

/** Tells the model which values weren't saved or won't appear in the document. Empty if there is nothing to tell. */
export function buildSaveMessage(
  fields: readonly ElementFieldView[],
  given: Readonly<Record<string, unknown>>,
  { draft, unchanged, areGroupsLost }: Pick<DraftChange, 'draft' | 'unchanged' | 'areGroupsLost'>,
): string {
  const labels = new Map([
    [REPEAT_GROUPS_ID, '可重复部分'],
    ...fields.map(({ field_id: id, label }) => [id, label] as const),
  ]);
  const listFieldNames = (ids: readonly string[]) =>
    ids.map((id) => `${labels.get(id) ?? ''}（${id}）`).join('、');
  const isKnown = (id: string) => id !== REPEAT_GROUPS_ID && labels.has(id);
  const filledFields = Object.keys(given).filter((id) => !isEmpty(given[id]));
  const nonTextFields = filledFields.filter((id) => isKnown(id) && typeof given[id] !== 'string');
  const unknownFields = filledFields.filter((id) => !isKnown(id));
  // If the model sends only empty values, it probably wants to delete the stored values.
  const emptiedFields =
    filledFields.length === 0 ? Object.keys(given).filter((id) => ownValue(draft.values, id)) : [];
  const notUpdated = [...new Set([...unchanged, ...emptiedFields])];
  // The model may send any text as a field id, even a phone number, so mask it.
  const unknownNames = unknownFields.slice(0, MAX_NAMED_FIELDS).map(maskAndShorten).join('、');
  return [
    nonTextFields.length > 0 &&
      `以下各项的值不是文字，没有保存：${listFieldNames(nonTextFields)}。请写成文字再保存，数字也一样，多个选项用“、”分隔`,
    unknownFields.length > 0 &&
      `模板没有以下 ${unknownFields.length} 个字段编号，其内容不会写入文书：${unknownNames}。请改用模板给出的编号`,
    areGroupsLost &&
      '没有收到可重复部分的列表（repeatGroups），草稿中的这一部分已清空。仍然需要的，请给出全部再保存',
    notUpdated.length > 0 &&
      `以下各项没有更新：${listFieldNames(notUpdated)}。号码不会提供给你，草稿中的长文字只显示开头。需要填写或更正的，请写出全文再保存，号码先向用户询问；用户要删去的，将该项存为“${DELETION_TEXT}”；长文字确实要改写或删短的，先这样删去，再保存新的文字`,
  ]
    .filter(Boolean)
    .join('。');
}

function isEmpty(value: unknown): boolean {
  if (typeof value === 'string') return isBlank(value);
  return value === null || (typeof value === 'object' && Object.keys(value).length === 0);
}

/** True if the value is or contains a string with text, at any depth. */
const holdsText = (value: unknown): boolean =>
  typeof value === 'object' && value !== null ? Object.values(value).some(holdsText) : hasValue(value);

/**
 * True if the text is just what the model was shown: the stored value shortened or masked. If no value is stored, true
 * for a placeholder.
 */
function isMaskedOrShortened(text: string, stored?: string): boolean {
  if (stored === undefined) return Object.values(DSH_REDACTION_PLACEHOLDERS).some((mask) => mask === text);
  const shown = maskAndShorten(stored).trim();
  return shown !== stored && text === shown;
}

/**
 * Most pleadings contain clauses with these words, so such a clause doesn't show that the model knows the stored text.
 */
const BOILERPLATE = /[贵法]院|诉讼|权益/;

/**
 * True if the text was probably written from the beginning of the stored text alone: it shares phrases with the
 * beginning, but hardly any with the rest.
 */
function isFromBeginningOnly(text: string, stored = ''): boolean {
  const beginningTrigrams = new Set(trigramsOf(maskAndShorten(stored)));
  const clauses = redactSensitiveContent(stored).text.split(/(?<=[，。；\n])/);
  const textWithoutBoilerplate = clauses.filter((clause) => !BOILERPLATE.test(clause)).join('');
  const restTrigrams = trigramsOf(textWithoutBoilerplate).filter((piece) => !beginningTrigrams.has(piece));
  const given = new Set(trigramsOf(text));
  const isGiven = (piece: string) => given.has(piece);
  return (
    [...beginningTrigrams].some(isGiven) &&
    10 * restTrigrams.filter(isGiven).length < Math.min(restTrigrams.length, 200)
  );
}

/** Returns every run of three characters: abcd gives abc and bcd. */
const trigramsOf = (text: string) => Array.from(text.slice(2), (_, at) => text.slice(at, at + 3));
