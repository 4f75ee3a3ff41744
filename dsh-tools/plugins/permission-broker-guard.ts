// Asks the host whether a tool call may run. If this request fails, the call is denied.
import { cutText } from '#shared/simpleValues.ts';
import { ENGINE_ASK_USER_TOOL, ENGINE_PRESENT_TOOL } from '../../host/dsh/engineProfile/enginePackages.ts';
import {
  PRE_EXECUTE_DECISION_ENDPOINT_PATH,
  REASON_MAX_LENGTH,
} from '../../host/dsh/permissionBroker/preExecuteContract.ts';
import { type HostAccess, postToHost, readHostAccess } from '../hostPost.ts';
import type { EnginePlugin, PendingToolCall, ToolCallVerdict } from '../types.ts';

const UNCHECKED_TOOLS = [ENGINE_ASK_USER_TOOL, ENGINE_PRESENT_TOOL];

export default {
  async beforeToolCall(call) {
    const access = readHostAccess('preExecuteGuard');
    if (access === null || UNCHECKED_TOOLS.includes(call.toolName)) return { decision: 'proceed' };
    try {
      return await askHost(access, call);
    } catch {
      return { decision: 'deny', reason: '无法确认该操作是否获得许可，未执行' };
    }
  },
} satisfies EnginePlugin;

async function askHost(access: HostAccess, call: PendingToolCall): Promise<ToolCallVerdict> {
  const { toolName, sessionId, callId, reason, signal } = call;
  const { status, text } = await postToHost(
    access,
    PRE_EXECUTE_DECISION_ENDPOINT_PATH,
    // The host uses only this much of the reason, and refuses requests that are too long.
    { toolName, agentId: sessionId, callId, reason: reason && cutText(reason, REASON_MAX_LENGTH) },
    signal,
  );
  if (status !== 200) throw new Error(`the host answered ${status}`);
  const answer = JSON.parse(text);
  if (answer.decision === 'allow') return { decision: 'proceed' };
  if (answer.decision === 'ask') return { decision: 'ask' };
  if (answer.decision === 'deny') return { decision: 'deny', reason: answer.reason };
  throw new Error('the host gave no decision');
}
