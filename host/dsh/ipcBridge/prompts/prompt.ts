// Sends a message of the user to the engine. Before that, it waits until the engine is ready, reads the attached files,
// and applies the user's permissions and the chosen model.
import type { AgentRequest, AgentResult, OmittedFile } from '#shared/protocol/agentRequests.ts';
import { classifyDshRuntimeGate, dshRuntimeFailureCopy } from '#shared/runtimeFailureCopy.ts';
import { cutText } from '#shared/simpleValues.ts';
import { createDefaultApprovalWorkspaceContext, findChanges } from '../../../localWorkspace/access.ts';
import { buildResourceTurnContext } from '../../resourceContext/index.ts';
import { GATEWAY_ROUTE_ID } from '../../runtimeConfig.ts';
import { type Bridge, sessionRunningTurns, subscriptionsOf, turnsOf } from '../bridge.ts';
import { callSidecar, cancelAtEngine, requireClient, retryFailedEngine, waitFor } from '../engineCalls.ts';
import { followWhileQueued } from '../following/queueListener.ts';
import { failRunningTurns } from '../following/subscription.ts';
import { type BridgeFailure, err, notSignedIn, ok, runtimeUnavailable } from '../results.ts';
import { synthesizedTurnFailureFor } from '../turns/turnFailures.ts';
import { createOpenPrompt, isForMasking } from './openPrompt.ts';
import { isSendingPrompt, PendingPrompt } from './pendingPrompt.ts';

type PromptInput = AgentRequest<'dsh.prompt'>;
type PromptResult = AgentResult<'dsh.prompt'>;

const MAX_REFUSAL_LENGTH = 300;

const STOPPED = err('runtime-unavailable', '已取消发送', true);

export async function handlePrompt(bridge: Bridge, input: PromptInput): Promise<PromptResult> {
  const { sessionId } = input;
  const { promptReadinessWaitMs, promptReadinessPollMs, getGatewaySession } = bridge.deps;
  const pendingPrompt = new PendingPrompt(bridge, sessionId);
  if (pendingPrompt.signInId === null) return notSignedIn();
  bridge.pendingPrompts.add(pendingPrompt);
  // Find out now which case is open: the user may open another case while the engine starts or files are read.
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
    // Delays a restart of the engine, because the prompt could get lost.
    const inFlightCall = getGatewaySession?.()?.trackInFlight?.();
    try {
      // If no case was open when the question arrived, it belongs to the case that is open now.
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

async function readOpenWorkspaceId({ deps }: Bridge): Promise<string | null> {
  const { getApprovalWorkspaceContext = createDefaultApprovalWorkspaceContext } = deps;
  const workspace = await getApprovalWorkspaceContext().catch(() => null);
  return workspace?.activeWorkspaceId() ?? null;
}

function clientForNewTurn(bridge: Bridge) {
  return bridge.deps.getGatewaySession?.()?.canStartNewTurn() ? requireClient(bridge) : null;
}

/**
 * Returns the error for a prompt that has waited too long for the engine: the sign-in has expired, or the engine isn't
 * ready.
 */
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

/**
 * Returns false if another prompt of the session is being sent, or if this prompt selects a model while a turn is
 * running or waiting.
 */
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
      // The engine has already accepted the prompt, so it must be cancelled there.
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
  /** The text as the engine gets and stores it. Each attached file is represented by a marker line. */
  readonly text: string;
  readonly droppedFiles: readonly OmittedFile[];
}

async function attachFiles(
  bridge: Bridge,
  { sessionId, requestId, text, resourceRefs = [], localToolIntent, delegation }: PromptInput,
  pendingPrompt: PendingPrompt,
): Promise<PreparedMessage | BridgeFailure> {
  if (resourceRefs.length === 0) return { ok: true, text, droppedFiles: [] };
  const resolution = await pendingPrompt.unlessStopped(
    bridge.promptFiles.resolve(resourceRefs, {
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

async function applyPermissions(
  { decisions, logger }: Bridge,
  { sessionId }: PromptInput,
  pendingPrompt: PendingPrompt,
): Promise<BridgeFailure | null> {
  const applier = decisions.tierApplier();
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
  const result = await pendingPrompt.unlessStopped(
    callSidecar(bridge, 'selectModel', async () => client.sessionSelectModel?.(request)),
  );
  if (result === null) return STOPPED;
  if (!result.ok) return result;
  const selected = result.value?.selected;
  return selected?.provider === GATEWAY_ROUTE_ID && selected.model === modelAlias
    ? null
    : err('sidecar-rpc-failed', '所选模型未生效，请重新选择后重试', false);
}

async function sendToEngine(
  bridge: Bridge,
  { sessionId, requestId }: PromptInput,
  text: string,
  workspaceId: string | null,
): Promise<BridgeFailure | null> {
  // The engine may have restarted while the files were read, so get its current client.
  const client = requireClient(bridge);
  if (client === null) return runtimeUnavailable();
  rememberWorkspace(bridge, { sessionId, requestId }, workspaceId);
  const isNext = turnsOf(bridge, sessionId).markSent(requestId);
  if (isNext) bridge.contextStore.markStarted(sessionId, requestId);
  else followWhileQueued(bridge, sessionId, client);
  const content = [{ type: 'text', text }];
  const result = await callSidecar(bridge, 'prompt', () =>
    client.sessionPrompt({ requestId, sessionId, mode: 'queue', content }),
  );
  if (!result.ok) {
    // If other prompts are ahead in the queue, the running turn is one of theirs: leave it alone.
    if (!isNext) return result;
    const failure = synthesizedTurnFailureFor(result.error.code);
    for (const subscription of subscriptionsOf(bridge, sessionId)) failRunningTurns(subscription, failure);
    return result;
  }
  return result.value?.accepted === true
    ? null
    : err('sidecar-rpc-failed', 'sidecar rpc returned invalid prompt info', false);
}

/**
 * Stores the case in which the question was asked. If the page sends the same prompt again, the stored case stays: the
 * engine may have received the prompt the first time, even if sending it seemed to fail.
 */
function rememberWorkspace(
  { promptWorkspaces }: Bridge,
  { sessionId, requestId }: Pick<PromptInput, 'sessionId' | 'requestId'>,
  workspaceId: string | null,
): void {
  if (workspaceId !== null && promptWorkspaces.get(sessionId, requestId) === null)
    promptWorkspaces.put(sessionId, requestId, workspaceId);
}
