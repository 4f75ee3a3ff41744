/*
 * Tests the search for the page's folder with real folders in a temporary place, for a host script
 * inside the archive and for one in a development tree.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { resolveRendererDistDir } from './rendererDist.ts';

test("the page's folder is found in each place where packaging may put it, unpacked files first", (t) => {
  const folder = temporaryFolder(t);
  const resources = path.join(folder, 'resources');
  const archivedScriptDir = path.join(resources, 'app.asar/build/host');
  const developmentScriptDir = path.join(folder, 'tree/build/host');
  const findDist = (scriptDir: string, resourcesPath = resources) =>
    path.relative(folder, resolveRendererDistDir(scriptDir, resourcesPath)).replaceAll(path.sep, '/');

  // No index page exists yet, so the result is simply the first candidate.
  assert.equal(findDist(archivedScriptDir), 'resources/app.asar.unpacked/dist');
  assert.equal(findDist(developmentScriptDir, ''), 'tree/dist');
  // The folders are filled from the last choice to the first, and the earlier ones stay. So each
  // new `index.html` has to win over those created before it.
  for (const distDir of [
    'resources/dist',
    'tree/dist',
    'resources/app.asar/dist',
    'resources/app.asar.unpacked/dist',
  ]) {
    mkdirSync(path.join(folder, distDir), { recursive: true });
    writeFileSync(path.join(folder, distDir, 'index.html'), '');
    assert.equal(findDist(developmentScriptDir), distDir);
  }
});
