// What a save changes in a draft. The model knows neither the parties' numbers nor the whole of a long text, so what it
// gives back may be a part of what is stored. Then that stays, and the model hears of it.
import { isBlank, isRecord, ownValue } from '../../../src/services/dsh/text.ts';
import {
  type ElementCompletion,
  type ElementFieldView,
  type ElementValues,
  evaluateElementCompletion,
  hasValue,
} from '../elementIndictment/completion.ts';
import { partiesIn, removeLeavingParties } from '../elementIndictment/parties.ts';
import {
  DSH_REDACTION_PLACEHOLDERS,
  hasPlaceholder,
  redactSensitiveContent,
} from '../resourceContext/index.ts';
import { type ElementDraft, type ElementDrafts, isOwnerUnclear } from './pleadingDrafts.ts';
import { maskAndShorten } from './pleadingTemplate.ts';

interface SaveInput {
  readonly values: Readonly<Record<string, unknown>>;
  readonly confirmed?: unknown;
  readonly repeatGroups?: unknown;
  /** Whether the save says whose it is. */
  readonly isNamed: boolean;
}

interface DraftChange extends Pick<ElementCompletion, 'invalidChoices' | 'missingLabels'> {
  readonly draft: Pick<ElementDraft, 'values' | 'repeatGroups' | 'confirmed' | 'ready' | 'missingCount'>;
  /** Fields that stay as they were, and of which the model has to give the whole if it means another. */
  readonly unchanged: readonly string[];
  /** The repeated parts are gone, or weren't read, though the model gave no empty list. */
  readonly areGroupsLost: boolean;
}

/** `draft` is the one of `drafts` that the save is for, or null for new parties. */
export function changeDraft(
  fields: readonly ElementFieldView[],
  draftState: ElementDrafts,
  draft: ElementDraft | null,
  given: SaveInput,
): DraftChange {
  const { drafts, hasNews } = draftState;
  const stored = draft?.values ?? {};
  const { values, unclear } = readNewValues(given.values, stored, drafts);
  const { invalidChoices } = evaluateElementCompletion(fields, values);
  const allValues = { ...removeLeavingParties(fields, stored, { ...given.values, ...values }), ...values };
  const merged = Object.fromEntries(Object.entries(allValues).filter(([, text]) => text !== ''));
  const { ready, missingCount, missingLabels } = evaluateElementCompletion(fields, merged);
  const newlyConfirmed = Array.isArray(given.confirmed) ? given.confirmed : [];
  const confirmed = [...new Set([...(draft?.confirmed ?? []), ...newlyConfirmed])].filter(
    (id) => typeof id === 'string' && Object.hasOwn(merged, id),
  );

  // A save may be there only to say whose it is, also by the names. Any other gives the repeated parts anew.
  const partyNames = partiesIn(fields, values);
  const isChanged = Object.entries(values).some(
    ([id, text]) => !partyNames.has(id) && text !== ownValue(stored, id),
  );
  const isOnlyAboutOwner = !isChanged && (isOwnerUnclear(draftState) || given.isNamed || drafts.length > 1);
  const storedGroups = draft?.repeatGroups ?? [];
  const givenGroups = given.repeatGroups ?? (isOnlyAboutOwner ? storedGroups : []);
  const { repeatGroups, isPart } = readNewRepeatGroups(givenGroups, storedGroups);

  // What was read may hold other numbers, which the model doesn't see.
  const unseenNumbers = hasNews
    ? findFieldsWithNumbers(merged).filter((id) => !Object.hasOwn(values, id))
    : [];
  return {
    draft: { values: merged, repeatGroups, confirmed, ready, missingCount },
    invalidChoices,
    missingLabels,
    unchanged: [...new Set([...unclear, ...unseenNumbers, ...(isPart ? [REPEAT_GROUPS_ID] : [])])],
    areGroupsLost:
      repeatGroups.length === 0 &&
      !Array.isArray(given.repeatGroups) &&
      holdsText([storedGroups, given.repeatGroups]),
  };
}

/** Given for a value that has to go. An empty text isn't enough: some models give one for whatever they don't know. */
const DELETION_TEXT = '（删除）';
/** True also for 删除, 【已删除】 and 删去。: only the letters count. */
const isDeletionRequest = (text: string) => /^已?删[除去]$/.test(text.replace(/\P{L}/gu, ''));

interface NewValues {
  /** Empty where the stored one has to go. */
  readonly values: ElementValues;
  /** Fields that stay as they were, though something else may have been meant. */
  readonly unclear: readonly string[];
}

