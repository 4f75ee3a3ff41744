// For tests: starts the whole local workspace with real stores in a temporary folder. Tests send requests as the page
// does.
import { EventEmitter } from 'node:events';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import type { WebContents } from 'electron';
import type { LocalWorkspaceMethod } from '#shared/workspaceChannels.ts';
import type { Clock } from '../common/clock.ts';
import { createTestClock } from '../common/testClock.ts';
import { temporaryFolder } from '../common/testFolder.ts';
import { createTestToken } from '../common/testToken.ts';
import { createHollarvineDesktopObject } from '../pageBridge/hollarvineDesktop.ts';
import { createLocalWorkspaceHost } from './ipc.ts';
import { openDataKey } from './local-agent-crypto.ts';
import type { LocalWorkspaceDeps } from './service/localWorkspaceService.ts';
import { localAgentDir } from './service/stores.ts';
import { SYNC_PARTS, type SyncParts } from './service/sync.ts';
import { testKeyProtector } from './testStore.ts';

const ORIGIN = 'tqxapp://bundle';

export interface TestWorkspaceOptions {
  /** By default, nothing is synchronised. */
  readonly syncParts?: SyncParts;
  readonly clock?: Clock;
  /**
   * Runs before the start, for example to damage a store's folder. By default, creates a data key, as an earlier run
   * would have done.
   */
  readonly prepare?: (userData: string) => void;
}

/**
 * Stand-ins for the sync parts. They record their calls and return the answer given for "<Part>.<operation>". If that
 * answer is an error, they throw it.
 */
export function createTestSyncParts(answers: Record<string, unknown> = {}) {
  const calls: unknown[][] = [];
  const optionsByPart: Record<string, object> = {};
  const createPart = (name: string) =>
    class {
      constructor(options: object) {
        optionsByPart[name] = options;
        // biome-ignore lint/correctness/noConstructorReturn: one object that has every operation
        return new Proxy(this, {
          get(_part, operation: string) {
            const answer = answers[`${name}.${operation}`];
            if (operation === 'state' || operation === 'pendingRevoke') return answer;
            return (...given: unknown[]) => {
              calls.push([`${name}.${operation}`, ...given]);
              if (answer instanceof Error) throw answer;
              return answer;
            };
          },
        });
      }
    };
  const syncParts = Object.fromEntries(
    Object.keys(SYNC_PARTS).map((name) => [name, createPart(name)]),
  ) as unknown as SyncParts;
  return { syncParts, calls, optionsByPart, answers };
}

const createDataKeyFile = (userData: string) => void openDataKey(localAgentDir(userData), testKeyProtector);

export function startLocalWorkspace(t: TestContext, options: TestWorkspaceOptions = {}) {
  const folder = temporaryFolder(t);
  const folders = { userData: path.join(folder, 'data'), temp: path.join(folder, 'temp') };
  for (const name of Object.values(folders)) mkdirSync(name);
  const { prepare = createDataKeyFile } = options;
  prepare(folders.userData);

  /** Calls that the host has made to the desktop (dialogs, opening files) and to the agent's runtime. */
  const asked: unknown[][] = [];
  const recordCall = (name: string) => async (value?: unknown) => void asked.push([name, value]);
  /** The user's answers to the next dialogs. If this list is empty, a dialog is cancelled. */
  const choices: object[] = [];
  const createDialog =
    (name: string, cancelled: object) =>
    async (_window: unknown, { title }: { title: string }) => {
      asked.push([name, title]);
      return choices.shift() ?? cancelled;
    };
  const handlers = new Map<string, (event: object, payload?: unknown) => Promise<unknown>>();
  const pushes: unknown[][] = [];

  const mainFrame = { url: `${ORIGIN}/index.html` };
  const page = Object.assign(new EventEmitter(), {
    id: 1,
    mainFrame,
    isDestroyed: () => false,
    send: (...push: unknown[]) => void pushes.push(push),
  });
  const mainWindow = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isFocused: () => true,
    webContents: page as unknown as WebContents,
  });
  const caller = { sender: page, senderFrame: mainFrame };

  const workspace = createLocalWorkspaceHost({
    shell: {
      app: { isPackaged: false, getPath: (name: keyof typeof folders) => folders[name] },
      safeStorage: testKeyProtector,
      dialog: {
        showOpenDialog: createDialog('open', { canceled: true, filePaths: [] }),
        showSaveDialog: createDialog('save', { canceled: true, filePath: '' }),
        showMessageBox: createDialog('message', { response: 0 }),
      },
      shell: {
        openPath: async (target: string) => void asked.push(['openPath', target]),
        showItemInFolder: (target: string) => asked.push(['reveal', target]),
      },
      ipcMain: { handle: (channel: string, handler: never) => handlers.set(channel, handler) },
    } as unknown as LocalWorkspaceDeps['shell'],
    clock: options.clock ?? createTestClock(),
    runtimeHost: {
      invalidateGrayscalePolicyCache: () => {},
      endDshSession: recordCall('endDshSession'),
      invalidateDshPcEffectiveConfigForIdentityChange: (userId) => void asked.push(['invalidate', userId]),
    },
    fileRelease: { isReadable: () => false, mask: (text) => text },
    syncParts: options.syncParts ?? createTestSyncParts().syncParts,
  });
  workspace.initLocalWorkspace({
    getMainWindow: () => mainWindow as unknown as Electron.BrowserWindow,
    getTrustedRendererOrigin: () => ORIGIN,
  });
  t.after(() => workspace.getDshLocalWorkspaceAccess()?.store.close());

  /** Sends a request to the host. By default, the page is the sender. */
  const invoke = async (channel: string, payload?: unknown, from: object = caller) => {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(from, payload);
  };
  const desktop = createHollarvineDesktopObject(
    { invoke, addListener: () => {}, removeListener: () => {} },
    { name: 'linux', getPathForFile: () => '' },
  );
  return {
    ...folders,
    folder,
    workspace,
    channels: () => [...handlers.keys()],
    invoke,
    desktop,
    /** Calls one of the page's methods for workspaces. */
    ask: async <Answer = unknown>(method: LocalWorkspaceMethod, request?: object) =>
      (await (desktop.localWorkspace[method] as (request?: object) => Promise<unknown>)(request)) as Answer,
    signIn: (userId: string) => desktop.localWorkspace.setIdentityToken(createTestToken({ userId })),
    mainWindow,
    page,
    caller,
    asked,
    choices,
    pushes,
  };
}
