// The court's forms, of which there is one short one: what its fields are, and the document that comes of their values.
import { isRecord, textForm, textOrEmpty } from '../../src/services/dsh/text.ts';
import { WorkFailure } from './failure.ts';
import type { Params } from './main.ts';
import { markdownOf } from './markdown.ts';
import { writeDocument } from './writing.ts';

const FORM = {
  template_id: 'sales-contract-complaint',
  title: '民事起诉状（买卖合同纠纷）',
  case_type: '买卖合同纠纷',
  category: '民事',
  document_type: '起诉状',
  source_checksum: 'stand-in-form-1',
  fields: [
    field('plaintiff_name', '原告姓名', '当事人信息'),
    field('plaintiff_sex', '原告性别', '当事人信息', { options: ['男', '女'] }),
    field('plaintiff_id', '原告证件号码', '当事人信息'),
    field('defendant_name', '被告名称', '当事人信息'),
    // One of the two is enough.
    field('defendant_company', '被告公司类型', '当事人信息', {
      options: ['有限责任公司', '股份有限公司'],
      kind: 'organization_type_choice',
    }),
    field('defendant_other', '被告其他单位类型', '当事人信息', {
      options: ['合伙企业', '个体工商户'],
      kind: 'organization_type_choice',
    }),
    field('defendant_owner', '被告所有制', '当事人信息', {
      options: ['国有', '民营', '其他'],
      kind: 'organization_ownership_choice',
    }),
    field('defendant_owner_detail', '被告所有制说明', '当事人信息', { kind: 'ownership_other_detail' }),
    field('police', '需要公安机关协助', '诉讼请求', {
      options: ['是', '否'],
      kind: 'police_assistance_choice',
    }),
    field('police_clues', '协助线索', '诉讼请求', { kind: 'police_assistance_clues' }),
    field('claim', '诉讼请求', '诉讼请求'),
    field('facts', '事实与理由', '事实与理由'),
  ],
};

function field(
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

export function elementTemplates({ query }: Params): object {
  const { fields: _, ...entry } = FORM;
  const wish = textOrEmpty(query).trim();
  const templates = wish === '' || [...wish].some((sign) => FORM.title.includes(sign)) ? [entry] : [];
  return { templates, total: templates.length };
}

export function elementTemplate({ template_id: id }: Params): object {
  if (id !== FORM.template_id) throw new WorkFailure('template-not-found');
  return FORM;
}

export async function elementRender(params: Params, signal: AbortSignal): Promise<object> {
  elementTemplate(params);
  const values = isRecord(params.values) ? params.values : {};
  const sections = Map.groupBy(FORM.fields, ({ section }) => section);
  const parts = [...sections].flatMap(([section, fields]) => [
    `## ${section}`,
    ...fields.map(({ field_id: id, label }) => `${label}：${markdownOf(textForm(values[id]))}`),
  ]);
  const repeated = Array.isArray(params.repeat_groups) ? params.repeat_groups : [];
  const others = repeated.flatMap((part, index) => [`## 其他当事人（${index + 1}）`, ...linesOf(part)]);
  const document = await writeDocument([`# ${FORM.title}`, ...parts, ...others], 'docx', signal);
  return { artifact_b64: document.toString('base64'), filename: `${FORM.title}.docx` };
}

/** Of what is given for a further party, however deep it stands: the form doesn't say how. */
function linesOf(part: unknown, name = '内容'): string[] {
  if (Array.isArray(part)) return part.flatMap((member) => linesOf(member, name));
  if (!isRecord(part)) return [markdownOf(`${name}：${textForm(part)}`)];
  const labelOf = (key: string) => FORM.fields.find(({ field_id: id }) => id === key)?.label ?? key;
  return Object.entries(part).flatMap(([key, value]) => linesOf(value, labelOf(key)));
}
