// Deletes a conversation permanently: stops its turn, clears what the host has stored about it, and deletes the
// engine's files, because the engine itself can't delete a session.
import type { AgentRequest, AgentResult } from '#shared/protocol/agentRequests.ts';
import { pause } from '../../../common/clock.ts';
import { errorText } from '../../../common/errorText.ts';
import { SidecarAuthError, SidecarRpcError } from '../../sidecarProtocol.ts';
import { type Bridge, subscriptionsOf, turnsOf } from '../bridge.ts';
import { requireClient, waitFor } from '../engineCalls.ts';
import { cancelPendingPrompts } from '../prompts/pendingPrompt.ts';
import { ok, sanitizeCode } from '../results.ts';
import { clearSessionState, dropSentPrompts } from '../turns/clearing.ts';
import { purgeWithSubAgents } from './durableLogs.ts';

const PROMPT_WAIT_MS = 10_000;
const PROMPT_POLL_MS = 50;
const TURN_START_WAIT_MS = 200;
const LOG_WRITE_WAIT_MS = 200;

/** Returns for each step whether it succeeded. If a step failed, the page can send the request again. */
export async function handlePurgeSession(
  bridge: Bridge,
  { sessionId }: AgentRequest<'dsh.purgeSession'>,
): Promise<AgentResult<'dsh.purgeSession'>> {
  const turnStopped = await stopTurn(bridge, sessionId);
  const memoryCleared = clearMemory(bridge, sessionId);
  const grantsRevoked = revokeGrants(bridge, sessionId);
  const durableLog = await purgeFiles(bridge, sessionId);
  const irreversible = turnStopped && memoryCleared && grantsRevoked && durableLog === 'deleted';
  if (!irreversible)
    bridge.logger.warn(
      `dsh session purge partial (session=${sanitizeCode(sessionId)}): turnStopped=${turnStopped} ` +
        `memory=${memoryCleared} grants=${grantsRevoked} durableLog=${durableLog}`,
    );
  return ok({ sessionId, turnStopped, memoryCleared, grantsRevoked, durableLog, irreversible });
}

/** Returns false if the engine failed to stop the turn. Returns true if there was nothing to stop. */
async function stopTurn(bridge: Bridge, sessionId: string): Promise<boolean> {
  const { deps, pendingPrompts, logger } = bridge;
  const inFlightCall = deps.getGatewaySession?.()?.trackInFlight?.();
  try {
    cancelPendingPrompts(bridge, sessionId);
    // A prompt that is already on its way to the engine can only be cancelled once it has arrived there.
    const isDone = () =>
      pendingPrompts.values().every((pendingPrompt) => pendingPrompt.sessionId !== sessionId) || null;
    await waitFor(bridge, isDone, PROMPT_WAIT_MS, PROMPT_POLL_MS);
    await cancelSentPrompts(bridge, sessionId);
    return true;
  } catch (error) {
    const code = error instanceof SidecarRpcError ? error.code : 'internal';
    if (error instanceof SidecarAuthError || /not-found/i.test(code)) return true;
    logger.warn(`purge cancel failed: ${sanitizeCode(code)}`);
    return false;
  } finally {
    inFlightCall?.release();
  }
}

/** Cancels once for each prompt: after a cancellation, the engine starts the next queued prompt. */
async function cancelSentPrompts(bridge: Bridge, sessionId: string): Promise<void> {
  const { promptCountAtEngine } = turnsOf(bridge, sessionId);
  await requireClient(bridge)?.sessionCancel(sessionId);
  for (let waitingCount = promptCountAtEngine - 1; waitingCount > 0; waitingCount -= 1) {
    await pause(TURN_START_WAIT_MS, bridge.clock);
    await requireClient(bridge)?.sessionCancel(sessionId);
  }
}

/** If the files can't be deleted, tries again: the engine may still be writing the end of the stopped turn. */
async function purgeFiles(bridge: Bridge, sessionId: string): Promise<ReturnType<typeof purgeWithSubAgents>> {
  const outcome = purgeWithSubAgents(bridge, sessionId);
  if (outcome !== 'failed') return outcome;
  await pause(LOG_WRITE_WAIT_MS, bridge.clock);
  return purgeWithSubAgents(bridge, sessionId);
}

function clearMemory(bridge: Bridge, sessionId: string): boolean {
  dropSentPrompts(bridge, sessionId);
  for (const { id } of subscriptionsOf(bridge, sessionId)) bridge.registry.dispose(id);
  const logLabel = 'purge memory';
  const isSessionCleared = clearSessionState(bridge, 'sessionEnd', sessionId, { logLabel });
  const isDeletionCleared = clearSessionState(bridge, 'deletion', sessionId, { logLabel });
  bridge.turnsBySession.delete(sessionId);
  return isSessionCleared && isDeletionCleared;
}

function revokeGrants({ decisions, logger }: Bridge, sessionId: string): boolean {
  try {
    decisions.revokeGrants(sessionId);
    return true;
  } catch (error) {
    logger.warn(`purge grants revoke failed: ${errorText(error)}`);
    return false;
  }
}
