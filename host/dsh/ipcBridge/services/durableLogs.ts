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
  const log = purgeSessionDurableLog(bridge, sessionId);
  const folder = sessionFolderOf(sandboxRootOf(bridge), sessionId);
  try {
    fs.rmSync(folder, { recursive: true, force: true });
    return fs.existsSync(folder) ? 'failed' : log;
  } catch {
    return 'failed';
  }
}

function purgeSessionDurableLog(bridge: Bridge, sessionId: string): DurableLogOutcome {
  const home = engineHomeOf(bridge);
  if (home === null) return 'unavailable';
  const { purgeDurableLogFs: fs = realDurableLogFs } = bridge.deps;
  try {
    const root = path.join(home, 'sessions');
    if (!fs.existsSync(root)) return 'deleted';
    let wasThere = false;
    for (const bucket of fs.readdirSync(root, { withFileTypes: true })) {
      const log = path.join(root, bucket.name, sessionId);
      if (!bucket.isDirectory() || !fs.existsSync(log)) continue;
      fs.rmSync(log, { recursive: true, force: true });
      if (fs.existsSync(log)) return 'failed';
      wasThere = true;
    }
    if (wasThere) bridge.logger.info(`dsh session durable log purged (session=${sanitizeCode(sessionId)})`);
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
    if (bridge.turnsBySession.get(sessionId)?.wasAsked || purgeSession(bridge, sessionId) === 'deleted')
      bridge.purgedSessions.delete(sessionId);
}
