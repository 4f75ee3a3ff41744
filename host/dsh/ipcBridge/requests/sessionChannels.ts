// Handlers for several kinds of requests from the page, such as creating a session, cancelling an answer, or exporting
// a conversation.
import type { AgentAnswer, AgentRequest, AgentResult } from '#shared/protocol/agentRequests.ts';
import { type DshBridgeErrorCode, EXPORT_FAILURE_MESSAGES } from '#shared/protocol/bridgeTables.ts';
import { isFilled } from '#shared/simpleValues.ts';
import { errorText } from '../../../common/errorText.ts';
import { ConversationExportError } from '../../documentWorker/conversationExport.ts';
import { TURN_ID_PREFIX } from '../../eventProjection/turnId.ts';
import type { GatewayBootstrapFailure } from '../../gatewaySession/index.ts';
import {
  getSharedCloudAgentToolService,
  getSharedLegalRetrievalService,
  getSharedSpawnAgentToolService,
} from '../../tools/toolServices.ts';
import { type Bridge, currentSignInIdOf } from '../bridge.ts';
import { callSidecar, cancelAtEngine, requireClient, retryFailedEngine, waitFor } from '../engineCalls.ts';
import { cancelPendingPrompts } from '../prompts/pendingPrompt.ts';
import { err, notSignedIn, ok, runtimeUnavailable } from '../results.ts';
import { addSubAgentFileChecks } from '../services/missingFiles.ts';

/** The greatest length of a new session's id. Leaves room for the suffix that is added to it in turn ids. */
const MAX_NEW_SESSION_ID_LENGTH = 240;

export async function handleCreateSession(
  bridge: Bridge,
  { sessionId }: AgentRequest<'dsh.createSession'>,
): Promise<AgentResult<'dsh.createSession'>> {
  // A missing or empty id skips this check, and the engine is then asked for a session without
  // one. An id of 240 characters passes and one of 241 is refused. TURN_ID_PREFIX may not occur
  // anywhere in the id, not just at its start.
  if (sessionId && (sessionId.length > MAX_NEW_SESSION_ID_LENGTH || sessionId.includes(TURN_ID_PREFIX)))
    return err('invalid-request', 'sessionId must be a non-empty id', false);
  // Remembered before the wait, so that a sign-in by somebody else during the wait is noticed.
  const signInId = currentSignInIdOf(bridge);
  // Also true if nobody was signed in at the start, so a single check covers both cases.
  const hasUserChanged = () => signInId === null || currentSignInIdOf(bridge) !== signInId;
  retryFailedEngine(bridge);
  const { createSessionReadinessWaitMs, createSessionReadinessPollMs } = bridge.deps;
  // Three outcomes: a client, 'nobody' if the sign-in is missing or has changed, or null if no
  // client became available. The sign-in is checked before the client on each poll, so a ready
  // engine isn't used for the wrong user.
  const client = await waitFor(
    bridge,
    () => (hasUserChanged() ? 'nobody' : requireClient(bridge)),
    createSessionReadinessWaitMs,
    createSessionReadinessPollMs,
  );
  if (client === 'nobody') return notSignedIn();
  if (client === null) return runtimeUnavailable();
  const result = await callSidecar(bridge, 'createSession', () =>
    client.sessionCreate(sessionId ? { sessionId } : {}),
  );
  if (!result.ok) return result;
  // The fallback keeps an empty engine answer from throwing here; the missing id is then reported
  // just below.
  const { sessionId: createdId, agentPreset } = result.value ?? {};
  if (!isFilled(createdId))
    return err('sidecar-rpc-failed', 'sidecar rpc returned invalid session info', false);
  // Finds the files that sub-agents have handed over earlier. The page is told later which of these files are missing.
  if (sessionId) await addSubAgentFileChecks(bridge, sessionId);
  const preset = { agentPreset } satisfies Partial<AgentAnswer<'dsh.createSession'>>;
  // Spreading false adds nothing, so the answer has no agentPreset field at all unless the engine
  // returned a string.
  return ok({ sessionId: createdId, ...(typeof agentPreset === 'string' && preset) });
}

export async function handleCancel(
  bridge: Bridge,
  { sessionId }: AgentRequest<'dsh.cancel'>,
): Promise<AgentResult<'dsh.cancel'>> {
  const inFlightCall = bridge.deps.getGatewaySession?.()?.trackInFlight?.();
  // Taken before the engine is called, so the cloud service gets the time of the request and not
  // that of the engine's answer.
  const stoppedAt = bridge.clock.now();
  try {
    // A missing result is turned into a failure, so the code below has only two cases to tell
    // apart.
    const result = (await cancelAtEngine(bridge, sessionId)) ?? runtimeUnavailable();
    // A failed call counts as not accepted, which still lets a pending prompt be cancelled below.
    // A successful call without a proper value gives a non-boolean and is refused by the next
    // check.
    const accepted = result.ok ? result.value?.accepted : false;
    if (typeof accepted !== 'boolean')
      return err('sidecar-rpc-failed', 'sidecar rpc returned invalid cancel info', false);
    // If the user stops an answer and then quits at once, the engine may end before it can respond. The work of cloud
    // agents and sub-agents must be cancelled all the same.
    if (accepted || (!result.ok && requireClient(bridge) === null))
      void Promise.allSettled([
        getSharedCloudAgentToolService()?.cancelSessionDelegations(sessionId, stoppedAt),
        getSharedSpawnAgentToolService()?.cancelByParentSession(sessionId),
      ]);
    // If the prompt hasn't reached the engine yet, stop it here.
    if (!accepted && cancelPendingPrompts(bridge, sessionId)) return ok({ accepted: true });
    // Reached if the engine accepted, or if it didn't and no prompt was pending. A failure is
    // passed on as it is.
    return result.ok ? ok({ accepted }) : result;
  } finally {
    // Runs on the early returns and on a throw as well, so the tracked call never stays open.
    inFlightCall?.release();
  }
}

