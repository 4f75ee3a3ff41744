// Opens the workspace store and the resource cache when the application starts. If one can't be opened, the application
// runs without it.
import { appendFileSync, existsSync } from 'node:fs';
import path from 'node:path';
import { cutText, toOneLine } from '#shared/simpleValues.ts';
import type { Clock } from '../../common/clock.ts';
import { errorText, stackOrMessage } from '../../common/errorText.ts';
import { sanitizeLogText } from '../../dsh/logSanitizer.ts';
import { ResourceCacheStore } from '../../resourceCacheStore.ts';
import { LinkedWorkspaceStore } from '../linked-workspace-store.ts';
import { dataKeyPath, type KeyProtector } from '../local-agent-crypto.ts';
import { backUpSystemKey } from '../systemKeyCopy.ts';

/**
 * How long to wait before backing up a new system key. Electron saves the key to disk only some time after the start.
 */
const SYSTEM_KEY_WRITE_WAIT_MS = 60_000;

export interface StoreStartupContext {
  readonly userDataDir: string;
  readonly keyProtector: KeyProtector;
  readonly clock: Clock;
}

export interface OpenedWorkspaceStore {
  readonly store: LinkedWorkspaceStore | null;
  /** Why the store couldn't be opened, as a text that the page may show. Empty if the store is open. */
  readonly failure: string;
}

/** Returns the folder for the workspace store and for the databases of the synchronisation. */
export function localAgentDir(userDataDir: string): string {
  return path.join(userDataDir, 'local-agent');
}

export function openWorkspaceStore({
  userDataDir,
  keyProtector,
  clock,
}: StoreStartupContext): OpenedWorkspaceStore {
  const baseDir = localAgentDir(userDataDir);
  const store = new LinkedWorkspaceStore({ baseDir, keyProtector, now: clock.now });
  const hadKey = existsSync(dataKeyPath(baseDir));
  try {
    store.initialize();
    const backUpKey = () => backUpSystemKey(userDataDir, baseDir);
    if (hadKey) backUpKey();
    else clock.setTimeout(backUpKey, SYSTEM_KEY_WRITE_WAIT_MS);
    return { store, failure: '' };
  } catch (error) {
    const detail = stackOrMessage(error);
    console.error(`[local-workspace] 本地工作空间初始化失败，PC 端在线状态与本地工作空间不可用：${detail}`);
    const time = new Date(clock.now()).toISOString();
    const logLine = `${time} local workspace store initialize failed: ${sanitizeLogText(detail)}\n`;
    try {
      appendFileSync(path.join(userDataDir, 'startup-error.log'), logLine);
    } catch {}
    return { store: null, failure: describeStoreInitFailure(error) };
  }
}

/** Describes the error in one short line that the page may show, without sensitive data. */
export function describeStoreInitFailure(error: unknown): string {
  return cutText(sanitizeLogText(toOneLine(errorText(error))), 300);
}

export function openResourceCache({
  userDataDir,
  keyProtector,
  clock,
}: StoreStartupContext): ResourceCacheStore | null {
  try {
    const cache = new ResourceCacheStore({
      baseDir: path.join(userDataDir, 'resource-cache'),
      keyProtector,
      now: clock.now,
    });
    cache.initialize();
    return cache;
  } catch (error) {
    console.error(
      `[local-workspace] 文件缓存初始化失败，云端工作区文件的本地缓存不可用：${stackOrMessage(error)}`,
    );
    return null;
  }
}
