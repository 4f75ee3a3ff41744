// Whose pleading a court's form is: only the parties' names tell. One conversation may well lead from one client's to the
// next one's, on the same form.
import { comparingForm } from '../../../src/services/dsh/nameSpellings.ts';
import { isBlank, ownValue } from '../../../src/services/dsh/text.ts';
import { holdsPlaceholder } from '../resourceContext/index.ts';
import type { ElementFieldView, ElementValues } from './completion.ts';

const ROLE = /原告|被告|第三人|当事人|申请人|上诉人|申诉人|答辩人|执行人/;
/** They may act for several clients, or belong to neither. */
const SOMEBODY_ELSE = /代理|代表|负责|联系|监护|证人|工作单位/;

/** "姓名" in a party's own part of the form, "被告名称", or nothing but "原告". */
function namesParty({ label, group_label: group }: ElementFieldView): boolean {
  if (SOMEBODY_ELSE.test(group + label)) return false;
  if (/^(?:单位)?(?:姓名|名称)/.test(label)) return true;
  return ROLE.test(label) && (/姓名|名称/.test(label) || label.replace(ROLE, '') === '');
}

/** Names by their fields. An empty one says that there is no such party. */
type Parties = ReadonlyMap<string, string>;

export function partiesIn(
  fields: readonly ElementFieldView[],
  values: Readonly<Record<string, unknown>>,
): Parties {
  const names = fields.filter(namesParty).flatMap(({ field_id: id }) => {
    const name = ownValue(values, id);
    return typeof name === 'string' && !holdsPlaceholder(name) ? [[id, name.trim()] as const] : [];
  });
  return new Map(names);
}

/** Each field about a party, and the one with his name, which it follows in the same part of the form. */
function fieldsOfParties(fields: readonly ElementFieldView[]): ReadonlyMap<string, string> {
  const parties = new Map<string, string>();
  let party: ElementFieldView | null = null;
  for (const field of fields) {
    if (namesParty(field)) party = field;
    if (party && isAboutParty(field, party)) parties.set(field.field_id, party.field_id);
  }
  return parties;
}

function isAboutParty(field: ElementFieldView, party: ElementFieldView): boolean {
  if (field === party) return true;
  const { table_index: table, section, group_label: group } = party;
  const isBeside = field.table_index === table && field.section === section && field.group_label === group;
  return isBeside && section + group !== '' && ['', roleIn(party)].includes(roleIn(field));
}

/** "第二原告" in "第二原告证件号码"; empty where the label names none. */
const roleIn = ({ label }: ElementFieldView) => new RegExp(`^.*?(?:${ROLE.source})`).exec(label)?.[0] ?? '';

/**
 * Empty texts say that a party leaves, and are about nobody else. Otherwise they don't count: some models give one for
 * whatever they don't know.
 */
export function withoutUnknown(
  fields: readonly ElementFieldView[],
  given: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const parties = fieldsOfParties(fields);
  const isEmpty = (id = '') => {
    const value = ownValue(given, id);
    return typeof value === 'string' && isBlank(value);
  };
  const empty = Object.keys(given).filter(isEmpty);
  if (empty.every((id) => isEmpty(parties.get(id)))) return given;
  return Object.fromEntries(Object.entries(given).filter(([id]) => !isEmpty(id)));
}

const QUOTED = /^\p{Quotation_Mark}(\P{Quotation_Mark}+)\p{Quotation_Mark}$/u;

/** Some models give the names as they were quoted to them, and a court's form shows them as they are given. */
export function withBareNames(
  fields: readonly ElementFieldView[],
  given: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const names = Array.from(partiesIn(fields, given), ([id, name]) => [id, name.replace(QUOTED, '$1')]);
  return { ...given, ...Object.fromEntries(names) };
}

/** Two names are the same where these texts are. Quotation marks don't count. */
export const nameForm = (name: string): string => comparingForm(name).replace(/\p{Quotation_Mark}/gu, '');

const isSame = (one = '', other = '') => nameForm(one) === nameForm(other);

/** Whether both name the same parties, and any at all. */
export function areSameParties(one: Parties, other: Parties): boolean {
  const ids = [...one.keys(), ...other.keys()];
  return ids.some((id) => one.get(id)) && ids.every((id) => isSame(one.get(id), other.get(id)));
}

/** The names of known parties who leave. Not all can. */
function leavingParties(known: Parties, given: Parties): string[] {
  const leaving = [...known.keys()].filter((id) => given.get(id) === '');
  return leaving.length < known.size ? leaving : [];
}

/** What is known, without the parties who leave. */
export function withoutLeaving(
  fields: readonly ElementFieldView[],
  known: ElementValues,
  given: Readonly<Record<string, unknown>>,
): ElementValues {
  const leaving = leavingParties(partiesIn(fields, known), partiesIn(fields, given));
  const parties = fieldsOfParties(fields);
  const stays = ([id]: readonly [string, string]) => !leaving.includes(parties.get(id) ?? '');
  return Object.fromEntries(Object.entries(known).filter(stays));
}

/** Whether a known party leaves or gets another name. New ones may join. */
export function arePartiesChanged(known: Parties, given: Parties): boolean {
  const isRenamed = ([id, name]: readonly [string, string]) =>
    known.has(id) && name !== '' && !isSame(known.get(id), name);
  return leavingParties(known, given).length > 0 || [...given].some(isRenamed);
}
