// Lets the model read, convert and create documents on the user's computer.
import { createHostPlugin } from '../hostTool.ts';

/**
 * Declares one tool for three actions, which the host carries out. Only `action` is required,
 * because the other fields depend on it: reading and converting need `resourceId`, while
 * `generate` takes either `content` or `resourceId`. The schema doesn't express these rules; the
 * descriptions tell them to the model.
 */
export default createHostPlugin({
  face: 'docTools',
  route: 'document.capability',
  name: 'document_capability',
  description:
    '在用户本机处理文档。read 读取一个附件的文字；convert_to_pdf 把一个附件转成 PDF；generate 生成新文档。转换和生成的文件写入工作空间的产出文件区，凡是要交给用户的文件都用 generate 写出。',
  properties: {
    action: { type: 'string', enum: ['read', 'convert_to_pdf', 'generate'] },
    resourceId: {
      type: 'string',
      description:
        '用户随消息附上的文件，即资料标签中的 resourceId（如 r1）。read 和 convert_to_pdf 必填；generate 以该文件为素材时填写',
    },
    content: {
      type: 'string',
      description: 'generate 的正文，Markdown 格式，不超过 60000 字；与 resourceId 只能填一个',
    },
    format: {
      type: 'string',
      enum: ['docx', 'md', 'txt', 'csv', 'xlsx', 'pdf'],
      description: 'generate 的文件格式，默认 docx',
    },
    fileName: { type: 'string', description: 'generate 的文件名，不带扩展名，不超过 80 字' },
  },
  required: ['action'],
});
