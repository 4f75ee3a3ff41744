import assert from 'node:assert/strict';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { cleanSidecarSandbox, createSidecarSandboxController, realSandboxFs } from './sidecarSandbox.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'sandbox-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const deps = { tempDir: () => folder, isDev: false };
const usualRoot = () => path.join(folder, 'hollarvine-dsh-sandbox');
const modeOf = (file: string) => lstatSync(file).mode & 0o777;

test('only the current user can open the sandbox, and cleaning it deletes everything but the folder itself', () => {
  const sandbox = createSidecarSandboxController(deps);
  assert.equal(cleanSidecarSandbox(deps), false);
  const root = sandbox.ensureRoot();
  assert.equal(root, usualRoot());
  assert.equal(modeOf(root), 0o700);

  chmodSync(root, 0o755);
  mkdirSync(path.join(root, 'a', 'b'), { recursive: true });
  writeFileSync(path.join(root, 'a', 'b', 'file'), '');
  assert.equal(sandbox.ensureRoot(), root);
  assert.equal(modeOf(root), 0o700);
  assert.deepEqual(readdirSync(root), ['a']);

  sandbox.clean();
  assert.deepEqual(readdirSync(root), []);
});

test("if one file in the sandbox can't be deleted, all others are still deleted", () => {
  const root = createSidecarSandboxController(deps).ensureRoot();
  for (const name of ['a', 'b', 'c']) writeFileSync(path.join(root, name), '');
  const fs = {
    ...realSandboxFs,
    remove(file: string) {
      if (file.endsWith('a')) throw new Error('EBUSY');
      rmSync(file);
    },
  };
  assert.throws(() => cleanSidecarSandbox({ ...deps, fs }), /EBUSY/);
  assert.deepEqual(readdirSync(root), ['a']);
});

test('a development run has its own sandbox', () => {
  assert.equal(createSidecarSandboxController({ ...deps, isDev: true }).root(), `${usualRoot()}-dev`);
});

test('a link with the name of the sandbox is not used, and its target is not emptied', () => {
  const elsewhere = path.join(folder, 'elsewhere');
  mkdirSync(elsewhere);
  writeFileSync(path.join(elsewhere, 'file'), '');
  symlinkSync(elsewhere, usualRoot());

  const sandbox = createSidecarSandboxController(deps);
  const root = sandbox.ensureRoot();
  assert.equal(root, `${usualRoot()}-${process.getuid?.()}`);
  sandbox.clean();
  assert.deepEqual(readdirSync(elsewhere), ['file']);

  rmSync(root, { recursive: true });
  symlinkSync(elsewhere, root);
  assert.throws(() => sandbox.ensureRoot(), /belongs to someone else/);
  sandbox.clean();
  assert.deepEqual(readdirSync(elsewhere), ['file']);
});

test('if an agent has replaced its folder by a link, the link is deleted, but not its target', () => {
  const sandbox = createSidecarSandboxController(deps);
  const ownFolder = sandbox.ensureSessionFolder('dshs_1');
  const otherFolder = sandbox.ensureSessionFolder('dshs_2');
  writeFileSync(path.join(otherFolder, 'file'), '');
  rmSync(ownFolder, { recursive: true });
  symlinkSync(otherFolder, ownFolder);
  assert.equal(sandbox.ensureSessionFolder('dshs_1'), ownFolder);
  assert.deepEqual([readdirSync(ownFolder), readdirSync(otherFolder)], [[], ['file']]);
});
