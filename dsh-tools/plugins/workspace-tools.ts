// Lets the model find and read the files of the workspace in which the question was asked.
import { createHostPlugin } from '../hostTool.ts';

/** Tells the model how to recognize its own drafts if several clients have drafts with the same name. */
const ORIGIN_NOTE =
  '助手写的文件带 origin：用户问你写的文件时，用“本对话写的”；“另一个对话写的”可能属于别的当事人。';

const sharedSettings = { face: 'workspaceTools', route: 'workspace.read' } as const;

export default createHostPlugin(
  {
    ...sharedSettings,
    name: 'workspace_list',
    description: `列出用户当前工作空间中的文件，本对话写的在前，其余最近修改的在前。只返回 fileId、文件名、类型、大小和修改时间，不含内容。${ORIGIN_NOTE}结果带 pageToken 时还有下一页；没有 pageToken 而 truncated 为 true 时，还有文件没有列出：请用 workspace_search 查找，勿断言文件不存在。`,
    properties: {
      pageSize: { type: 'integer', minimum: 1, maximum: 200, description: '每页文件数，默认 50' },
      pageToken: { type: 'string', description: '上一页结果给出的 pageToken；第一页不填' },
    },
  },
  {
    ...sharedSettings,
    name: 'workspace_search',
    description: `按文件名查找当前工作空间中的文件以及本会话的附件。只比对文件名，不搜索内容；返回 fileId 等信息，随后可用 workspace_read 读取。${ORIGIN_NOTE}`,
    properties: {
      query: { type: 'string', description: '文件名中包含的文字，1 至 128 字' },
      limit: { type: 'integer', minimum: 1, maximum: 20, description: '最多返回几个文件，默认 10' },
    },
    required: ['query'],
  },
  {
    ...sharedSettings,
    name: 'workspace_read',
    description:
      '读取工作空间中一个文件的文字内容（图片会识别其中的文字）。文件过长时会先返回分段说明，再按说明用 segment 逐段读取。正文只在当次回答中可见：以后显示“已不可用”时，文件仍在，需要时请重新读取，勿凭记忆作答。',
    properties: {
      fileId: {
        type: 'string',
        description: 'workspace_list 或 workspace_search 给出的 fileId，以 lf_ 开头',
      },
      segment: { type: 'integer', minimum: 1, maximum: 10000, description: '长文件的第几段，从 1 开始' },
    },
    required: ['fileId'],
  },
);
