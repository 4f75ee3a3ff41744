// Finds the parties that a court form is about, by their names. One conversation may use the same form for several
// clients, one after the other.
import { normalizeName } from '#shared/nameSpellings.ts';
import { isBlank, ownValue } from '#shared/text.ts';
import { hasPlaceholder } from '../resourceContext/index.ts';
import type { ElementFieldView, ElementValues } from './completion.ts';

/** Labels of fields about people who aren't parties, such as representatives, contacts, witnesses and payees. */
const NOT_A_PARTY_LABEL = /代理|代表|负责|联系|监护|辩护|(?<!保)证人|收款|收件|代收|工作单位/;
const SIGNATURE_LABEL = /具状人|签[名字章]|盖章/;
/** Matches the label of a field for a party's name: a role (原告, 出借方, 用人单位), a word for "name" (姓名), or both. */
const PARTY_LABEL =
  /^(?!$)(?:.*(?:[人方告者]|单位|机关|公司|企业|组织))?[一二三四五六七八九十的]*(?:(?:[中外英]文)?(?:姓名|名字|名称|全名|全称).*)?$/;

/** Returns the label without notes in brackets, spaces, punctuation and digits. */
const cleanedLabelOf = ({ label }: ElementFieldView) => label.replace(/[（(][^（）()]*[）)]|\P{L}/gu, '');

function isPartyNameField(field: ElementFieldView): boolean {
  const { section, group_label: group, label, input_type: type } = field;
  // The sections on claims and facts name other people, such as children and insurers. Choice fields (抚养方：原告) hold no
  // names.
  if (type === 'choice' || /事实|请求(?!人)/.test(section)) return false;
  return PARTY_LABEL.test(cleanedLabelOf(field)) && !NOT_A_PARTY_LABEL.test(group + label);
}

/** Names by field id. An empty name means that there is no such party. */
type Names = ReadonlyMap<string, string>;

/** Returns the names of the parties and of those who signed. */
export function namesIn(
  fields: readonly ElementFieldView[],
  values: Readonly<Record<string, unknown>>,
): Names {
  const names = fields.filter(isPartyNameField).flatMap(({ field_id: id }) => {
    const name = ownValue(values, id);
    return typeof name === 'string' && !hasPlaceholder(name) ? [[id, name.trim()] as const] : [];
  });
  return new Map(names);
}

/**
 * Returns the names of the parties. Signatures usually repeat these names, and are then left out. But in some forms,
 * only the signature names the client.
 */
export function partiesIn(
  fields: readonly ElementFieldView[],
  values: Readonly<Record<string, unknown>>,
): Names {
  const signatureIds = fields
    .filter((field) => SIGNATURE_LABEL.test(field.group_label + field.label))
    .map(({ field_id: id }) => id);
  const names = [...namesIn(fields, values)];
  const parties = names.filter(([id]) => !signatureIds.includes(id));
  const partyNames = parties.map(([, name]) => normalizePartyName(name)).filter((name) => name !== '');
  // 张三（签名） repeats 张三.
  const isRepeated = (signature: string) =>
    partyNames.some((name) => normalizePartyName(signature).includes(name));
  const otherSigners = names.filter(
    ([id, name]) => signatureIds.includes(id) && name !== '' && !isRepeated(name),
  );
  return new Map([...parties, ...otherSigners]);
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

/**
 * Removes empty values, because some models send them for everything they don't know. If all empty values belong to
 * parties whose names are empty too, the values stay: the model wants to remove these parties.
 */
export function removeUnmeantBlanks(
  fields: readonly ElementFieldView[],
  given: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const partyFieldByField = mapFieldsToParties(fields);
  const isEmpty = (id = '') => {
    const value = ownValue(given, id);
    return typeof value === 'string' && isBlank(value);
  };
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
export function areSameParties(one: Names, other: Names): boolean {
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

/** Returns the known values without those of removed parties. */
export function omitRemovedParties(
  fields: readonly ElementFieldView[],
  known: ElementValues,
  given: Readonly<Record<string, unknown>>,
): ElementValues {
  const removedIds = findRemovedParties(partiesIn(fields, known), partiesIn(fields, given));
  const partyFieldByField = mapFieldsToParties(fields);
  const isKept = ([id]: readonly [string, string]) => !removedIds.includes(partyFieldByField.get(id) ?? '');
  return Object.fromEntries(Object.entries(known).filter(isKept));
}

/** True if a known party is removed or gets another name. Adding a party doesn't count. */
export function arePartiesChanged(known: Names, given: Names): boolean {
  const isRenamed = ([id, name]: readonly [string, string]) =>
    known.has(id) && name !== '' && !isSameName(known.get(id), name);
  return findRemovedParties(known, given).length > 0 || [...given].some(isRenamed);
}
