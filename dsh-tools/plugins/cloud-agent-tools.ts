// Lets the model hand a professional task to the cloud agent and wait for the result.
import { DSH_CAPABILITY_RULES } from '#shared/routeDecision.ts';
import { createHostPlugin } from '../hostTool.ts';

/**
 * Declares a tool that sends a task to the host and waits for its answer, with no timeout of its
 * own. The ids that the model may choose and the labels that explain them both come from
 * `DSH_CAPABILITY_RULES`, so a new rule appears in both.
 */
const capabilityLabels = DSH_CAPABILITY_RULES.map(({ capabilityId, name }) => `${capabilityId}（${name}）`);

/**
 * The cloud doesn't see the conversation, so `input` must be complete. The description also warns
 * against delegating a task twice, because the user would pay again.
 */
export default createHostPlugin({
  face: 'cloudTools',
  route: 'cloud.delegate',
  name: 'cloud_delegate',
  description:
    '把一项专业法律任务交给云端专业能力完成，并等待结果（可能需要几分钟）。适合需要正式分析或成稿的任务；同一任务不要重复委托：以后显示“该委托结果已不可用”时，结果已经交给用户，再委托会重复扣除积分。返回 CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE 时，用户已选择在本机处理，请改用本地工具。',
  properties: {
    capabilityId: {
      type: 'string',
      enum: DSH_CAPABILITY_RULES.map(({ capabilityId }) => capabilityId),
      description: `专业能力：${capabilityLabels.join('、')}`,
    },
    input: {
      type: 'string',
      description: '交给云端的完整任务说明：目标、事实背景和用户的要求。云端看不到本会话，请写完整',
    },
    selectionSnapshot: {
      type: 'string',
      description: '用户消息中给出的能力选择快照（JSON 文本），原样传入；没有则不填',
    },
    attachmentRefs: {
      type: 'array',
      maxItems: 32,
      description: '用户消息中给出的附件引用，原样传入；没有则不填',
      items: {
        type: 'object',
        properties: {
          displayName: { type: 'string' },
          sourceUri: { type: 'string' },
          mimeType: { type: 'string' },
          sizeBytes: { type: 'integer' },
        },
        required: ['displayName', 'sourceUri'],
      },
    },
  },
  required: ['capabilityId', 'input'],
});
