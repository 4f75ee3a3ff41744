// Handles the page's requests to the agent. Checks the channel, the sender and the payload, in this order, and then
// calls the channel's handler. If the handler throws, the page gets only a general error.
import type { AgentAnswer, AgentRequest, AgentResult } from '#shared/protocol/agentRequests.ts';
import {
  DSH_BRIDGE_CHANNELS,
  type DshBridgeChannel,
  type DshBridgeResult,
} from '#shared/protocol/bridgeTables.ts';
import { isOneOf, PROTOCOL_VERSION } from '#shared/protocol/index.ts';
import type { Caller } from '../../../common/callerCheck.ts';
import { errorText } from '../../../common/errorText.ts';
import { getGrayscalePolicySnapshot, noteGrayscalePolicyVoktToken } from '../../grayscalePolicy.ts';
import type { Bridge } from '../bridge.ts';
import { handleSubscribe } from '../following/subscriptions.ts';
import { handlePrompt } from '../prompts/prompt.ts';
import { err, notImplemented, ok, sanitizeCode } from '../results.ts';
import { handleArtifacts } from '../services/artifacts.ts';
import { handlePurgeSession } from '../services/purge.ts';
import { listRunningWork } from '../turns/workUnderWay.ts';
import { checkPayload, verifySender } from './payloadCheck.ts';
import {
  handleAccessMode,
  handleBootstrapGatewaySession,
  handleCancel,
  handleCreateSession,
  handleExportConversation,
  handleLegalRetrievalSupplement,
  handleSpawnRuns,
} from './sessionChannels.ts';

/**
 * Ties a handler's request and answer to its channel. A handler may answer at once or with a
 * promise; the `await` in `dispatch` copes with both.
 */
type Handler<Channel extends DshBridgeChannel> = (
  bridge: Bridge,
  request: AgentRequest<Channel>,
  caller: Caller,
) => AgentResult<Channel> | Promise<AgentResult<Channel>>;

/**
 * The mapped type demands an entry for each channel, so a channel added to `DshBridgeChannel`
 * doesn't compile until it has a handler here. The arrow functions look up `decisions` at the time
 * of the request and call its methods on it, so `this` is kept.
 */
const HANDLER_BY_CHANNEL: { readonly [Channel in DshBridgeChannel]: Handler<Channel> } = {
  'dsh.status': handleStatus,
  'dsh.createSession': handleCreateSession,
  'dsh.prompt': handlePrompt,
  'dsh.bindResources': notImplemented,
  'dsh.unbindResources': notImplemented,
  'dsh.cancel': handleCancel,
  'dsh.decideApproval': ({ decisions }, request) => decisions.decideApproval(request),
  'dsh.subscribe': handleSubscribe,
  'dsh.bootstrapGatewaySession': handleBootstrapGatewaySession,
  'dsh.artifacts': handleArtifacts,
  'dsh.getRuntimePolicy': handleGetRuntimePolicy,
  'dsh.accessMode': handleAccessMode,
  'dsh.purgeSession': handlePurgeSession,
  'dsh.answerUserQuestion': ({ decisions }, request) => decisions.answerUserQuestion(request),
  'dsh.spawnRuns': handleSpawnRuns,
  'dsh:legal-retrieval-supplement': handleLegalRetrievalSupplement,
  'dsh.cloudDelegateConversations': handleCloudDelegateConversations,
  'dsh.exportConversation': handleExportConversation,
};

export async function dispatch(
  bridge: Bridge,
  channel: string,
  caller: Caller,
  input: unknown,
): Promise<DshBridgeResult> {
  const { deps, logger } = bridge;
  // Must come before the table lookup: only a listed name may select a handler, and the check
  // narrows the string to a channel type.
  if (!isOneOf(channel, DSH_BRIDGE_CHANNELS)) {
    logger.warn(`dsh bridge rejected unknown channel: ${sanitizeCode(channel)}`);
    return err('channel-rejected', 'unknown ipc channel', false);
  }
  const sender = verifySender(deps, logger, caller);
  if (!sender.ok) return sender;
  // The default counts UTF-8 bytes rather than characters: `问` counts as 3.
  const payload = checkPayload(channel, input, deps.measureBytes ?? Buffer.byteLength);
  if (!payload.ok) return payload;
  try {
    // Without `await`, a promise that rejects later would escape this `try`, and its error would
    // reach the caller instead of the general one.
    return await callHandler(channel, bridge, payload.input, caller);
  } catch (error) {
    logger.error(`${channel} handler failed: ${errorText(error)}`);
    return err('internal-error', 'internal error', false);
  }
}

/**
 * One type parameter links the table entry with the request. In `dispatch` the channel is a union,
 * for which the compiler couldn't match the two.
 */
function callHandler<Channel extends DshBridgeChannel>(
  channel: Channel,
  bridge: Bridge,
  request: AgentRequest<Channel>,
  caller: Caller,
): AgentResult<Channel> | Promise<AgentResult<Channel>> {
  return HANDLER_BY_CHANNEL[channel](bridge, request, caller);
}

/**
 * Without an engine manager the answer is `stopped` with the host's own protocol version, and the
 * sessions and running work aren't looked at. Otherwise status and version come from the manager's
 * health.
 */
function handleStatus(bridge: Bridge): AgentResult<'dsh.status'> {
  const { deps, pendingPrompts, subscriptions } = bridge;
  const manager = deps.getManager();
  if (manager === null) return ok({ status: 'stopped', protocolVersion: PROTOCOL_VERSION });
  const { status, protocolVersion } = manager.health();
  // Until a subscription is up to date, its session may have a running turn that the host doesn't know about.
  const promptedSessionIds = [
    ...[...pendingPrompts].filter(({ isStopped }) => !isStopped),
    ...[...subscriptions.values()].filter(({ isUpToDate }) => !isUpToDate),
  ].map(({ sessionId }) => sessionId);
  // A session can be listed twice here, once for a prompt that hasn't been stopped and once for a
  // subscription that isn't up to date.
  const promptedSessions = { promptedSessionIds } satisfies Partial<AgentAnswer<'dsh.status'>>;
  const runningWork = { workUnderWay: listRunningWork(bridge) } satisfies Partial<AgentAnswer<'dsh.status'>>;
  // Spreading `false` adds no property, so an idle host answers with `status` and
  // `protocolVersion` alone; empty lists are left out.
  return ok({
    status,
    protocolVersion,
    ...(promptedSessionIds.length > 0 && promptedSessions),
    ...(runningWork.workUnderWay.length > 0 && runningWork),
  });
}

function handleGetRuntimePolicy(
  _: Bridge,
  { voktToken }: AgentRequest<'dsh.getRuntimePolicy'>,
): AgentResult<'dsh.getRuntimePolicy'> {
  // Comes before the snapshot is read, so that the answer can take the token into account. A
  // missing or empty token isn't noted.
  if (voktToken) noteGrayscalePolicyVoktToken(voktToken);
  return ok(getGrayscalePolicySnapshot());
}

function handleCloudDelegateConversations({
  delegatedConversations,
}: Bridge): AgentResult<'dsh.cloudDelegateConversations'> {
  return ok({ conversationIds: delegatedConversations?.list() ?? [] });
}
