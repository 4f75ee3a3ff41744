/*
 * Runs the authority on top of the real file store in a temporary folder, so the expectations
 * cover both the state in memory and the JSON on disk. A second call of `startAuthority` plays the
 * part of a restart, because the new authority shares nothing with the earlier one except the
 * file. Settings are compared as pairs of access tier and `aiRead`.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { documentFiles } from '../../common/smallDocument.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { createDshAccessModeAuthority } from './accessModeAuthority.ts';
import { createAccessModeFileStore } from './accessModeFileStore.ts';

const folder = temporaryFolder({ after });
const filePath = path.join(folder, 'access-mode.json');
// A leftover damaged copy would make `hasLostSettings` true, and accounts without an entry would
// then start with `aiRead` false instead of true.
beforeEach(() => {
  for (const file of [filePath, `${filePath}.damaged`]) rmSync(file, { force: true });
});

function startAuthority(ownerScope: string | null = 'anna', files: Partial<typeof documentFiles> = {}) {
  // The scope callback returns this same object on each call, so `signIn` switches the account of
  // a running authority.
  const signedIn = { ownerScope, deviceId: 'pc' };
  const logged: unknown[] = [];
  const log = (message: unknown) => logged.push(message);
  const authority = createDshAccessModeAuthority({
    store: createAccessModeFileStore({ filePath, ...documentFiles, ...files }),
    scope: () => signedIn,
    logger: { info: log, warn: log },
  });
  return Object.assign(authority, {
    signIn(owner: string | null) {
      signedIn.ownerScope = owner;
    },
    settings: () => [authority.current(), authority.aiRead()],
    logged,
  });
}

/**
 * Bypasses the store, so a test can set up entries that the authority itself wouldn't write.
 */
const writeStoredEntries = (...entries: object[]) =>
  writeFileSync(filePath, JSON.stringify({ version: 1, entries }));

test('each account has its own settings, also after a restart', () => {
  const authority = startAuthority();
  assert.deepEqual(authority.settings(), ['view-only', true]);
  assert.equal(authority.set('full'), 'full');
  authority.signIn('ben');
  assert.equal(authority.setAiRead(false), false);
  assert.deepEqual(authority.settings(), ['view-only', false]);
  // The exact text also pins the order: a changed entry moves to the end. The line break between
  // account and device appears escaped in JSON.
  assert.equal(
    readFileSync(filePath, 'utf8'),
    '{"version":1,"entries":[{"key":"anna\\npc","mode":"full","aiRead":true},' +
      '{"key":"ben\\npc","mode":"view-only","aiRead":false}]}\n',
  );
  assert.deepEqual(startAuthority('anna').settings(), ['full', true]);
  assert.deepEqual(startAuthority('ben').settings(), ['view-only', false]);
  assert.doesNotMatch(authority.logged.join(), /anna|ben|pc/);
});

test('while nobody is signed in, nothing is allowed and no setting can be changed', () => {
  const authority = startAuthority(null);
  authority.snapshotTurn('s1', 'r1');
  assert.deepEqual([authority.set('full'), authority.setAiRead(true)], ['view-only', false]);
  assert.deepEqual(authority.settings(), ['view-only', false]);
  assert.equal(authority.hasActiveTurnSnapshot('s1'), false);
  assert.equal(documentFiles.existsSync(filePath), false);
});

