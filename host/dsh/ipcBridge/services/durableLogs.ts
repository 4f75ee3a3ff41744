// Deletes the engine's files of deleted sessions: the session's folder in the sandbox, and its logs. The logs are in
// folders named `sessions/<any name>/<session id>` in the engine's home folder.
import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { removeTree } from '../../../common/removal.ts';
import { sessionFolderOf } from '../../sidecarSandbox.ts';
import { getSharedSpawnAgentToolService } from '../../tools/toolServices.ts';
import type { Bridge } from '../bridge.ts';
import type { DurableLogFs } from '../deps.ts';
import { isDshPurgeSessionIdLike } from '../requests/payloadRules.ts';
import { sanitizeCode } from '../results.ts';
import { sandboxRootOf } from './artifactService.ts';

type PurgeOutcome = 'deleted' | 'unavailable' | 'failed';

/** Deletes the files of the session and of its known sub-agents, which may contain the same client data. */
export function purgeWithSubAgents(bridge: Bridge, sessionId: string): PurgeOutcome {
  const runs = getSharedSpawnAgentToolService()?.runsOf(sessionId) ?? [];
  const subSessionIds = runs.map((run) => run.subSessionId).filter(isDshPurgeSessionIdLike);
  const outcomes = [sessionId, ...subSessionIds].map((id) => {
    bridge.purgedSessions.add(id);
    return purgeSession(bridge, id);
  });
  return outcomes.find((outcome) => outcome !== 'deleted') ?? 'deleted';
}

/** Returns `failed` if the logs or the session's sandbox folder can't be deleted, so that the user tries again. */
function purgeSession(bridge: Bridge, sessionId: string): PurgeOutcome {
  const { purgeDurableLogFs: fs = realDurableLogFs } = bridge.deps;
  const logOutcome = purgeSessionDurableLog(bridge, sessionId);
  const folder = sessionFolderOf(sandboxRootOf(bridge), sessionId);
  try {
    fs.rmSync(folder, { recursive: true, force: true });
    return fs.existsSync(folder) ? 'failed' : logOutcome;
  } catch {
    return 'failed';
  }
}

function purgeSessionDurableLog(bridge: Bridge, sessionId: string): PurgeOutcome {
  const home = engineHomeOf(bridge);
  if (home === null) return 'unavailable';
  const { purgeDurableLogFs: fs = realDurableLogFs } = bridge.deps;
  try {
    const sessionsFolder = path.join(home, 'sessions');
    if (!fs.existsSync(sessionsFolder)) return 'deleted';
    let wasFound = false;
    for (const bucket of fs.readdirSync(sessionsFolder, { withFileTypes: true })) {
      const logFolder = path.join(sessionsFolder, bucket.name, sessionId);
      if (!bucket.isDirectory() || !fs.existsSync(logFolder)) continue;
      fs.rmSync(logFolder, { recursive: true, force: true });
      if (fs.existsSync(logFolder)) return 'failed';
      wasFound = true;
    }
    if (wasFound) bridge.logger.info(`dsh session durable log purged (session=${sanitizeCode(sessionId)})`);
    return 'deleted';
  } catch {
    return 'failed';
  }
}

const realDurableLogFs: DurableLogFs = { existsSync, readdirSync, rmSync: (file) => removeTree(file) };

function engineHomeOf({ deps }: Bridge): string | null {
  try {
    return deps.getManager()?.dshHome || null;
  } catch {
    return null;
  }
}

/**
 * Called when the engine has stopped. Deletes the files of deleted sessions again, because the engine may have written
 * new ones. Skips sessions that have got a new prompt since they were deleted.
 */
export function purgeFilesAgain(bridge: Bridge): void {
  for (const sessionId of bridge.purgedSessions)
    if (
      bridge.turnsBySession.get(sessionId)?.hasEverSentPrompts ||
      purgeSession(bridge, sessionId) === 'deleted'
    )
      bridge.purgedSessions.delete(sessionId);
}
