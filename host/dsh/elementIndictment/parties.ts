// Finds out from the names in a court form which parties it is about. One conversation may fill in the same form for
// several clients, and their data must not be mixed.
import { normalizeName } from '#shared/nameSpellings.ts';
import { isBlank, ownValue } from '#shared/simpleValues.ts';
import { hasPlaceholder } from '../resourceContext/index.ts';
import type { ElementFieldView, ElementValues } from './completion.ts';

/** Labels of fields about people who aren't parties, such as representatives, contacts, witnesses and payees. */
const NOT_A_PARTY_LABEL = /代理|代表|负责|联系|监护|辩护|(?<![保质])证人|收款|收件|代收|工作单位/;
const SIGNATURE_LABEL = /具状人|质证人|签[名字章]|盖章/;
/**
 * Matches the label of a field for a party's name: a role (原告, 出借方, 用人单位), a word for "name" or "signature" (姓名,
 * 签名), or both.
 */
const PARTY_LABEL =
  /^(?!$)(?:.*(?:[人方告者]|单位|机关|公司|企业|组织))?[一二三四五六七八九十的]*(?:(?:[中外英]文)?(?:姓名|名字|名称|全名|全称).*|[签盖][名字盖章捺手印或者和处]*)?$/;

/** Returns the label without notes in brackets, spaces, punctuation and digits. */
const cleanedLabelOf = ({ label }: ElementFieldView) => label.replace(/[（(][^（）()]*[）)]|\P{L}/gu, '');

function isPartyNameField(field: ElementFieldView): boolean {
  const { section, group_label: group, label, input_type: type } = field;
  // The sections on claims and facts name other people, such as children and insurers. Choice fields (抚养方：原告) hold no
  // names.
  if (type === 'choice' || /事实|请求(?!人)/.test(section)) return false;
  return PARTY_LABEL.test(cleanedLabelOf(field)) && !NOT_A_PARTY_LABEL.test(group + label);
}

const isSignatureField = ({ group_label: group, label }: ElementFieldView) =>
  SIGNATURE_LABEL.test(group + label);

/** Names by field id. An empty name means that there is no such party. */
type Names = ReadonlyMap<string, string>;

/** Returns the names of the parties and of those who signed. An empty signature is left out: it removes no party. */
export function namesIn(
  fields: readonly ElementFieldView[],
  values: Readonly<Record<string, unknown>>,
): Names {
  const names = fields.filter(isPartyNameField).flatMap((field) => {
    const name = ownValue(values, field.field_id);
    if (typeof name !== 'string' || hasPlaceholder(name)) return [];
    return isBlank(name) && isSignatureField(field) ? [] : [[field.field_id, name.trim()] as const];
  });
  return new Map(names);
}

/** Returns the names of those who signed. */
export const signaturesIn = (
  fields: readonly ElementFieldView[],
  values: Readonly<Record<string, unknown>>,
): Names => namesIn(fields.filter(isSignatureField), values);

/** Returns the names of the parties. If a form names nobody else, those who signed are the parties. */
export function partiesIn(
  fields: readonly ElementFieldView[],
  values: Readonly<Record<string, unknown>>,
): Names {
  const parties = namesIn(
    fields.filter((field) => !isSignatureField(field)),
    values,
  );
  const isAnyNamed = [...parties.values()].some((name) => name !== '');
  return isAnyNamed ? parties : new Map([...parties, ...signaturesIn(fields, values)]);
}

/**
 * Maps each field about a party, such as 被告电话, to the field with that party's name, such as 被告姓名. In a form, the
 * party's name comes before the party's other fields.
 */
function mapFieldsToParties(fields: readonly ElementFieldView[]): ReadonlyMap<string, string | undefined> {
  const nameFields: ElementFieldView[] = [];
  const partyFieldOf = (field: ElementFieldView) => {
    if (isPartyNameField(field)) nameFields.push(field);
    const nameFieldsInPart = nameFields.filter((name) => name === field || areInSamePart(name, field));
    // 被告一电话 may come after 被告二姓名, so choose the name field whose label begins most like this field's label.
    const sharedLengths = nameFieldsInPart.map((name) => measureSharedStart(name.label, field.label));
    return nameFieldsInPart[sharedLengths.lastIndexOf(Math.max(...sharedLengths))];
  };
  return new Map(fields.map((field) => [field.field_id, partyFieldOf(field)?.field_id]));
}

/**
 * Returns how many characters the labels share at the beginning. One character counts as 0: 出借人 and 出生日期 aren't
 * related.
 */
