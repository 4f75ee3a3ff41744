import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import type { AppUpdater } from 'electron-updater';
import type { HostPlatform } from './common/platform.ts';
import { createTestClock } from './common/testClock.ts';
import { createFileLogger, createUpdaterStart } from './updater.ts';
import type { UpdaterCommandResult } from './updaterController.ts';
import type { DesktopUpdaterState } from './updaterCore.ts';

const FEED = 'https://updates.example.com/stable';

/** An update client whose results and events are controlled by the test. */
class ScriptedClient extends EventEmitter {
  checkCount = 0;
  feed: unknown = null;
  checkForUpdates = async (): Promise<unknown> => {
    this.checkCount += 1;
    this.emit('checking-for-update');
    this.emit('update-available', { version: '2.0.0', releaseNotes: '更快的检索' });
    return {};
  };
  download = Promise.withResolvers<void>();
  downloadUpdate = () => this.download.promise;
  quitAndInstall = () => {};
  setFeedURL = (feed: unknown) => {
    this.feed = feed;
  };
}

interface Run {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  isPackaged?: boolean;
  description?: string;
}

/** Starts the updater for version 1.0.0 of the application, with an open window. */
async function startUpdater(run: Run) {
  const folder = mkdtempSync(path.join(tmpdir(), 'updater-'));
  const client = new ScriptedClient();
  const clock = createTestClock();
  const requests = new Map<string, (event: object) => unknown>();
  const pushedStates: DesktopUpdaterState[] = [];
  const mainFrame = { url: 'tqxapp://bundle/' };
  const page = {
    isDestroyed: () => false,
    mainFrame,
    send: (_channel: string, state: DesktopUpdaterState) => pushedStates.push(state),
  };
  const app = { isPackaged: run.isPackaged ?? false, getVersion: () => '1.0.0', getPath: () => folder };
  const ipcMain = { handle: (name: string, listener: () => unknown) => requests.set(name, listener) };
  const platform = {
    shell: { app, ipcMain },
    process: { platform: run.platform ?? 'win32', env: run.env ?? {}, resourcesPath: folder },
    clock,
  } as unknown as HostPlatform;
  if (run.description) writeFileSync(path.join(folder, 'app-update.yml'), run.description);

  const initUpdater = createUpdaterStart(platform, async () => client as unknown as AppUpdater);
  const mainWindow = {
    getMainWindow: () => ({ isDestroyed: () => false, webContents: page }) as never,
    getTrustedRendererOrigin: () => 'tqxapp://bundle',
  };
  await initUpdater(mainWindow);
  await assert.rejects(initUpdater(mainWindow), { message: 'initDesktopUpdater 只允许调用一次' });

  return {
    client,
    clock,
    pushedStates,
    sendCommand: async <Answer = UpdaterCommandResult>(command: string) =>
      requests.get(`desktop:update:${command}`)!({ sender: page, senderFrame: mainFrame }) as Answer,
    readLog: () =>
      readFileSync(path.join(folder, 'updates.log'), 'utf8').replace(/^\S+ /gm, '').trim().split('\n'),
    [Symbol.dispose]: () => rmSync(folder, { recursive: true }),
  };
}

const refusalTextOf = ({ ok, ...answer }: UpdaterCommandResult) =>
  ok ? null : (answer as { error: string }).error;

test('an update can be found, downloaded and installed, and the page gets each new state', async () => {
  using updater = await startUpdater({ env: { MORVELIN_UPDATE_FEED: ` ${FEED} ` } });
  const { client, clock, sendCommand, pushedStates } = updater;
  assert.equal(refusalTextOf(await sendCommand('download')), '尚未检测到新版本');
  assert.equal(refusalTextOf(await sendCommand('install')), '更新尚未下载完成');
  assert.equal(refusalTextOf(await sendCommand('check')), null);
  assert.equal(pushedStates.at(-1)?.releaseNotes, '更快的检索');

  const download = sendCommand('download');
  client.emit('download-progress', { percent: 130, transferred: -5, bytesPerSecond: 7 });
  assert.deepEqual(pushedStates.at(-1)?.progress, {
    percent: 100,
    transferred: 0,
    total: 0,
    bytesPerSecond: 7,
  });
  assert.equal(refusalTextOf(await sendCommand('check')), '正在检查或下载更新，请稍候');
  assert.equal(refusalTextOf(await sendCommand('download')), '正在检查或下载更新，请稍候');
  await clock.advance(30_000);
  client.emit('update-downloaded', { version: '2.0.0' });
  client.download.resolve();
  assert.equal((await download).state.status, 'downloaded');

  assert.deepEqual(await sendCommand('check'), { ok: true, state: pushedStates.at(-1) });
  assert.equal(client.checkCount, 1, 'no new check while an update is being downloaded or is ready');
  assert.equal(refusalTextOf(await sendCommand('download')), '更新已下载完成，请点击「安装更新」');
  assert.equal(refusalTextOf(await sendCommand('install')), null);
  assert.equal(refusalTextOf(await sendCommand('install')), '正在退出并打开安装向导，请稍候');

  // `checking` appears twice: the controller sets it, and the client then reports it.
  const states = ['checking', 'checking', 'available', 'downloading', 'downloading', 'downloaded'];
  assert.deepEqual(
    pushedStates.map(({ status }) => status),
    states,
  );
  assert.deepEqual(updater.readLog(), [
    `feed override: ${FEED}`,
    'updater enabled (feed from env override)',
    'checking',
    'checking',
    'available',
    'download-started',
    'progress',
    'downloaded',
    'install 2.0.0',
  ]);
});

