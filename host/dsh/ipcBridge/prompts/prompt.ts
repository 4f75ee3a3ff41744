// Turns one message of the user into a turn of the engine: waits until it can be taken, gets its files, brings the
// session's permissions and model in line, and hands it over.
import type {
  AgentRequest,
  AgentResult,
  DroppedFile,
} from '../../../../src/services/dsh/protocol/agentRequests.ts';
import type { ResourceRef } from '../../../../src/services/dsh/protocol/index.ts';
import {
  classifyDshRuntimeGate,
  dshRuntimeFailureCopy,
} from '../../../../src/services/dsh/runtimeFailureCopy.ts';
import { cutText } from '../../../../src/services/dsh/text.ts';
import { createDefaultApprovalWorkspaceContext, findChanges } from '../../../localWorkspace/access.ts';
import type { PromptFileResolution } from '../../resourceContext/attachedFiles.ts';
import { buildResourceTurnContext, resolveWorkspaceResourceRefs } from '../../resourceContext/index.ts';
import { GATEWAY_ROUTE_ID } from '../../runtimeConfig.ts';
import { type Bridge, sessionRunningTurns, subscriptionsOf, turnsOf } from '../bridge.ts';
import { callSidecar, cancelAtEngine, requireClient, retryFailedEngine, waitFor } from '../engineCalls.ts';
import { listenForQueue } from '../following/queueListener.ts';
import { failRunningTurns } from '../following/subscription.ts';
import type { PromptFiles } from '../parts.ts';
import { type BridgeFailure, err, notSignedIn, ok, runtimeUnavailable } from '../results.ts';
import { synthesizedTurnFailureFor } from '../turns/turnFailures.ts';
import { isSendingPrompt, PendingPrompt } from './promptHandover.ts';
import { createOpenPrompt, isForMasking } from './promptRecords.ts';

type PromptInput = AgentRequest<'dsh.prompt'>;
type PromptResult = AgentResult<'dsh.prompt'>;

const MAX_REFUSAL_LENGTH = 300;

const STOPPED = err('runtime-unavailable', '已取消发送', true);

export async function handlePrompt(bridge: Bridge, input: PromptInput): Promise<PromptResult> {
  const { sessionId } = input;
  const { promptReadinessWaitMs, promptReadinessPollMs, getGatewaySession } = bridge.deps;
  const pendingPrompt = new PendingPrompt(bridge, sessionId);
  if (pendingPrompt.signIn === null) return notSignedIn();
  bridge.pendingPrompts.add(pendingPrompt);
  const questionWorkspaceId = readOpenWorkspaceId(bridge);
  retryFailedEngine(bridge);
  try {
    await pendingPrompt.unlessStopped(questionWorkspaceId.then(findChanges));
    const stoppedOrReady = await waitFor(
      bridge,
      () => pendingPrompt.isStopped || clientForNewTurn(bridge),
      promptReadinessWaitMs,
      promptReadinessPollMs,
    );
    if (pendingPrompt.isStopped) return STOPPED;
    if (stoppedOrReady === null) return gateTimeoutError(bridge);
    if (!canAdmit(bridge, input)) return err('runtime-unavailable', '当前回答尚未结束，请稍后发送', true);
    pendingPrompt.isAdmitted = true;
    // Keeps the engine from being restarted before it has the prompt.
    const inFlightCall = getGatewaySession?.()?.trackInFlight?.();
    try {
      // Before the first sign-in no case is open.
      return await prepareAndSend(
        bridge,
        input,
        pendingPrompt,
        (await questionWorkspaceId) ?? (await readOpenWorkspaceId(bridge)),
      );
    } finally {
      inFlightCall?.release();
    }
  } finally {
    bridge.pendingPrompts.delete(pendingPrompt);
  }
}

/** Until the engine has started and the files are read, the user may open another case. */
async function readOpenWorkspaceId({ deps }: Bridge): Promise<string | null> {
  const { getApprovalWorkspaceContext = createDefaultApprovalWorkspaceContext } = deps;
  const workspace = await getApprovalWorkspaceContext().catch(() => null);
  return workspace?.activeWorkspaceId() ?? null;
}

function clientForNewTurn(bridge: Bridge) {
  return bridge.deps.getGatewaySession?.()?.canStartNewTurn() ? requireClient(bridge) : null;
}

