import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from './common/testFolder.ts';
import {
  packagedPathPrefix,
  parseResourceManifest,
  readPackagedManifestFile,
  realResourceVerifyDeps,
  resolvePackagedResourcePaths,
  resolvePackagedWorkerLaunch,
  resolveToolsSourceDir,
  verifyPackagedResources,
} from './packagedResources.ts';

const installedPaths = resolvePackagedResourcePaths('/res', 'linux');
const developmentPaths = resolvePackagedResourcePaths('');

test('the paths of packaged files depend on the platform, and are null in a development run', () => {
  assert.equal(installedPaths.pythonBin, join('/res/python/bin/python3'));
  assert.equal(resolvePackagedResourcePaths('/res', 'win32').pythonBin, join('/res/python/python.exe'));
  assert.deepEqual(resolvePackagedWorkerLaunch(installedPaths), {
    pythonBin: installedPaths.pythonBin,
    pythonPath: join('/res/morvelin-backend/src'),
    dshRoot: join('/res/dsh'),
  });
  assert.deepEqual(new Set(Object.values(developmentPaths)), new Set([null]));
  assert.equal(resolvePackagedWorkerLaunch(developmentPaths), null);
  assert.equal(packagedPathPrefix(developmentPaths), null);
});

test('a plug-in is taken from the folder in its environment variable, or else from the application', () => {
  const sourceOf = (envValue: string | undefined, paths: typeof installedPaths) =>
    resolveToolsSourceDir('web-search', { envValue, paths, devAppRoot: '/app' });
  assert.equal(sourceOf(' /mine ', installedPaths), '/mine');
  assert.equal(sourceOf('  ', installedPaths), join('/res/dsh-tools/web-search'));
  assert.equal(sourceOf(undefined, developmentPaths), join('/app/dsh-tools/web-search'));
});

test('manifests in the format of checksum tools can be read, and an invalid line is an error', () => {
  const digest = 'a1'.repeat(32);
  assert.deepEqual(parseResourceManifest(`# files\r\n\r\n${digest}  *dsh/a b.js\r\n${digest}\tc`), [
    { sha256: digest, relativePath: 'dsh/a b.js' },
    { sha256: digest, relativePath: 'c' },
  ]);
  for (const line of [`  ${digest.toUpperCase()}  a`, `${digest.slice(1)}  a`, `${digest}a`, digest]) {
    const error = { message: `invalid manifest line: ${line.slice(0, 80)}` };
    assert.throws(() => parseResourceManifest(`${digest}  a\n${line}`), error);
  }
});

test('missing, unreadable and changed files are all reported', (t) => {
  const resources = temporaryFolder(t);
  const digest = createHash('sha256').update('content').digest('hex');
  mkdirSync(join(resources, 'folder'));
  writeFileSync(join(resources, 'good'), 'content');
  writeFileSync(join(resources, 'altered'), 'other');
  const names = ['gone', 'good', 'folder', 'altered'];
  writeFileSync(join(resources, 'manifest.sha256'), names.map((name) => `${digest}  ${name}\n`).join(''));

  const paths = resolvePackagedResourcePaths(resources);
  const entries = readPackagedManifestFile(paths.manifestPath as string);
  const { ok, failures } = verifyPackagedResources(paths, entries, realResourceVerifyDeps);
  assert.equal(ok, false);
  assert.equal(failures.length, 3);
  assert.equal(failures[0], 'missing: gone');
  assert.match(failures[1], /^unreadable: folder \(.*EISDIR.*\)$/);
  assert.equal(failures[2], 'hash-mismatch: altered');

  assert.deepEqual(verifyPackagedResources(paths, [], realResourceVerifyDeps), { ok: true, failures: [] });
  assert.deepEqual(verifyPackagedResources(developmentPaths, [], realResourceVerifyDeps), {
    ok: false,
    failures: ['resource verify requires packaged resourcesPath (dev form)'],
  });
});
