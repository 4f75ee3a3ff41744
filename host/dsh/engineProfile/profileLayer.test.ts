import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { parse } from 'yaml';
import { temporaryFolder } from '../../common/testFolder.ts';
import { createBoundedLogger } from '../boundedLog.ts';
import { computeWebSearchFingerprint } from '../outsideNames.ts';
import { TOOL_FACES, toolFace } from '../tools/toolFaces.ts';
import {
  ensureProfileLayer,
  realProfileAssemblyFs as fs,
  PROFILE_FINGERPRINT_FILE,
  type ProfileAssemblyFs,
  profileLayerPatchRow,
  removeProfileLayer,
} from './profileLayer.ts';
import { createFsKilledAfter, isKilledDuring } from './testKilledFs.ts';

type Files = Readonly<Record<string, string | Buffer>>;

const folder = temporaryFolder({ after });

const sourceDir = path.join(folder, 'source');
const profileDir = path.join(folder, 'profile');
const face = toolFace('webSearchTools');
const installedDir = path.join(profileDir, 'node_modules', '@morvelin', 'web-search-tools');
const manifest = (version: unknown, name: unknown = face.packageName) => JSON.stringify({ name, version });

beforeEach(() => {
  rmSync(profileDir, { recursive: true, force: true });
});

function writeSource(files: Files): void {
  rmSync(sourceDir, { recursive: true, force: true });
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(sourceDir, name)), { recursive: true });
    writeFileSync(path.join(sourceDir, name), content);
  }
}