export function gateTimeoutError({ deps }: Bridge): BridgeFailure {
  const gateway = deps.getGatewaySession?.() ?? null;
  const health = gateway?.health?.();
  const scenario = classifyDshRuntimeGate({
    managerStatus: deps.getManager()?.health().status ?? 'stopped',
    gatewayStatus: health?.status ?? null,
    canStartNewTurn: gateway?.canStartNewTurn() ?? false,
    gatewayDetail: health?.detail ?? null,
  });
  const { bridgeCode } = dshRuntimeFailureCopy(scenario);
  return bridgeCode === 'auth-required' ? notSignedIn() : runtimeUnavailable();
}

/** A model is never switched under a running turn, nor under a prompt that waits for its own. */
function canAdmit(bridge: Bridge, { sessionId, modelAlias }: PromptInput): boolean {
  if (isSendingPrompt(bridge, sessionId)) return false;
  const turns = turnsOf(bridge, sessionId);
  const isFollowed = subscriptionsOf(bridge, sessionId).some(({ lastActivityAt }) => lastActivityAt !== null);
  const isIdle = sessionRunningTurns(bridge, sessionId) === 0;
  if (isFollowed && isIdle) turns.forgetLostPrompts();
  return modelAlias === undefined || (isIdle && !turns.hasPromptAtEngine);
}

async function prepareAndSend(
  bridge: Bridge,
  input: PromptInput,
  pendingPrompt: PendingPrompt,
  workspaceId: string | null,
): Promise<PromptResult> {
  const { sessionId, requestId } = input;
  const turns = turnsOf(bridge, sessionId);
  const isNewPrompt = turns.addPrompt(createOpenPrompt(bridge, input, workspaceId));
  let isAccepted = false;
  try {
    const message = await attachFiles(bridge, input, pendingPrompt);
    if (!message.ok) return message;
    const refusal =
      (await applyPermissions(bridge, input, pendingPrompt)) ??
      (await selectModel(bridge, input, pendingPrompt)) ??
      (pendingPrompt.isStopped ? STOPPED : await sendToEngine(bridge, input, message.text, workspaceId));
    if (refusal !== null) return refusal;
    isAccepted = true;
    turns.markAccepted(requestId);
    if (pendingPrompt.isStopped) {
      // Too late to keep it from the engine.
      void cancelAtEngine(bridge, sessionId);
      return STOPPED;
    }
    return ok(message.droppedFiles.length > 0 ? { droppedFiles: message.droppedFiles } : null);
  } finally {
    if (isNewPrompt && !isAccepted) turns.withdraw(requestId);
  }
}

interface PreparedMessage {
  readonly ok: true;
  /** As the engine gets and stores it: with a marker line for each file. */
  readonly text: string;
  readonly droppedFiles: readonly DroppedFile[];
}

async function attachFiles(
  bridge: Bridge,
  { sessionId, requestId, text, resourceRefs = [], localToolIntent, delegation }: PromptInput,
  pendingPrompt: PendingPrompt,
): Promise<PreparedMessage | BridgeFailure> {
  if (resourceRefs.length === 0) return { ok: true, text, droppedFiles: [] };
  const resolution = await pendingPrompt.unlessStopped(
    resolveFiles(bridge, resourceRefs, {
      namesOnly: isForMasking(localToolIntent),
      isForCloud: delegation !== undefined,
      isStopped: () => pendingPrompt.isStopped,
    }),
  );
  if (resolution === null) return STOPPED;
  const { logger, contextStore } = bridge;
  if (!resolution.ok) {
    const { code, message, fileIndex } = resolution;
    logger.warn(`dsh.prompt resource rejected: code=${code} file=${fileIndex + 1}`);
    const reason = cutText(message.trim(), MAX_REFUSAL_LENGTH);
    return err(code, reason || `workspace resource rejected (${code}) at file ${fileIndex + 1}`, false);
  }
  const { files, droppedFiles } = resolution;
  if (droppedFiles.length > 0) logger.warn(`dsh.prompt dropped files: count=${droppedFiles.length}`);
  if (files.length === 0) return { ok: true, text, droppedFiles };
  const context = buildResourceTurnContext({ userText: text, files });
  const { durableUserText, durableResourceRefs: markerLines, modelContext, auditMetadata } = context;
  logger.info(`dsh.prompt resources: ${JSON.stringify(auditMetadata)}`);
  contextStore.register({
    sessionId,
    requestId,
    markerLines,
    modelContext,
    auditMetadata,
    isWaiting: true,
  });
  return { ok: true, text: [durableUserText, ...markerLines].join('\n'), droppedFiles };
}

