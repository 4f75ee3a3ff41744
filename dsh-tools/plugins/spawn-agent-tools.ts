// Lets the model hand a part of its work to a sub-agent.
import { createHostPlugin } from '../hostTool.ts';

export default createHostPlugin({
  face: 'spawnAgentTools',
  route: 'spawn.agent',
  name: 'spawn_agent',
  description:
    '把一项能独立完成的子任务交给后台子助手，并等待它的结论（最长 10 分钟）。可以同时派发，最多 3 个。子助手看不到本会话，也不能向用户提问，所需信息都要写清楚；本轮附件的编号（如 r1）对它同样有效。',
  properties: {
    task: { type: 'string', description: '子任务的目标和要求，不超过 32000 字' },
    context: { type: 'string', description: '完成子任务所需的背景，原样引用，不超过 32000 字' },
  },
  required: ['task'],
  // The page finds the sub-agent's work by the id of the tool call that started the sub-agent.
  requestIdFor: ({ callId }) => callId,
});
