// What the engine has on disk of deleted sessions. Their drafts lie in their folders of the sandbox. Their logs lie in the
// engine's home: there "sessions" holds folders, and each of these may hold one for the session.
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

type DurableLogOutcome = 'deleted' | 'unavailable' | 'failed';

/** With those of its sub-agents, as far as they are known, which worked with the same case. */
export function purgeDurableLogs(bridge: Bridge, sessionId: string): DurableLogOutcome {
  const runs = getSharedSpawnAgentToolService()?.runsOf(sessionId) ?? [];
  const subSessionIds = runs.map((run) => run.subSessionId).filter(isDshPurgeSessionIdLike);
  const outcomes = [sessionId, ...subSessionIds].map((id) => {
    bridge.purgedSessions.add(id);
    return purgeSession(bridge, id);
  });
  return outcomes.find((outcome) => outcome !== 'deleted') ?? 'deleted';
}

/** Drafts that are left count as a log that is left: the user is to try again. */
function purgeSession(bridge: Bridge, sessionId: string): DurableLogOutcome {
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

function purgeSessionDurableLog(bridge: Bridge, sessionId: string): DurableLogOutcome {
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
 * For an engine that has stopped. It may have written a draft, the end of a deleted session's turn, or its title, after the
 * deletion. A session that got another prompt since is wanted again.
 */
export function purgeLogsAgain(bridge: Bridge): void {
  for (const sessionId of bridge.purgedSessions)
    if (bridge.turnsBySession.get(sessionId)?.hasSentPrompts || purgeSession(bridge, sessionId) === 'deleted')
      bridge.purgedSessions.delete(sessionId);
}
