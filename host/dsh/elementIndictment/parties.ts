// Whose pleading a court's form is: only the parties' names tell. One conversation may well lead from one client's to the
// next one's, on the same form.
import { normalizeName } from '../../../src/services/dsh/nameSpellings.ts';
import { isBlank, ownValue } from '../../../src/services/dsh/text.ts';
import { hasPlaceholder } from '../resourceContext/index.ts';
import type { ElementFieldView, ElementValues } from './completion.ts';

/** Representatives, contacts, witnesses and payees aren't parties. */
const NOT_A_PARTY_LABEL = /代理|代表|负责|联系|监护|辩护|(?<!保)证人|收款|收件|代收|工作单位/;
/** A role (原告, 出借方, 用人单位), perhaps with a number, a word for a name, or both. */
const PARTY_LABEL =
  /^(?!$)(?:.*(?:[人方告者]|单位|机关|公司|企业|组织))?[一二三四五六七八九十的]*(?:(?:[中外英]文)?(?:姓名|名字|名称|全称).*)?$/;

/** The label without notes in brackets, spaces, signs and digits. */
const wordsOf = ({ label }: ElementFieldView) => label.replace(/[（(][^（）()]*[）)]|\P{L}/gu, '');

function isPartyNameField(field: ElementFieldView): boolean {
  const { section, group_label: group, label, input_type: type } = field;
  // Claims and facts name other people, such as children and insurers. A choice (抚养方：原告) holds no name.
  if (type === 'choice' || /事实|请求(?!人)/.test(section)) return false;
  return PARTY_LABEL.test(wordsOf(field)) && !NOT_A_PARTY_LABEL.test(group + label);
}

/** Names by their fields. An empty one says that there is no such party. */
type Parties = ReadonlyMap<string, string>;

export function partiesIn(
  fields: readonly ElementFieldView[],
  values: Readonly<Record<string, unknown>>,
): Parties {
  const names = fields.filter(isPartyNameField).flatMap(({ field_id: id }) => {
    const name = ownValue(values, id);
    return typeof name === 'string' && !hasPlaceholder(name) ? [[id, name.trim()] as const] : [];
  });
  return new Map(names);
}

/** For each field about a party, the field above it in the same part of the form that holds the party's name. */
function mapFieldsToParties(fields: readonly ElementFieldView[]): ReadonlyMap<string, string | undefined> {
  const nameFields: ElementFieldView[] = [];
  const partyFieldOf = (field: ElementFieldView) => {
    if (isPartyNameField(field)) nameFields.push(field);
    const inSamePart = nameFields.filter((name) => name === field || areInSamePart(name, field));
    // 被告一电话 may follow 被告二姓名: the label tells whose it is.
    const shared = inSamePart.map((name) => sharedStart(name.label, field.label));
    return inSamePart[shared.lastIndexOf(Math.max(...shared))];
  };
  return new Map(fields.map((field) => [field.field_id, partyFieldOf(field)?.field_id]));
}

/** How many characters both labels begin with. A single one says nothing: 出借人, 出生日期. */
function sharedStart(one: string, other: string): number {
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
 * Empty texts say that a party leaves, and are about nobody else. Otherwise they don't count: some models give one for
 * whatever they don't know.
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

/** Some models give the names as they were quoted to them, and a court's form shows them as they are given. */
export function unquotePartyNames(
  fields: readonly ElementFieldView[],
  given: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const names = Array.from(partiesIn(fields, given), ([id, name]) => [id, name.replace(QUOTED, '$1')]);
  return { ...given, ...Object.fromEntries(names) };
}

/** Two names are the same where these texts are. Quotation marks don't count. */
export const normalizePartyName = (name: string): string =>
  normalizeName(name).replace(/\p{Quotation_Mark}/gu, '');

const isSameName = (one = '', other = '') => normalizePartyName(one) === normalizePartyName(other);

/** Whether both name the same parties, and any at all. */
export function areSameParties(one: Parties, other: Parties): boolean {
  const ids = [...one.keys(), ...other.keys()];
  return ids.some((id) => one.get(id)) && ids.every((id) => isSameName(one.get(id), other.get(id)));
}

/** The names of known parties who leave. Not all can. */
function findLeavingParties(known: Parties, given: Parties): string[] {
  const leaving = [...known.keys()].filter((id) => given.get(id) === '');
  return leaving.length < known.size ? leaving : [];
}

/** What is known, without the parties who leave. */
export function removeLeavingParties(
  fields: readonly ElementFieldView[],
  known: ElementValues,
  given: Readonly<Record<string, unknown>>,
): ElementValues {
  const leaving = findLeavingParties(partiesIn(fields, known), partiesIn(fields, given));
  const partyFieldByField = mapFieldsToParties(fields);
  const isStaying = ([id]: readonly [string, string]) => !leaving.includes(partyFieldByField.get(id) ?? '');
  return Object.fromEntries(Object.entries(known).filter(isStaying));
}

/** Whether a known party leaves or gets another name. New ones may join. */
export function arePartiesChanged(known: Parties, given: Parties): boolean {
  const isRenamed = ([id, name]: readonly [string, string]) =>
    known.has(id) && name !== '' && !isSameName(known.get(id), name);
  return findLeavingParties(known, given).length > 0 || [...given].some(isRenamed);
}
