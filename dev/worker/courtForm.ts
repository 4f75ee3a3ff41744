// A short court form, the only one that this worker has. Defines the form's fields, and creates the document from their
// values.
import { isRecord, textOrEmpty, toText } from '#shared/simpleValues.ts';
import { WorkFailure } from './failure.ts';
import type { Params } from './main.ts';
import { escapeMarkdown } from './markdown.ts';
import { writeDocument } from './writing.ts';

/**
 * The order of `fields` is the order of the lines in the document, and a section comes where its
 * first field stands. Values are looked up by `field_id`, so a changed id no longer finds the
 * values sent under the old one.
 */
const FORM = {
  template_id: 'sales-contract-complaint',
  title: '民事起诉状（买卖合同纠纷）',
  case_type: '买卖合同纠纷',
  category: '民事',
  document_type: '起诉状',
  source_checksum: 'stand-in-form-1',
  fields: [
    createField('plaintiff_name', '原告姓名', '当事人信息'),
    createField('plaintiff_sex', '原告性别', '当事人信息', { options: ['男', '女'] }),
    createField('plaintiff_id', '原告证件号码', '当事人信息'),
    createField('defendant_name', '被告名称', '当事人信息'),
    // The user needs to fill in only one of the next two fields.
    createField('defendant_company', '被告公司类型', '当事人信息', {
      options: ['有限责任公司', '股份有限公司'],
      kind: 'organization_type_choice',
    }),
    createField('defendant_other', '被告其他单位类型', '当事人信息', {
      options: ['合伙企业', '个体工商户'],
      kind: 'organization_type_choice',
    }),
    createField('defendant_owner', '被告所有制', '当事人信息', {
      options: ['国有', '民营', '其他'],
      kind: 'organization_ownership_choice',
    }),
    createField('defendant_owner_detail', '被告所有制说明', '当事人信息', { kind: 'ownership_other_detail' }),
    createField('police', '需要公安机关协助', '诉讼请求', {
      options: ['是', '否'],
      kind: 'police_assistance_choice',
    }),
    createField('police_clues', '协助线索', '诉讼请求', { kind: 'police_assistance_clues' }),
    createField('claim', '诉讼请求', '诉讼请求'),
    createField('facts', '事实与理由', '事实与理由'),
  ],
};

/**
 * Whether a field is a choice follows from its options alone: `plaintiff_sex` has two and becomes
 * a choice, `plaintiff_name` has none and becomes text.
 */
function createField(
  id: string,
  label: string,
  section: string,
  { options = [], kind = '' }: { readonly options?: readonly string[]; readonly kind?: string } = {},
) {
  return {
    field_id: id,
    label,
    input_type: options.length > 0 ? 'choice' : 'text',
    options,
    section,
    group_label: section,
    semantic_kind: kind,
    table_index: 0,
  };
}

/**
 * One shared character is enough for a match: 买房 finds the form because 买 is in its title, while
 * "abc" gives an empty list with a total of 0. A blank query finds it, too. The entry comes
 * without its fields, which `getTemplate` returns.
 */
export function findTemplates({ query }: Params): object {
  const { fields: _, ...entry } = FORM;
  const searchText = textOrEmpty(query).trim();
  const templates =
    searchText === '' || [...searchText].some((character) => FORM.title.includes(character)) ? [entry] : [];
  return { templates, total: templates.length };
}

export function getTemplate({ template_id: id }: Params): object {
  if (id !== FORM.template_id) throw new WorkFailure('template-not-found');
  return FORM;
}

export async function renderForm(params: Params, signal: AbortSignal): Promise<object> {
  // Called for its check alone: an unknown id throws here, before any document is written.
  getTemplate(params);
  const values = isRecord(params.values) ? params.values : {};
  // A `Map` keeps the order in which its keys were added, and fields of one section come under one
  // heading even if they stand apart in `FORM`.
  const sections = Map.groupBy(FORM.fields, ({ section }) => section);
  const parts = [...sections].flatMap(([section, fields]) => [
    `## ${section}`,
    ...fields.map(({ field_id: id, label }) => `${label}：${escapeMarkdown(toText(values[id]))}`),
  ]);
  // Anything but a list counts as no additional parties, and the form is still created.
  const repeated = Array.isArray(params.repeat_groups) ? params.repeat_groups : [];
  const otherParties = repeated.flatMap((part, index) => [`## 其他当事人（${index + 1}）`, ...linesOf(part)]);
  const document = await writeDocument([`# ${FORM.title}`, ...parts, ...otherParties], 'docx', signal);
  return { artifact_b64: document.toString('base64'), filename: `${FORM.title}.docx` };
}

/**
 * Returns one line for each value of an additional party. Accepts any nesting, because the form doesn't define how
 * these values are nested.
 */
function linesOf(part: unknown, name = '内容'): string[] {
  // Members of a list share its name, so two values under `plaintiff_name` give two lines that
  // both begin with 原告姓名. An empty list gives none.
  if (Array.isArray(part)) return part.flatMap((member) => linesOf(member, name));
  // The name is escaped along with the value, because it may be a key from the request.
  if (!isRecord(part)) return [escapeMarkdown(`${name}：${toText(part)}`)];
  const labelOf = (key: string) => FORM.fields.find(({ field_id: id }) => id === key)?.label ?? key;
  // The innermost key names the line: `{ x: { y: 'B' } }` gives y：B, and x isn't shown.
  return Object.entries(part).flatMap(([key, value]) => linesOf(value, labelOf(key)));
}
