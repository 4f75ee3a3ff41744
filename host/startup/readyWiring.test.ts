/*
 * Checks what the host has connected by the time it is ready. The first test keeps the
 * dependencies handed to the agent bridge, then changes the tools, the owner, the window and the
 * quitting state and calls the same functions again, so a value copied during the start would
 * fail. The other tests check the mode of the log folder and the answers of both permission
 * handlers.
 */
import assert from 'node:assert/strict';
import { mkdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import type { GatewaySessionManager } from '../dsh/gatewaySession/index.ts';
import type { ShellBridgeDeps } from '../dsh/ipcBridge.ts';
import { DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED } from '../dsh/pcEffectiveConfig.ts';
import type { TrayLifecycle } from '../trayLifecycle.ts';
import { dshSidecarLogFilePath } from './readyWiring.ts';
import { startRecorded } from './testShell.ts';

test('the agent bridge uses the current window, user and settings, not those from the start', async (t) => {
  t.mock.method(console, 'log', () => {});
  // The test never advances the mocked clock, so callbacks that the start passes to `setTimeout`
  // don't run.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Assigned by the `createDshIpcBridge` stub while the host becomes ready, so it can't be used
  // before `becomeReady` has resolved.
  let deps!: ShellBridgeDeps;
  let tools: Record<string, boolean> | null = null;
  let owner: string | null = null;
  const notices: string[] = [];
  // This tray is always alive, so only the window's visibility decides whether a notice arrives.
  const tray = { isAlive: () => true, notePendingUserAction: (kind: string) => notices.push(kind) };

  // `using` disposes of the host when the test's scope ends, even after a failed assertion.
  using host = startRecorded({
    subsystems: {
      createDshIpcBridge(given) {
        deps = given;
      },
      createTrayLifecycle: () => tray as unknown as TrayLifecycle,
      getDshGatewaySession: () => ({ currentVoktTokenSnapshot: () => 'token' }) as GatewaySessionManager,
      // Gives null until `tools` is set. After that, the listed tools override the defaults.
      getDshPcEffectiveConfigSnapshot: () =>
        tools && { pc_enabled: true, tools: { ...DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED, ...tools } },
      getDshLocalWorkspaceAccess: () => ({
        ownerScope() {
          // The bridge must report a null owner in this case instead of passing the error on.
          if (owner === null) throw new Error('desktop customer identity unavailable');
          return owner;
        },
      }),
    },
  });
  await host.becomeReady();

  assert.equal(deps.getMainWindowWebContents(), host.windows[0]?.webContents);
  assert.equal(deps.getTrustedRendererOrigin(), 'http://localhost:5173');
  assert.equal(deps.getAccessModeFilePath(), path.join(host.userData(), 'dsh-access-mode.json'));
  assert.equal(deps.documentWorkerLaunch(), null);

  // Without a configuration snapshot, both tools count as off.
  assert.deepEqual([deps.dshFsToolsAssembled(), deps.legalRetrievalToolFaceEnabled()], [false, false]);
  tools = { fs_tools: true, legal_retrieval: false };
  assert.deepEqual([deps.dshFsToolsAssembled(), deps.legalRetrievalToolFaceEnabled()], [true, false]);

  assert.deepEqual(deps.getAccessModeScope(), { ownerScope: null, deviceId: null });
  owner = 'vokt-customer:7';
  assert.equal(deps.getAccessModeScope().ownerScope, owner);

  // The window is visible here, so 'approval' leaves no notice. Once it is minimised, 'question'
  // does.
  deps.onPendingUserAction('approval');
  host.windows[0].minimized = true;
  deps.onPendingUserAction('question');
  assert.deepEqual(notices, ['question']);

  const { voktTokenProvider } = deps.cloudAgentConfig;
  assert.equal(voktTokenProvider(), 'token');
  // The stub still offers 'token' after this, so the null comes from the quitting state alone.
  host.app.quit();
  assert.equal(voktTokenProvider(), null, 'no token while the application quits');
});

test('other accounts cannot open the log folder, even if they could before', (t) => {
  const folder = temporaryFolder(t);
  for (const isReadableByOthers of [true, false]) {
    const userDataDir = path.join(folder, String(isReadableByOthers));
    // In the first round the folder already exists with mode 755 and must be narrowed to 700. In
    // the second it doesn't exist yet.
    if (isReadableByOthers) mkdirSync(path.join(userDataDir, 'logs'), { recursive: true, mode: 0o755 });
    assert.equal(statSync(path.dirname(dshSidecarLogFilePath(userDataDir))).mode & 0o777, 0o700);
  }
});

test('only the page of the main window gets permissions, and only those that the UI needs', async (t) => {
  t.mock.method(console, 'log', () => {});
  t.mock.timers.enable({ apis: ['setTimeout'] });
  using host = startRecorded();
  await host.becomeReady();
  const page = host.windows[0].webContents;
  const requestPermission = (askingPage: unknown, permission: string, requestingUrl: string) =>
    new Promise((resolve) => host.permission.request(askingPage, permission, resolve, { requestingUrl }));
  // Port 51730 begins with 5173, so comparing addresses by prefix would wrongly accept it. The
  // `{}` case has the right origin but is not the main window's page.
  const cases = [
    [page, 'notifications', 'http://localhost:5173/cases', true],
    [page, 'clipboard-sanitized-write', 'http://localhost:5173/', true],
    [page, 'media', 'http://localhost:5173/', false],
    [page, 'notifications', 'http://localhost:51730/', false],
    [{}, 'notifications', 'http://localhost:5173/', false],
  ] as const;
  for (const [askingPage, permission, url, expected] of cases) {
    assert.equal(await requestPermission(askingPage, permission, url), expected, `${permission} at ${url}`);
    assert.equal(host.permission.check(askingPage, permission, url), expected, `${permission} at ${url}`);
  }
  // With a null page, the origin alone decides.
  const isNoticeAllowed = (origin: string) => host.permission.check(null, 'notifications', origin);
  assert.deepEqual(['http://localhost:5173/', 'http://localhost:51730/'].map(isNoticeAllowed), [true, false]);
});