function measureSharedStart(one: string, other: string): number {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length += 1;
  return length > 1 ? length : 0;
}

function areInSamePart(one: ElementFieldView, other: ElementFieldView): boolean {
  const { table_index: table, section, group_label: group } = one;
  const isSamePart = other.table_index === table && other.section === section && other.group_label === group;
  return isSamePart && section + group !== '';
}

const isEmptyText = (value: unknown) => typeof value === 'string' && isBlank(value);

/**
 * Removes empty values, because some models send them for everything they don't know. If all empty values belong to
 * parties whose names are empty too, the values stay: the model wants to remove these parties.
 */
export function removeUnmeantBlanks(
  fields: readonly ElementFieldView[],
  given: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const partyFieldByField = mapFieldsToParties(fields);
  const isEmpty = (id = '') => isEmptyText(ownValue(given, id));
  const empty = Object.keys(given).filter(isEmpty);
  if (empty.every((id) => isEmpty(partyFieldByField.get(id)))) return given;
  return Object.fromEntries(Object.entries(given).filter(([id]) => !isEmpty(id)));
}

const QUOTED = /^\p{Quotation_Mark}(\P{Quotation_Mark}+)\p{Quotation_Mark}$/u;

/**
 * Removes quotation marks around the parties' names. The host's question about which draft is meant puts the names in
 * quotation marks. Some models copy these marks, and the document would show them.
 */
export function unquotePartyNames(
  fields: readonly ElementFieldView[],
  given: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const names = Array.from(namesIn(fields, given), ([id, name]) => [id, name.replace(QUOTED, '$1')]);
  return { ...given, ...Object.fromEntries(names) };
}

/** Returns the name in a form for comparing: equal results mean the same name. Quotation marks are ignored. */
export const normalizePartyName = (name: string): string =>
  normalizeName(name).replace(/\p{Quotation_Mark}/gu, '');

const isSameName = (one = '', other = '') => normalizePartyName(one) === normalizePartyName(other);

/** True if both contain the same names, and at least one name. */
export function areSameNames(one: Names, other: Names): boolean {
  const ids = [...one.keys(), ...other.keys()];
  return ids.some((id) => one.get(id)) && ids.every((id) => isSameName(one.get(id), other.get(id)));
}

/**
 * Returns the ids of the name fields whose parties are to be removed, because their names are now empty. Returns an
 * empty list if no party would be left.
 */
function findRemovedParties(known: Names, given: Names): string[] {
  const removedIds = [...known.keys()].filter((id) => given.get(id) === '');
  return removedIds.length < known.size ? removedIds : [];
}

/**
 * Returns the known values without those of removed parties. An emptied signature is removed too, but a field beside it,
 * such as the date, only if that field was also emptied.
 */
export function omitRemovedParties(
  fields: readonly ElementFieldView[],
  known: ElementValues,
  given: Readonly<Record<string, unknown>>,
): ElementValues {
  const removedIds = findRemovedParties(partiesIn(fields, known), partiesIn(fields, given));
  const signatureIds = fields.filter(isSignatureField).map(({ field_id: id }) => id);
  const isEmptied = (id: string) => isEmptyText(ownValue(given, id));
  const partyFieldByField = mapFieldsToParties(fields);
  const isKept = ([id]: readonly [string, string]) => {
    const nameId = partyFieldByField.get(id) ?? '';
    if (signatureIds.includes(nameId)) return !isEmptied(nameId) || !isEmptied(id);
    return !removedIds.includes(nameId);
  };
  return Object.fromEntries(Object.entries(known).filter(isKept));
}

/**
 * True if values with the given names may belong to a draft with the known names: no known party is removed or gets
 * another name. Parties can be added. But if several names are given and not all of them are known, they must include all
 * known ones. Otherwise the same client may be suing somebody else, or another client the same opponent.
 */
export function canBeSameCase(known: Names, given: Names): boolean {
  if (findRemovedParties(known, given).length > 0) return false;
  const namedParties = [...given].filter(([, name]) => name !== '');
  if (namedParties.some(([id, name]) => known.has(id) && !isSameName(known.get(id), name))) return false;
  const knownNames = [...known.values()];
  const givenNames = namedParties.map(([, name]) => name);
  return (
    givenNames.length < 2 || includesNames(knownNames, givenNames) || includesNames(givenNames, knownNames)
  );
}

const includesNames = (names: readonly string[], wanted: readonly string[]) =>
  wanted.every((name) => names.some((one) => isSameName(one, name)));
