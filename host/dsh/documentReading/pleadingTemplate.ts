// Reads a court form's fields from the document worker, and formats them for the model with the saved values.
import { cutText, isRecord, textOrEmpty } from '#shared/simpleValues.ts';
import type { ElementFieldView } from '../elementIndictment/completion.ts';
import { redactSensitiveContent } from '../resourceContext/index.ts';
import { breakUpFrameLookAlikes } from '../tools/injectionFrame.ts';
import type { ElementDraft } from './pleadingDrafts.ts';

/**
 * Further values are only counted: of 75, the first 60 are listed and one line mentions the other
 * 15.
 */
const MAX_SHOWN_VALUES = 60;
/**
 * `pleadingValues.ts` uses the same cut to recognize a text that the model copied from here, so
 * this limit also decides which part of a stored text counts as its beginning.
 */
const MAX_SHOWN_VALUE_CHARS = 120;

/**
 * Masks personal data and shortens the text for the model. In the other order, part of a phone number could remain at
 * the end.
 */
export const maskAndShorten = (value: string): string =>
  cutText(redactSensitiveContent(value).text, MAX_SHOWN_VALUE_CHARS);

/**
 * The worker's snake_case keys get camelCase names here, but the fields keep theirs, as
 * `ElementFieldView` has them.
 */
export interface ElementTemplate {
  readonly templateId: string;
  readonly title: string;
  readonly caseType: string;
  readonly category: string;
  readonly documentType: string;
  readonly sourceChecksum: string;
  readonly fields: readonly ElementFieldView[];
}

/**
 * If `fields` is no list, the template has none, and entries that aren't records are dropped, so a
 * malformed list doesn't throw.
 */
export function readTemplate(detail: Readonly<Record<string, unknown>>): ElementTemplate {
  const text = (key: string) => textOrEmpty(detail[key]);
  return {
    templateId: text('template_id'),
    title: text('title'),
    caseType: text('case_type'),
    category: text('category'),
    documentType: text('document_type'),
    sourceChecksum: text('source_checksum'),
    fields: (Array.isArray(detail.fields) ? detail.fields : []).filter(isRecord).map(readField),
  };
}

/**
 * Fills the gaps so that later code needs no checks: `options` is always a list of strings, a
 * missing type becomes `text`, and a table index that isn't a number becomes 0.
 */
function readField(field: Readonly<Record<string, unknown>>): ElementFieldView {
  const { options, table_index: tableIndex } = field;
  return {
    field_id: textOrEmpty(field.field_id),
    label: textOrEmpty(field.label),
    input_type: textOrEmpty(field.input_type) || 'text',
    options: Array.isArray(options) ? options.filter((option) => typeof option === 'string') : [],
    section: textOrEmpty(field.section),
    group_label: textOrEmpty(field.group_label),
    semantic_kind: textOrEmpty(field.semantic_kind),
    table_index: typeof tableIndex === 'number' ? tableIndex : 0,
  };
}

/**
 * Puts the template between two marker lines and the draft after them. `breakUpFrameLookAlikes`
 * goes over the lines with titles, labels and values, but not over the markers, which have to stay
 * as they are. Without a draft, the text ends at the closing marker.
 */
export function formatElementTemplateView(template: ElementTemplate, draft: ElementDraft | null): string {
  const { templateId, title, caseType, category, documentType, sourceChecksum, fields } = template;
  const checksum = sourceChecksum.slice(0, 16) || '未知';
  const templateDetails = `案由：${caseType}｜类别：${category}｜文书：${documentType}｜来源校验和：${checksum}`;
  const templateLines = [
    `模板：${title}（${templateDetails}）`,
    `模板 ID：${templateId}`,
    ...fields.flatMap((field, index) => {
      const line = describeField(field);
      // A heading appears only where the section changes, and the first field is compared with an
      // empty one. Sections '', A, A, B give headings before the second and the fourth field. This
      // relies on the fields of a section being next to each other.
      return field.section === (fields[index - 1]?.section ?? '') ? [line] : [`## ${field.section}`, line];
    }),
  ];
  return [
    '【要素式文书模板定义开始】（字段清单来自法院模板，生成时逐字段原位写入，禁止自由撰写结构）',
    ...templateLines.map(breakUpFrameLookAlikes),
    '【要素式文书模板定义结束】',
    ...describeDraft(draft).map(breakUpFrameLookAlikes),
  ].join('\n');
}

/**
 * A field f1 with two options becomes `- f1 | 性别 | choice 选项:[男/女]`. The id comes first because
 * the model has to send values under it.
 */
function describeField({ field_id: id, label, input_type: type, options }: ElementFieldView): string {
  return `- ${id} | ${label} | ${type}${options.length > 0 ? ` 选项:[${options.join('/')}]` : ''}`;
}

/**
 * A draft without values is treated like no draft. The counts in the first line cover the whole
 * draft, including values that aren't listed.
 */
function describeDraft(draft: ElementDraft | null): string[] {
  const values = Object.entries(draft?.values ?? {});
  if (!draft || values.length === 0) return [];
  const confirmed = new Set(draft.confirmed);
  const shownLines = values
    .slice(0, MAX_SHOWN_VALUES)
    .map(([id, value]) => `- ${id} ${confirmed.has(id) ? '【已确认】' : ''}= ${maskAndShorten(value)}`);
  const hiddenCount = values.length - shownLines.length;
  return [
    `【已有本地草稿】已填 ${values.length} 项（用户已确认 ${draft.confirmed.length} 项，已确认字段除非用户要求不得改写）：`,
    ...shownLines,
    ...(hiddenCount > 0 ? [`-（其余 ${hiddenCount} 项见上次报告）`] : []),
    `完成度：${draft.ready ? '已齐备' : `未齐备（缺 ${draft.missingCount ?? '?'} 项）`}`,
  ];
}