function filesOf(directory: string): Record<string, string> {
  const entries = readdirSync(directory, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  return Object.fromEntries(
    entries.map((entry) => {
      const file = path.join(entry.parentPath, entry.name);
      return [path.relative(directory, file), readFileSync(file, 'latin1')];
    }),
  );
}

function assertInstalled(): void {
  const { [PROFILE_FINGERPRINT_FILE]: fingerprint, ...files } = filesOf(installedDir);
  assert.deepEqual(files, filesOf(sourceDir));
  assert.equal(fingerprint, computeWebSearchFingerprint(fs, sourceDir));
}

const ensure = () => ensureProfileLayer(face, { fs, profileDir, sourceDir });

test('the installed copy is updated after every change of the package', () => {
  const firstPackage = {
    'package.json': manifest('1.0.0'),
    'lib/index.js': Buffer.from([0xff, 0x00, 0x80]),
    'a.txt': 'a',
  };
  const { 'a.txt': _, ...withoutFile } = firstPackage;
  const packageVersions: readonly Files[] = [
    firstPackage,
    { ...firstPackage, 'package.json': manifest('1.0.1') },
    { ...firstPackage, 'lib/index.js': Buffer.from([0xfe, 0x00, 0x80]) },
    withoutFile,
    { ...withoutFile, 'b.txt': 'a' },
  ];
  for (const files of packageVersions) {
    writeSource(files);
    assert.equal(ensure(), 'installed');
    assertInstalled();
    assert.equal(ensure(), 'up-to-date');
  }
});

test('a package that contains a fingerprint file of its own isn’t installed again each time', () => {
  writeSource({ 'package.json': manifest('1.0.0'), [PROFILE_FINGERPRINT_FILE]: 'its own' });
  assert.deepEqual([ensure(), ensure()], ['installed', 'up-to-date']);
});

test('an emptied or deleted file is installed again', () => {
  writeSource({ 'package.json': manifest('1.0.0'), 'lib/index.js': 'code', 'lib/empty.js': '' });
  ensure();
  for (const damageCopy of [
    () => writeFileSync(path.join(installedDir, 'lib/index.js'), ''),
    () => writeFileSync(path.join(installedDir, 'lib/index.js'), Buffer.alloc(4)),
    () => rmSync(path.join(installedDir, 'lib/empty.js')),
    () => rmSync(path.join(installedDir, 'lib'), { recursive: true }),
  ]) {
    damageCopy();
    assert.equal(ensure(), 'installed');
    assertInstalled();
    assert.equal(ensure(), 'up-to-date');
  }
});

test('after a kill during an update or a removal, the old package can be installed again completely', () => {
  const oldPackage = { 'package.json': manifest('1.0.0'), 'lib/index.js': 'old', 'lib/gone.js': 'old' };
  const newPackage = { 'package.json': manifest('1.1.0'), 'lib/index.js': 'new' };
  const operations: readonly ((fs: ProfileAssemblyFs) => void)[] = [
    (fs) => ensureProfileLayer(face, { fs, profileDir, sourceDir }),
    (fs) => removeProfileLayer(face, { fs, profileDir }),
  ];
  for (const operation of operations) {
    for (let changes = 0, killed = true; killed; changes += 1) {
      writeSource(oldPackage);
      ensure();
      writeSource(newPackage);
      killed = isKilledDuring(() => operation(createFsKilledAfter(changes)));
      writeSource(oldPackage);
      ensure();
      assertInstalled();
    }
  }
});

test("the installed copy stays if the source isn't a valid package", () => {
  writeSource({ 'package.json': manifest('1.0.0') });
  ensure();
  const installedFiles = filesOf(installedDir);
  const unusableSources: readonly (readonly [Files, warnings: number])[] = [
    [{ 'package.json': manifest('1.1.0', '@morvelin/kb-search-tools') }, 0],
    [{ 'package.json': manifest(2) }, 0],
    [{ 'package.json': manifest('') }, 0],
    [{ 'package.json': 'null' }, 0],
    [{ 'package.json': '{' }, 0],
    [{ 'lib/index.js': '' }, 1],
    [{}, 1],
  ];
  for (const [files, warnings] of unusableSources) {
    writeSource(files);
    const logger = createBoundedLogger();
    assert.equal(ensureProfileLayer(face, { fs, profileDir, sourceDir, logger }), 'source-missing');
    assert.equal(logger.size, warnings);
    assert.deepEqual(filesOf(installedDir), installedFiles);
  }
});

test('the fingerprint contains the version, and a hash of each file whose name is valid on all platforms', () => {
  writeSource({ 'package.json': manifest('1.2.0'), 'lib/a': 'x', 'lib-x/a': 'x', 'B.txt': 'x', 'c\\d': 'x' });
  mkdirSync(path.join(sourceDir, 'empty'));
  symlinkSync('nowhere', path.join(sourceDir, 'dangling'));
  const digest = (text: string) => createHash('sha256').update(text).digest('hex');
  assert.equal(
    computeWebSearchFingerprint(fs, sourceDir),
    [
      'version=1.2.0',
      `B.txt=${digest('x')}`,
      `lib-x/a=${digest('x')}`,
      `lib/a=${digest('x')}`,
      `package.json=${digest(manifest('1.2.0'))}`,
    ].join('\n'),
  );
});

test('removing a package reports whether it was installed', () => {
  writeSource({ 'package.json': manifest('1.0.0') });
  ensure();
  const logger = createBoundedLogger();
  assert.equal(removeProfileLayer(face, { fs, profileDir, logger }), 'removed');
  assert.equal(removeProfileLayer(face, { fs, profileDir, logger }), 'absent');
  assert.equal(logger.size, 1);
  assert.equal(fs.exists(installedDir), false);
});

test('log lines about the document tools contain no paths', () => {
  const documentTools = toolFace('docTools');
  writeSource({ 'package.json': manifest('1.0.0', documentTools.packageName) });
  const logger = createBoundedLogger();
  ensureProfileLayer(documentTools, { fs, profileDir, sourceDir, logger });
  const [{ message }] = logger.snapshot();
  assert.match(message, /^document-tools\/profile: document tools profile layer installed: /);
  assert.doesNotMatch(message, /node_modules/);
});

test('the rows of all packages together are a valid patch that inserts each package', () => {
  const rows = TOOL_FACES.map((face) => profileLayerPatchRow(face));
  assert.deepEqual(
    parse(rows.join('\n')),
    TOOL_FACES.map(({ rowId, packageName }) => ({ insert: [{ id: rowId, name: packageName }] })),
  );
});
