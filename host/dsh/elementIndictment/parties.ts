// Whose pleading a court's form is: only the parties' names tell. One conversation may well lead from one client's to the
// next one's, on the same form.
import { cutText, textOrEmpty } from '../../../src/services/dsh/text.ts';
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

interface ComparedParties {
  /** The fields with a party's name that are filled in, and of which the new values say nothing. */
  readonly notGiven: readonly ElementFieldView[];
  /** One of the others gets another name. An empty text says that there is no such party. */
  readonly hasOther: boolean;
  /** The new values are more than those names. */
  readonly saysMore: boolean;
}

export function compareParties(
  fields: readonly ElementFieldView[],
  stored: ElementValues,
  given: Readonly<Record<string, unknown>>,
): ComparedParties {
  const named = fields.filter((field) => namesParty(field) && Object.hasOwn(stored, field.field_id));
  const isGiven = ({ field_id: id }: ElementFieldView) => {
    const name = given[id];
    return typeof name === 'string' && !holdsPlaceholder(name);
  };
  const isOther = ({ field_id: id }: ElementFieldView) =>
    plainName(stored[id]!) !== plainName(textOrEmpty(given[id]));
  return {
    notGiven: named.filter((field) => !isGiven(field)),
    hasOther: named.some((field) => isGiven(field) && isOther(field)),
    saysMore: Object.keys(given).some((id) => named.every((field) => field.field_id !== id)),
  };
}

/** Further on no two names differ, and a long text of nothing but accents takes seconds to compose. */
const COMPARED_LENGTH = 1000;

/** However its brackets and blanks are written. */
const plainName = (name: string) => cutText(name, COMPARED_LENGTH).normalize('NFKC').replace(/\s/g, '');
