// Lets the model mask personal data in copies of the user's files.
import { createHostPlugin } from '../hostTool.ts';
import { MATERIALS_SCHEMA } from '../readingTool.ts';

/**
 * Passes one declaration to createHostPlugin, with the same face as the tools that
 * createReadingPlugin makes. Only `resources` is required; the limit of 8 files that the reading
 * tools add isn't set here, while `extraTerms` takes at most 50.
 */
export default createHostPlugin({
  face: 'documentReadingTools',
  route: 'file.desensitization',
  name: 'file_desensitization',
  description:
    '在用户本机对文件脱敏，脱敏后的副本写入工作空间的产出文件区，原文件不变。只返回处理情况，不返回文件内容。用户在设置面板中的选择优先于这里的参数。',
  properties: {
    resources: MATERIALS_SCHEMA,
    maskChar: { type: 'string', description: '遮盖字符，默认 *' },
    extraTerms: {
      type: 'array',
      items: { type: 'string' },
      maxItems: 50,
      description: '另外要遮盖的词语，每个不超过 64 字',
    },
    focus: { type: 'string', description: '用户对脱敏范围的补充要求' },
  },
  required: ['resources'],
});
