/*
 * Checks which folder is chosen for the user's data, where the choice came from, and when it is
 * rejected, for installed and development runs.
 */
import assert from 'node:assert/strict';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { resolveUserDataPath } from './userDataPath.ts';

const appDataDir = resolve('/data/AppData');
/**
 * Built with `resolve`, since configured paths are resolved too: on Windows, both then start with
 * a drive.
 */
const officialPath = join(appDataDir, 'Hollarvine');

test('a development run cannot use the data folder of the installed application', () => {
  const rejected = { reason: 'MORVELIN_USER_DATA_DIR 配置指向正式应用数据目录，已拒绝启动以保护正式数据' };
  const pathInOfficial = join(officialPath, 'dev');
  // In the last case, `/x/..` is resolved away and letter case is ignored, which leaves the
  // official folder. The path is still returned, together with the reason for rejecting it.
  for (const [isDev, envValue, expected] of [
    [false, '/elsewhere', { path: officialPath, source: 'official' }],
    [true, undefined, { path: `${officialPath}-Dev`, source: 'dev-default' }],
    [true, ' \t', { path: `${officialPath}-Dev`, source: 'dev-default' }],
    [true, ' dev-data ', { path: resolve('dev-data'), source: 'dev-configured' }],
    [true, pathInOfficial, { path: pathInOfficial, source: 'dev-configured' }],
    [
      true,
      `${officialPath.toUpperCase()}/x/..`,
      { path: officialPath.toUpperCase(), source: 'dev-configured', rejected },
    ],
  ] as const) {
    assert.deepEqual(
      resolveUserDataPath({ isDev, envValue, appDataDir, productName: 'Hollarvine' }),
      expected,
    );
  }
});
