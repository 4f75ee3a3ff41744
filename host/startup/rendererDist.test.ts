import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { resolveRendererDistDir } from './rendererDist.ts';

test('the page is found wherever the packaging put it, unpacked files first', (t) => {
  const folder = temporaryFolder(t);
  const resources = path.join(folder, 'resources');
  const inArchive = path.join(resources, 'app.asar/build/host');
  const inTree = path.join(folder, 'tree/build/host');
  const find = (scriptDir: string, resourcesPath = resources) =>
    path.relative(folder, resolveRendererDistDir(scriptDir, resourcesPath)).replaceAll(path.sep, '/');

  assert.equal(find(inArchive), 'resources/app.asar.unpacked/dist');
  assert.equal(find(inTree, ''), 'tree/dist');
  for (const place of [
    'resources/dist',
    'tree/dist',
    'resources/app.asar/dist',
    'resources/app.asar.unpacked/dist',
  ]) {
    mkdirSync(path.join(folder, place), { recursive: true });
    writeFileSync(path.join(folder, place, 'index.html'), '');
    assert.equal(find(inTree), place);
  }
});
