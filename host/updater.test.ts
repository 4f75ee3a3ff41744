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

/** An update client whose jobs a test lets go on as it likes. */
class ScriptedClient extends EventEmitter {
  checks = 0;
  feed: unknown = null;
  checkForUpdates = async (): Promise<unknown> => {
    this.checks += 1;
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

/** Starts the updater of an application of version 1.0.0 that has its window open. */
async function startUpdater(run: Run) {
  const folder = mkdtempSync(path.join(tmpdir(), 'updater-'));
  const client = new ScriptedClient();
  const clock = createTestClock();
  const requests = new Map<string, (event: object) => unknown>();
  const pushed: DesktopUpdaterState[] = [];
  const mainFrame = { url: 'tqxapp://bundle/' };
  const page = {
    isDestroyed: () => false,
    mainFrame,
    send: (_channel: string, state: DesktopUpdaterState) => pushed.push(state),
  };
  const app = { isPackaged: run.isPackaged ?? false, getVersion: () => '1.0.0', getPath: () => folder };
  const ipcMain = { handle: (name: string, listener: () => unknown) => requests.set(name, listener) };
  const platform = {
    shell: { app, ipcMain },
    process: { platform: run.platform ?? 'win32', env: run.env ?? {}, resourcesPath: folder },
    clock,
  } as unknown as HostPlatform;
  if (run.description) writeFileSync(path.join(folder, 'app-update.yml'), run.description);

  const start = createUpdaterStart(platform, async () => client as unknown as AppUpdater);
  const mainWindow = {
    getMainWindow: () => ({ isDestroyed: () => false, webContents: page }) as never,
    getTrustedRendererOrigin: () => 'tqxapp://bundle',
  };
  await start(mainWindow);
  await assert.rejects(start(mainWindow), { message: 'initDesktopUpdater 只允许调用一次' });

  return {
    client,
    clock,
    pushed,
    ask: async <Answer = UpdaterCommandResult>(command: string) =>
      requests.get(`desktop:update:${command}`)!({ sender: page, senderFrame: mainFrame }) as Answer,
    log: () =>
      readFileSync(path.join(folder, 'updates.log'), 'utf8').replace(/^\S+ /gm, '').trim().split('\n'),
    [Symbol.dispose]: () => rmSync(folder, { recursive: true }),
  };
}

const refusal = ({ ok, ...answer }: UpdaterCommandResult) =>
  ok ? null : (answer as { error: string }).error;

test('an update is found, downloaded on request and installed, and the page follows it', async () => {
  using updater = await startUpdater({ env: { MORVELIN_UPDATE_FEED: ` ${FEED} ` } });
  const { client, clock, ask, pushed } = updater;
  assert.equal(refusal(await ask('download')), '尚未检测到新版本');
  assert.equal(refusal(await ask('install')), '更新尚未下载完成');
  assert.equal(refusal(await ask('check')), null);
  assert.equal(pushed.at(-1)?.releaseNotes, '更快的检索');

  const download = ask('download');
  client.emit('download-progress', { percent: 130, transferred: -5, bytesPerSecond: 7 });
  assert.deepEqual(pushed.at(-1)?.progress, { percent: 100, transferred: 0, total: 0, bytesPerSecond: 7 });
  assert.equal(refusal(await ask('check')), '正在检查或下载更新，请稍候');
  assert.equal(refusal(await ask('download')), '正在检查或下载更新，请稍候');
  await clock.advance(30_000);
  client.emit('update-downloaded', { version: '2.0.0' });
  client.download.resolve();
  assert.equal((await download).state.status, 'downloaded');

  assert.deepEqual(await ask('check'), { ok: true, state: pushed.at(-1) });
  assert.equal(client.checks, 1, 'an update that downloads or lies ready is left alone');
  assert.equal(refusal(await ask('download')), '更新已下载完成，请点击「安装更新」');
  assert.equal(refusal(await ask('install')), null);
  assert.equal(refusal(await ask('install')), '正在退出并打开安装向导，请稍候');

  // The client says itself that it checks.
  const states = ['checking', 'checking', 'available', 'downloading', 'downloading', 'downloaded'];
  assert.deepEqual(
    pushed.map(({ status }) => status),
    states,
  );
  assert.deepEqual(updater.log(), [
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

test('after each failure the user can try again', async () => {
  using updater = await startUpdater({ env: { MORVELIN_UPDATE_FEED: FEED } });
  const { client, ask, pushed } = updater;
  const findUpdate = client.checkForUpdates;
  client.checkForUpdates = () => Promise.reject(new Error('  '));
  assert.equal(refusal(await ask('check')), '更新过程出现未知错误');
  client.checkForUpdates = async () => null;
  assert.equal(refusal(await ask('check')), '当前环境未启用自动更新');
  client.checkForUpdates = findUpdate;
  await ask('check');

  client.download.reject(new Error('ERR_CONNECTION_RESET'));
  assert.equal(refusal(await ask('download')), 'ERR_CONNECTION_RESET');
  client.emit('download-progress', { percent: 50 });
  client.download = Promise.withResolvers();
  client.download.resolve();
  await ask('download');
  client.emit('update-downloaded', { version: '2.0.0' });
  client.emit('download-progress', { percent: 100 });

  // The client tells of an installer that doesn't start by an event, at once or later.
  client.quitAndInstall = () => client.emit('error', new Error('spawn EACCES'));
  assert.equal(refusal(await ask('install')), 'spawn EACCES');
  client.emit('update-downloaded', { version: '2.0.0' });
  client.quitAndInstall = () => {};
  assert.equal(refusal(await ask('install')), null);
  client.emit('error', new Error('installer gone'));
  assert.equal(pushed.at(-1)?.error, 'installer gone');
  client.emit('update-downloaded', {});
  assert.equal(refusal(await ask('install')), null);
});

test('a feed is trusted as far as nobody else can put an installer on it', async () => {
  const http = { MORVELIN_UPDATE_FEED: 'http://127.0.0.1:8080/' };
  const https = { MORVELIN_UPDATE_FEED: FEED };
  const signed = 'provider: generic\npublisherName:\n  - CN=Hollarvine\n';
  const fromFile = 'updater enabled (feed from app-update.yml)';
  const fromEnv = 'updater enabled (feed from env override)';
  const cases: [Run, string, feed?: string][] = [
    [{}, 'updater disabled (not packaged)'],
    [{ env: http }, fromEnv, http.MORVELIN_UPDATE_FEED],
    [{ isPackaged: true, description: signed }, fromFile],
    [{ isPackaged: true, description: signed, env: http }, fromFile],
    [{ isPackaged: true, description: signed, env: https }, fromEnv, FEED],
    [
      { isPackaged: true, description: 'provider: generic\n' },
      'updater init failed: app-update.yml names no publisher',
    ],
    [{ isPackaged: true, platform: 'darwin' }, fromFile],
  ];
  for (const [run, line, feed] of cases) {
    using updater = await startUpdater(run);
    assert.equal(updater.log().at(-1), line);
    assert.deepEqual(updater.client.feed, feed ? { provider: 'generic', url: feed } : null);
    const { status } = await updater.ask<DesktopUpdaterState>('getState');
    assert.equal(status, line.includes('enabled') ? 'idle' : 'disabled');
    if (status === 'disabled') assert.equal(refusal(await updater.ask('check')), '当前环境未启用自动更新');
  }
});

test('the background check runs once and by itself', async () => {
  using updater = await startUpdater({ env: { MORVELIN_UPDATE_FEED: FEED } });
  await updater.clock.advance(29_999);
  assert.equal(updater.client.checks, 0);
  await updater.clock.advance(3_600_000);
  assert.equal(updater.client.checks, 1);
  assert.equal(updater.pushed.at(-1)?.status, 'available');
});

test('a long message takes one line of the log, without what logs must not hold', (t) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'updater-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'updates.log');
  const log = createFileLogger(file, () => 0);
  log(' 检查 \n 更新 '.repeat(200));
  log('GET https://user:secret@updates.example.com/');
  const [long, secret] = readFileSync(file, 'utf8').split('\n');
  assert.equal(long, `1970-01-01T00:00:00.000Z ${'检查 更新 '.repeat(200).slice(0, 800)}…(len=1800)`);
  assert.ok(!secret?.includes('secret'));
});
