// Which way imports run: a file may import its own layer and those below it. docs/design.md tells why.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';

const ROOT = path.resolve(import.meta.dirname, '..');

/** From the bottom up, by how the paths begin. Where several fit, the longest counts. */
const LAYERS = [
  ['src/'],
  ['host/common/'],
  ['host/packagedResources', 'host/dsh/boundedLog', 'host/dsh/logSanitizer', 'host/dsh/redaction'],
  ['host/localWorkspace/', 'host/resourceCacheStore'],
  ['host/dsh/'],
  [
    ...globSync('host/dsh/*/service.ts', { cwd: ROOT }).map((file) => path.basename(path.dirname(file))),
    // Parts of what `documentReading` does.
    ...['elementIndictment', 'fileDesensitization'],
  ].map((tool) => `host/dsh/${tool}/`),
  ['host/dsh/ipcBridge'],
  ['host/'],
  ['bench/', 'dev/', 'dsh-tools/', 'scripts/'],
];
const TOOL_FOLDERS = LAYERS[5] as string[];

/** What else may be imported from a tool's folder. */
const ALLOWED_TOOL_IMPORTS = [
  ['host/dsh/documentReading/', 'host/dsh/elementIndictment/'],
  ['host/dsh/documentReading/', 'host/dsh/fileDesensitization/'],
  ['host/dsh/artifactCommit/', 'host/dsh/cloudAgent/client.ts'],
] as const;

test('imports run from the upper layers to the lower ones', () => {
  const files = globSync('{src,host}/**/*.ts', { cwd: ROOT }).map((file) => file.replaceAll('\\', '/'));
  const wrongImports = files
    .filter((file) => !/\.test\.ts$|\/test[A-Z]\w*\.ts$/.test(file))
    .flatMap((file) => importsOf(file).map((target) => [file, target] as const))
    .filter(([file, target]) => !mayImport(file, target))
    .map((pair) => pair.join(' -> '));
  assert.notEqual(files.length, 0);
  assert.deepEqual(wrongImports, []);
});

/** Packages by their names, files by their paths below the root. */
function importsOf(file: string): string[] {
  const source = readFileSync(path.join(ROOT, file), 'utf8');
  return [...source.matchAll(/(?:\bfrom|\bimport)[ (]'([^']+)'/g)].map(([, name = '']) =>
    name.startsWith('.') ? './' + path.posix.join(path.posix.dirname(file), name) : name,
  );
}

function mayImport(file: string, imported: string): boolean {
  // The page loads the lowest layer too, and has neither packages nor Node.
  if (!imported.startsWith('./')) return !file.startsWith('src/');
  const target = imported.slice(2);
  if (ALLOWED_TOOL_IMPORTS.some(([from, to]) => file.startsWith(from) && target.startsWith(to))) return true;
  const [from, to] = [layerOf(file), layerOf(target)];
  const isOtherTool = TOOL_FOLDERS.includes(from.beginning) && TOOL_FOLDERS.includes(to.beginning);
  return isOtherTool ? from.beginning === to.beginning : from.layer >= to.layer;
}

function layerOf(file: string): { layer: number; beginning: string } {
  const matches = LAYERS.flatMap((beginnings, layer) =>
    beginnings.map((beginning) => ({ layer, beginning })),
  ).filter(({ beginning }) => file.startsWith(beginning));
  const [longestMatch] = matches.sort((one, other) => other.beginning.length - one.beginning.length);
  assert.ok(longestMatch, `no layer for ${file}`);
  return longestMatch;
}
