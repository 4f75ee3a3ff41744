/*
 * Runs the identification of engine builds and the check of the profile stamp against real files
 * in temporary folders. Each test starts with a full set of files and then changes or removes them
 * step by step, so every assertion depends on the steps before it and their order must stay. The
 * first test takes away the best source of a build id each time, to see that the next one is used.
 * The second goes through the invalid stamps, then writes a valid one and finally removes a
 * necessary file.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { realFs } from './engineProfile/engineFiles.ts';
import {
  describeDshEngineBuildIdentity,
  evaluateDshProfileInitSkip,
  resolveDshEngineBuildIdentity,
  stampDshProfileEngineInit,
} from './profileInitStamp.ts';

/**
 * One id has 40 hex digits and the other 64, so both accepted lengths are covered.
 */
const [firstCommit, secondCommit] = ['a1'.repeat(20), 'b2'.repeat(32)];

function folderWith(t: TestContext, files: Readonly<Record<string, string>>) {
  const folder = temporaryFolder(t);
  const write = (name: string, content: string) => {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  };
  for (const [name, content] of Object.entries(files)) write(name, content);
  // `rmSync` throws here if the path doesn't exist, so a wrong name in a test can't go unnoticed.
  return { folder, write, remove: (name: string) => rmSync(path.join(folder, name), { recursive: true }) };
}

test('a build is identified by its manifest, or else by its git commit, or else by its program file', (t) => {
  const manifest = (commit: string) =>
    JSON.stringify({ name: 'morvelin-dsh-runtime', version: '0.2.1', dshSourceCommit: commit });
  // The engine folder is set up as a linked git worktree: `.git` is a file, and `commondir` leads
  // from `repository/worktrees/engine` back to `repository`. The packed refs also contain a tag
  // called `main` with the other commit, so a comparison of only the last part of the name would
  // give the wrong result.
  const { folder, write, remove } = folderWith(t, {
    'engine/package.json': manifest(firstCommit),
    'engine/.git': 'gitdir: ../repository/worktrees/engine\n',
    'repository/worktrees/engine/HEAD': 'ref: refs/heads/main\n',
    'repository/worktrees/engine/commondir': '../..\n',
    'repository/packed-refs': `# pack-refs with: peeled\n${firstCommit} refs/tags/main\n^${firstCommit}\n${secondCommit} refs/heads/main\n`,
    'engine/apps/cli/lib/bin.js': '12345',
  });
  const build = () => resolveDshEngineBuildIdentity(realFs, path.join(folder, 'engine'));
  assert.equal(build()?.buildId, `manifest:${firstCommit}`);
  // Capital letters don't match the pattern for commits, so the manifest is passed over and git is
  // asked.
  write('engine/package.json', manifest(firstCommit.toUpperCase()));
  assert.equal(build()?.buildId, `git:${secondCommit}`);
  // The loose ref now exists next to the packed one and must win.
  write('repository/refs/heads/main', `${firstCommit}\n`);
  assert.equal(build()?.buildId, `git:${firstCommit}`);
  // HEAD contains the commit itself, as with a detached HEAD.
  write('repository/worktrees/engine/HEAD', secondCommit);
  assert.equal(build()?.buildId, `git:${secondCommit}`);
  remove('engine/.git');
  // The 5 is the size of `12345` in bytes. The time of the file differs with each run.
  assert.match(build()?.buildId ?? '', /^artifact:bin\.js:5:\d+$/);
  remove('engine/apps');
  assert.deepEqual(build(), { engineVersion: '0.2.1', buildId: null, buildIdSource: 'none' });
  remove('engine/package.json');
  assert.equal(build(), null);
});

test('a profile is initialised again if its stamp is missing or wrong, or if a file is missing', (t) => {
  const { folder, write, remove } = folderWith(t, {
    'package.json': '{}',
    'cordis.patch.yml': '',
    'pnpm-workspace.yaml': '',
  });
  const identity = { engineVersion: '0.2.1', buildId: `git:${firstCommit}`, buildIdSource: 'git' } as const;
  const verdict = () => {
    const result = evaluateDshProfileInitSkip(realFs, folder, identity);
    return result.skip ? 'skip' : `${result.reason}: ${result.detail}`;
  };
  assert.equal(verdict(), 'stamp-missing: ');
  const stamp = { format: 2, ...identity };
  // Each stamp passes the checks before the one that it is meant to fail. `JSON.stringify` leaves
  // out a `buildId` that is undefined, which makes the stamp invalid, whereas null is a valid
  // value and is only found to differ from the current build.
  for (const [content, expected] of [
    ['0.1.8\n', /^stamp-legacy-format: v1 version-only stamp 0\.1\.8; /],
    ['', /^stamp-corrupt: empty stamp$/],
    ['0.1.8\n0.1.9', /^stamp-corrupt: unrecognized/],
    ['{"format":2', /^stamp-corrupt: stamp is not valid JSON$/],
    [JSON.stringify({ ...stamp, format: 1 }), /^stamp-corrupt: unsupported stamp format 1$/],
    [JSON.stringify({ ...stamp, buildId: undefined }), /^stamp-corrupt: stamp buildId invalid$/],
    [
      JSON.stringify({ ...stamp, buildId: null }),
      /^build-mismatch: stamped 0\.2\.1 \(build unresolved\) vs current 0\.2\.1 \(build git:a1a1a1a1a1a1\)$/,
    ],
  ] as const) {
    write('.hollarvine-engine-init', content);
    assert.match(verdict(), expected);
  }
  stampDshProfileEngineInit(realFs, folder, identity);
  assert.equal(verdict(), 'skip');
  // The stamp still matches, so only the check for missing files can find this.
  remove('pnpm-workspace.yaml');
  assert.equal(verdict(), 'profile-incomplete: missing pnpm-workspace.yaml');
  // The id of a program file is shown in full and not cut to 12 characters.
  const programIdentity = { engineVersion: '1.0.0', buildId: 'artifact:bin.js:12345:1700000000000' };
  assert.equal(
    describeDshEngineBuildIdentity(programIdentity),
    '1.0.0 (build artifact:bin.js:12345:1700000000000)',
  );
});