async function resolveFiles(
  { parts }: Bridge,
  refs: readonly ResourceRef[],
  options: Parameters<PromptFiles['resolve']>[1],
): Promise<PromptFileResolution> {
  return parts.promptFiles?.resolve(refs, options) ?? resolveWorkspaceResourceRefs(refs, null);
}

async function applyPermissions(
  { parts, logger }: Bridge,
  { sessionId }: PromptInput,
  pendingPrompt: PendingPrompt,
): Promise<BridgeFailure | null> {
  const applier = parts.decisions?.tierApplier();
  if (applier === undefined) return null;
  const outcome =
    applier === null
      ? ({ ok: false, reason: 'no applier' } as const)
      : await pendingPrompt.unlessStopped(applier.ensureAppliedStrict(sessionId));
  if (outcome === null) return STOPPED;
  if (outcome.ok) return null;
  logger.warn(
    `prompt blocked: native permission preset not applied (session=${sessionId.slice(0, 8)}… reason=${outcome.reason})`,
  );
  return err('runtime-unavailable', '权限模式尚未生效，请稍后重试', true);
}

async function selectModel(
  bridge: Bridge,
  { sessionId, modelAlias }: PromptInput,
  pendingPrompt: PendingPrompt,
): Promise<BridgeFailure | null> {
  if (modelAlias === undefined) return null;
  const client = requireClient(bridge);
  if (client === null) return runtimeUnavailable();
  if (!client.sessionSelectModel)
    return err('sidecar-rpc-failed', '当前引擎不支持模型切换，请升级客户端', false);
  const request = { sessionId, provider: GATEWAY_ROUTE_ID, model: modelAlias };
  const answer = await pendingPrompt.unlessStopped(
    callSidecar(bridge, 'selectModel', async () => client.sessionSelectModel?.(request)),
  );
  if (answer === null) return STOPPED;
  if (!answer.ok) return answer;
  const selected = answer.value?.selected;
  return selected?.provider === GATEWAY_ROUTE_ID && selected.model === modelAlias
    ? null
    : err('sidecar-rpc-failed', '所选模型未生效，请重新选择后重试', false);
}

/** Reading files may have taken minutes, so the client is looked up anew. */
async function sendToEngine(
  bridge: Bridge,
  { sessionId, requestId }: PromptInput,
  text: string,
  workspaceId: string | null,
): Promise<BridgeFailure | null> {
  const client = requireClient(bridge);
  if (client === null) return runtimeUnavailable();
  rememberWorkspace(bridge, { sessionId, requestId }, workspaceId);
  const isNext = turnsOf(bridge, sessionId).markSent(requestId);
  if (isNext) bridge.contextStore.markStarted(sessionId, requestId);
  else listenForQueue(bridge, sessionId, client);
  const content = [{ type: 'text', text }];
  const answer = await callSidecar(bridge, 'prompt', () =>
    client.sessionPrompt({ requestId, sessionId, mode: 'queue', content }),
  );
  if (!answer.ok) {
    // Where others are ahead, the turn that runs is one of theirs.
    if (!isNext) return answer;
    const failure = synthesizedTurnFailureFor(answer.error.code);
    for (const subscription of subscriptionsOf(bridge, sessionId)) failRunningTurns(subscription, failure);
    return answer;
  }
  return answer.value?.accepted === true
    ? null
    : err('sidecar-rpc-failed', 'sidecar rpc returned invalid prompt info', false);
}

/**
 * The engine may have got a prompt whose sending fails, also where the page repeats it later: its files must not go to
 * the case that is open by then.
 */
function rememberWorkspace(
  { promptWorkspaces }: Bridge,
  { sessionId, requestId }: Pick<PromptInput, 'sessionId' | 'requestId'>,
  workspaceId: string | null,
): void {
  if (workspaceId !== null && promptWorkspaces.get(sessionId, requestId) === null)
    promptWorkspaces.put(sessionId, requestId, workspaceId);
}
