// Lets the model search a public library of statutes.
import { createHostPlugin } from '../hostTool.ts';

/**
 * Declares one tool with a single required argument. ArgumentSchema has no field for the length of
 * a text, so the limit of 500 characters stands in the description.
 */
export default createHostPlugin({
  face: 'legalRetrievalTools',
  route: 'legal.retrieval',
  name: 'legal_retrieval',
  description:
    '检索公共法律知识库（法律法规、司法解释、指导意见）。回答中引用的法条必须来自本工具的结果。每轮可检索 4 次，请把相关问题合并成一次；返回 LEGAL_RETRIEVAL_TURN_LIMIT 且带 extensionGranted 时还可再检索 4 次，否则用已有结果作答。',
  properties: { query: { type: 'string', description: '要查的法律问题、法规名称或条号，不超过 500 字' } },
  required: ['query'],
});