export function readNewValues(
  given: Readonly<Record<string, unknown>>,
  stored: ElementValues,
  /** Also those of other parties: what was shown of them is a part, too. */
  drafts: readonly ElementDraft[],
): NewValues {
  const givenTexts = Object.entries(given)
    .filter((entry): entry is [string, string] => hasValue(entry[1]))
    .map(([id, text]) => [id, isDeletionRequest(text) ? '' : text.trim()] as const);
  const isPart = ([id, text]: readonly [string, string]) =>
    hasPlaceholder(text) ||
    isFromBeginningOnly(text, ownValue(stored, id)) ||
    drafts.some(({ values }) => isAsShown(text, ownValue(values, id)));
  const partialTexts = givenTexts.filter(isPart);
  return {
    values: Object.fromEntries(givenTexts.filter((text) => !partialTexts.includes(text))),
    unclear: partialTexts.filter(([id, text]) => !isAsShown(text, ownValue(stored, id))).map(([id]) => id),
  };
}

/** The repeated parts are given as a whole, and stay as a whole where a number of theirs would be lost. */
export function readNewRepeatGroups(
  given: unknown,
  stored: readonly unknown[],
): { readonly repeatGroups: readonly unknown[]; readonly isPart: boolean } {
  const groups = Array.isArray(given) ? given : [];
  const isPart = hasPlaceholder(JSON.stringify(groups));
  const isNumberLost = isPart && redactSensitiveContent(JSON.stringify(stored)).applied;
  return { repeatGroups: isNumberLost ? stored : groups.map(removePlaceholders), isPart };
}

/** However deep it stands. */
function removePlaceholders(value: unknown): unknown {
  if (typeof value === 'string') return hasPlaceholder(value) || isDeletionRequest(value) ? '' : value;
  if (Array.isArray(value)) return value.map(removePlaceholders);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, removePlaceholders(member)]));
}

const findFieldsWithNumbers = (values: ElementValues): string[] =>
  Object.keys(values).filter((id) => redactSensitiveContent(values[id]).applied);

/** The repeated parts have no field of their own. */
const REPEAT_GROUPS_ID = 'repeatGroups';

const MAX_UNKNOWN_FIELDS = 10;

/** What of the given values the form doesn't have now, and what the model can do; empty where it has all. */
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
  const filled = Object.keys(given).filter((id) => !isEmpty(given[id]));
  const nonTextFields = filled.filter((id) => isKnown(id) && typeof given[id] !== 'string');
  const unknownFields = filled.filter((id) => !isKnown(id));
  // A save that gives nothing else is meant to delete.
  const emptiedFields =
    filled.length === 0 ? Object.keys(given).filter((id) => ownValue(draft.values, id)) : [];
  const notUpdated = [...new Set([...unchanged, ...emptiedFields])];
  // Anything may stand there, a number of somebody's as well.
  const unknownNames = unknownFields.slice(0, MAX_UNKNOWN_FIELDS).map(maskAndShorten).join('、');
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

/** Nothing was meant by it. */
function isEmpty(value: unknown): boolean {
  if (typeof value === 'string') return isBlank(value);
  return value === null || (typeof value === 'object' && Object.keys(value).length === 0);
}

/** However deep it stands. */
const holdsText = (value: unknown): boolean =>
  typeof value === 'object' && value !== null ? Object.values(value).some(holdsText) : hasValue(value);

/** Of a number that isn't known yet, the model has seen nothing but the mask. */
function isAsShown(text: string, stored?: string): boolean {
  if (stored === undefined) return Object.values(DSH_REDACTION_PLACEHOLDERS).some((mask) => mask === text);
  const shown = maskAndShorten(stored).trim();
  return shown !== stored && text === shown;
}

/** Clauses about the court, the costs and somebody's rights stand in every pleading. Anybody can add them. */
const BOILERPLATE = /[贵法]院|诉讼|权益/;

/** True if the model saw only the beginning: its text has something in common with that, but hardly with the rest. */
function isFromBeginningOnly(text: string, stored = ''): boolean {
  const beginningTrigrams = new Set(trigramsOf(maskAndShorten(stored)));
  const clauses = redactSensitiveContent(stored).text.split(/(?<=[，。；\n])/);
  const facts = clauses.filter((clause) => !BOILERPLATE.test(clause)).join('');
  const restTrigrams = trigramsOf(facts).filter((piece) => !beginningTrigrams.has(piece));
  const given = new Set(trigramsOf(text));
  const isGiven = (piece: string) => given.has(piece);
  return (
    [...beginningTrigrams].some(isGiven) &&
    10 * restTrigrams.filter(isGiven).length < Math.min(restTrigrams.length, 200)
  );
}

/** Every three characters that stand together. */
const trigramsOf = (text: string) => Array.from(text.slice(2), (_, at) => text.slice(at, at + 3));