test('after a failed update check or download, the user can try again', async () => {
  using updater = await startUpdater({ env: { MORVELIN_UPDATE_FEED: FEED } });
  const { client, sendCommand, pushedStates } = updater;
  const findUpdate = client.checkForUpdates;
  client.checkForUpdates = () => Promise.reject(new Error('  '));
  assert.equal(refusalTextOf(await sendCommand('check')), '更新过程出现未知错误');
  client.checkForUpdates = async () => null;
  assert.equal(refusalTextOf(await sendCommand('check')), '当前环境未启用自动更新');
  client.checkForUpdates = findUpdate;
  await sendCommand('check');

  client.download.reject(new Error('ERR_CONNECTION_RESET'));
  assert.equal(refusalTextOf(await sendCommand('download')), 'ERR_CONNECTION_RESET');
  client.emit('download-progress', { percent: 50 });
  client.download = Promise.withResolvers();
  client.download.resolve();
  await sendCommand('download');
  client.emit('update-downloaded', { version: '2.0.0' });
  client.emit('download-progress', { percent: 100 });

  // If the installer doesn't start, the client emits `error`, at once or later.
  client.quitAndInstall = () => client.emit('error', new Error('spawn EACCES'));
  assert.equal(refusalTextOf(await sendCommand('install')), 'spawn EACCES');
  client.emit('update-downloaded', { version: '2.0.0' });
  client.quitAndInstall = () => {};
  assert.equal(refusalTextOf(await sendCommand('install')), null);
  client.emit('error', new Error('installer gone'));
  assert.equal(pushedStates.at(-1)?.error, 'installer gone');
  client.emit('update-downloaded', {});
  assert.equal(refusalTextOf(await sendCommand('install')), null);
});

test('the installed application ignores feeds without HTTPS, and on Windows requires signed updates', async () => {
  const httpEnv = { MORVELIN_UPDATE_FEED: 'http://127.0.0.1:8080/' };
  const httpsEnv = { MORVELIN_UPDATE_FEED: FEED };
  const signedDescription = 'provider: generic\npublisherName:\n  - CN=Hollarvine\n';
  const enabledByFile = 'updater enabled (feed from app-update.yml)';
  const enabledByEnv = 'updater enabled (feed from env override)';
  const cases: [Run, string, feed?: string][] = [
    [{}, 'updater disabled (not packaged)'],
    [{ env: httpEnv }, enabledByEnv, httpEnv.MORVELIN_UPDATE_FEED],
    [{ isPackaged: true, description: signedDescription }, enabledByFile],
    [{ isPackaged: true, description: signedDescription, env: httpEnv }, enabledByFile],
    [{ isPackaged: true, description: signedDescription, env: httpsEnv }, enabledByEnv, FEED],
    [
      { isPackaged: true, description: 'provider: generic\n' },
      'updater init failed: app-update.yml names no publisher',
    ],
    [{ isPackaged: true, platform: 'darwin' }, enabledByFile],
  ];
  for (const [run, line, feed] of cases) {
    using updater = await startUpdater(run);
    assert.equal(updater.readLog().at(-1), line);
    assert.deepEqual(updater.client.feed, feed ? { provider: 'generic', url: feed } : null);
    const { status } = await updater.sendCommand<DesktopUpdaterState>('getState');
    assert.equal(status, line.includes('enabled') ? 'idle' : 'disabled');
    if (status === 'disabled')
      assert.equal(refusalTextOf(await updater.sendCommand('check')), '当前环境未启用自动更新');
  }
});

test('one check for updates runs in the background after the start', async () => {
  using updater = await startUpdater({ env: { MORVELIN_UPDATE_FEED: FEED } });
  await updater.clock.advance(29_999);
  assert.equal(updater.client.checkCount, 0);
  await updater.clock.advance(3_600_000);
  assert.equal(updater.client.checkCount, 1);
  assert.equal(updater.pushedStates.at(-1)?.status, 'available');
});

test('a log message is shortened to one line and contains no passwords', (t) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'updater-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'updates.log');
  const log = createFileLogger(file, () => 0);
  log(' 检查 \n 更新 '.repeat(200));
  log('GET https://user:secret@updates.example.com/');
  const [longLine, secretLine] = readFileSync(file, 'utf8').split('\n');
  assert.equal(longLine, `1970-01-01T00:00:00.000Z ${'检查 更新 '.repeat(200).slice(0, 800)}…(len=1800)`);
  assert.ok(!secretLine?.includes('secret'));
});
