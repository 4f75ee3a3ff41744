// Lets the model search the public web.
import { createHostPlugin } from '../hostTool.ts';

/**
 * Declares one tool with a required query. The description refers to `legal_retrieval` by name, so
 * it has to change together with the name declared for that tool.
 */
export default createHostPlugin({
  face: 'webSearchTools',
  route: 'web.search',
  name: 'web_search',
  description:
    '联网检索公开资料，用于最新动态、政策变化等有时效的信息。结果未经核验，引用时要写明是外部资料，不能代替法律依据。返回 WEB_SEARCH_LEGAL_FIRST 时先用 legal_retrieval 检索。每轮可检索 4 次；返回 WEB_SEARCH_TURN_LIMIT 且带 extensionGranted 时还可再检索 4 次，否则用已有结果作答。',
  properties: { query: { type: 'string', description: '检索词，不超过 500 字' } },
  required: ['query'],
});