/**
 * The page gets these fixed texts and not the wording of the gateway's failure.
 */
const BOOTSTRAP_FAILURES: Readonly<
  Record<GatewayBootstrapFailure['kind'], readonly [DshBridgeErrorCode, message: string]>
> = {
  'gateway-unreachable': ['gateway-unreachable', 'gateway endpoint unreachable'],
  'auth-required': ['auth-required', 'vokt identity rejected by gateway'],
  'invalid-request': ['invalid-request', 'bootstrap request rejected'],
  'internal-error': ['internal-error', 'gateway bootstrap failed'],
};

export async function handleBootstrapGatewaySession(
  { deps }: Bridge,
  { requestId, voktToken, deviceId, modelAliases }: AgentRequest<'dsh.bootstrapGatewaySession'>,
): Promise<AgentResult<'dsh.bootstrapGatewaySession'>> {
  const gateway = deps.getGatewaySession?.() ?? null;
  if (gateway === null) return runtimeUnavailable();
  const outcome = await gateway.bootstrap({ requestId, voktToken, deviceId, modelAliases });
  if (outcome.ok) {
    // Only these two fields of the summary are passed on to the page.
    const { expiresAt, runtimeStatus } = outcome.summary;
    return ok({ expiresAt, runtimeStatus });
  }
  const { kind, retryable } = outcome.failure;
  // The type covers each kind, but a kind unknown at run time would give undefined, and taking it
  // apart would throw without the fallback.
  const [code, message] = BOOTSTRAP_FAILURES[kind] ?? BOOTSTRAP_FAILURES['internal-error'];
  // A missing retryable counts as false.
  return err(code, message, retryable === true);
}

export function handleAccessMode(
  { accessMode, decisions }: Bridge,
  input: AgentRequest<'dsh.accessMode'>,
): AgentResult<'dsh.accessMode'> {
  if (input.op === 'get')
    return ok({
      op: 'get',
      mode: accessMode.current(),
      aiRead: accessMode.aiRead(),
      legacyFullAccess: accessMode.needsTierReselect(),
    });
  // A field left out is read instead of set, so { op: 'set', aiRead: true } leaves the mode alone
  // and still reports it. The rules for this channel have made sure that at least one of the two
  // is present.
  const mode = input.mode === undefined ? accessMode.current() : accessMode.set(input.mode);
  const aiRead = input.aiRead === undefined ? accessMode.aiRead() : accessMode.setAiRead(input.aiRead);
  // Started but not awaited, so the answer doesn't wait for it. The empty catch keeps a rejection
  // from becoming an unhandled one. This also runs if only aiRead was set.
  void decisions
    .tierApplier()
    ?.onTierChanged()
    .catch(() => {});
  return ok({ op: 'set', mode, aiRead });
}

export function handleSpawnRuns(
  _: Bridge,
  { sessionId }: AgentRequest<'dsh.spawnRuns'>,
): AgentResult<'dsh.spawnRuns'> {
  // Without the service, the page gets an empty list and not an error.
  return ok({ runs: getSharedSpawnAgentToolService()?.runsOf(sessionId) ?? [] });
}

export async function handleLegalRetrievalSupplement(
  _: Bridge,
  { sessionId, turnRequestId, queries }: AgentRequest<'dsh:legal-retrieval-supplement'>,
): Promise<AgentResult<'dsh:legal-retrieval-supplement'>> {
  const service = getSharedLegalRetrievalService();
  const supplement = await service?.supplementLegalRetrieval({ sessionId, turnRequestId, queries });
  // Covers both a missing service and a service that returned nothing.
  return supplement ? ok(supplement) : runtimeUnavailable();
}

export async function handleExportConversation(
  { documentWorker, logger }: Bridge,
  { title, format, messages }: AgentRequest<'dsh.exportConversation'>,
): Promise<AgentResult<'dsh.exportConversation'>> {
  try {
    // The await must stay inside the try block, or a rejected export would bypass the error
    // mapping below.
    return ok(await documentWorker.exportConversation({ title, format, messages }));
  } catch (error) {
    // Null for any other error, which then falls through to the log entry and the general message
    // at the end.
    const kind = error instanceof ConversationExportError ? error.kind : null;
    if (kind === 'unavailable')
      return err('runtime-unavailable', EXPORT_FAILURE_MESSAGES.workerUnavailable, true);
    // Unlike the other cases, this one shows the error's own text to the page. It isn't retryable,
    // while an unavailable worker is.
    if (kind === 'needs-restart') return err('runtime-unavailable', errorText(error), false);
    if (kind === 'invalid-request')
      return err('invalid-request', 'conversation export params rejected', false);
    // The details go only to the log; the page gets a fixed message.
    logger.warn(`dsh.exportConversation failed: ${errorText(error)}`);
    return err('internal-error', EXPORT_FAILURE_MESSAGES.exportFailed, false);
  }
}
