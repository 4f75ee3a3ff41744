import assert from 'node:assert/strict';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { resolveUserDataPath } from './userDataPath.ts';

const appDataDir = resolve('/data/AppData');
const official = join(appDataDir, 'Hollarvine');

test('development runs never use the official directory', () => {
  const rejected = { reason: 'MORVELIN_USER_DATA_DIR 配置指向正式应用数据目录，已拒绝启动以保护正式数据' };
  const inside = join(official, 'dev');
  for (const [isDev, envValue, expected] of [
    [false, '/elsewhere', { path: official, source: 'official' }],
    [true, undefined, { path: `${official}-Dev`, source: 'dev-default' }],
    [true, ' \t', { path: `${official}-Dev`, source: 'dev-default' }],
    [true, ' dev-data ', { path: resolve('dev-data'), source: 'dev-configured' }],
    [true, inside, { path: inside, source: 'dev-configured' }],
    [
      true,
      `${official.toUpperCase()}/x/..`,
      { path: official.toUpperCase(), source: 'dev-configured', rejected },
    ],
  ] as const) {
    assert.deepEqual(
      resolveUserDataPath({ isDev, envValue, appDataDir, productName: 'Hollarvine' }),
      expected,
    );
  }
});
