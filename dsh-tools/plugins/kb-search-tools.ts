// Lets the model search the knowledge bases that the user has attached to the question.
import { createHostPlugin } from '../hostTool.ts';

export default createHostPlugin({
  face: 'kbSearchTools',
  route: 'kb.search',
  name: 'kb_search',
  description:
    '检索用户挂载的知识库。只能检索用户消息中列出的知识库。每轮可检索 4 次；返回 KB_SEARCH_TURN_LIMIT 且带 extensionGranted 时还可再检索 4 次，否则用已有结果作答。',
  properties: {
    knowledgeBaseId: { type: 'string', description: '挂载清单中的 knowledge_base_id' },
    query: { type: 'string', description: '要查的问题，不超过 500 字' },
  },
  required: ['knowledgeBaseId', 'query'],
});
