// Lets the model draft a pleading on a court's template, field by field.
import { createHostPlugin } from '../hostTool.ts';
import { MATERIALS_SCHEMA, MAX_READ_MATERIALS } from '../readingTool.ts';

/**
 * Declares one tool for four steps that build on each other: `query` yields the `templateId` that
 * the later steps need, `prepare` the field list for `save`, and `render` the finished document.
 * Only `action` is required, as each step uses other fields. `resources` reuses the shared schema,
 * but the keys after the spread replace its limit and description.
 */
export default createHostPlugin({
  face: 'documentReadingTools',
  route: 'element.indictment',
  name: 'element_indictment',
  description:
    '按法院模板起草要素式文书，依次执行：query 查找模板；prepare 读取材料并取得模板的字段清单和已有草稿；save 保存字段值并得知还缺哪些；render 生成文书，写入工作空间。缺少的信息要向用户询问，不得编造。',
  properties: {
    action: { type: 'string', enum: ['query', 'prepare', 'save', 'render'] },
    query: { type: 'string', description: 'query：案由或文书名称' },
    templateId: { type: 'string', description: 'prepare、save、render：query 给出的模板编号' },
    resources: {
      ...MATERIALS_SCHEMA,
      maxItems: MAX_READ_MATERIALS,
      description: `prepare：${MATERIALS_SCHEMA.description}`,
    },
    values: {
      type: 'object',
      additionalProperties: { type: 'string' },
      description: 'save：字段编号与填写内容；选择类字段只能取模板给出的选项，多选用“、”分隔',
    },
    repeatGroups: {
      type: 'array',
      items: { type: 'object' },
      description: 'save：可重复部分（如多名当事人）的填写内容，每次保存都要给出全部',
    },
    confirmed: {
      type: 'array',
      items: { type: 'string' },
      description: 'save：用户已明确确认的字段编号',
    },
  },
  required: ['action'],
});