test('settings of older versions and invalid settings are read safely', () => {
  const key = 'anna\npc';
  // Each case holds its name, the stored entries, the expected settings and the expected
  // `needsTierReselect`. An entry without `aiRead` counts as true, since only an explicit false
  // forbids reading.
  const cases: [string, object[], [string, boolean], boolean][] = [
    [
      'full access of an older version is withdrawn, and the user must choose again',
      [{ key, mode: 'full-access' }],
      ['view-only', true],
      true,
    ],
    [
      'the default of an older version becomes view-only',
      [{ key, mode: 'default', aiRead: false }],
      ['view-only', false],
      false,
    ],
    [
      'the first of two entries for one account counts',
      [
        { key, mode: 'full' },
        { key, mode: 'view-only' },
      ],
      ['full', true],
      false,
    ],
    ['invalid entries are ignored', [[], { key: 5, mode: 'full' }], ['view-only', true], false],
  ];
  for (const [name, entries, settings, needsReselect] of cases) {
    writeStoredEntries(...entries);
    const authority = startAuthority();
    assert.deepEqual([authority.settings(), authority.needsTierReselect()], [settings, needsReselect], name);
    // Choosing the tier that already applies is enough: `set` clears the mark without comparing
    // the tiers.
    authority.set('view-only');
    assert.equal(authority.needsTierReselect(), false);
  }
});

test("if the settings file is damaged, the model can't read files until the user allows it again", () => {
  writeFileSync(filePath, '{"version":1,"entr');
  // The explicit undefined replaces the function from `documentFiles`, so the store falls back to
  // its default, which copies the damaged text instead of renaming the file.
  const authority = startAuthority('anna', { renameSync: undefined });
  assert.deepEqual(authority.settings(), ['view-only', false]);
  authority.set('workspace-write');
  assert.deepEqual(startAuthority().settings(), ['workspace-write', false]);
  assert.equal(authority.setAiRead(true), true);
  assert.deepEqual(startAuthority().settings(), ['workspace-write', true]);
  // The file is valid again, but the damaged copy still exists, so an account without an entry
  // starts with reading forbidden.
  assert.deepEqual(startAuthority('ben').settings(), ['view-only', false]);
  assert.equal(readFileSync(`${filePath}.damaged`, 'utf8'), '{"version":1,"entr');
});

test('with more than eight accounts, the settings that were changed longest ago are forgotten', () => {
  const authority = startAuthority('user0');
  for (let user = 0; user < 8; user += 1) {
    authority.signIn(`user${user}`);
    authority.set('full');
  }
  authority.signIn('user0');
  // Moves user0 behind user7. When user8 is added as the ninth entry, the last eight are kept and
  // user1 is dropped.
  authority.setAiRead(false);
  authority.signIn('user8');
  authority.set('full');
  assert.deepEqual(startAuthority('user0').settings(), ['full', false]);
  assert.deepEqual(startAuthority('user1').settings(), ['view-only', true]);
});

test("a setting that can't be saved applies until the application quits", () => {
  const authority = createDshAccessModeAuthority({
    store: createAccessModeFileStore({ ...documentFiles, filePath: path.join(folder, 'missing', 'file') }),
    scope: () => ({ ownerScope: 'anna', deviceId: 'pc' }),
  });
  // `saveState` changes the map before it writes, and a failed write doesn't undo that.
  assert.equal(authority.set('full'), 'full');
  assert.equal(authority.current(), 'full');
});

test('a turn keeps the settings under which it was accepted', () => {
  const authority = startAuthority();
  authority.set('workspace-write');
  authority.snapshotTurn('s1', 'r1');
  authority.set('full');
  authority.snapshotTurn('s1', 'r2');
  authority.set('view-only');
  authority.setAiRead(false);
  // Without a request ID, s1 gets its latest snapshot, r2. s2 has no snapshot and gets the current
  // tier.
  assert.deepEqual(
    [
      authority.modeFor('s1', 'r1'),
      authority.modeFor('s1', 'r2'),
      authority.modeFor('s1'),
      authority.modeFor('s2'),
    ],
    ['workspace-write', 'full', 'full', 'view-only'],
  );
  // An unknown request also falls back to r2, which was taken while reading was still allowed.
  assert.deepEqual([authority.aiReadFor('s1', 'unknown'), authority.aiRead()], [true, false]);
  authority.clearTurnTerminal('s1');
  assert.deepEqual(
    [authority.modeFor('s1', 'r1'), authority.hasActiveTurnSnapshot('s1')],
    ['view-only', false],
  );
});
