// Checks the direction of imports: a file may import only from its own layer and from lower layers. docs/design.md
// explains why.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';

const ROOT = path.resolve(import.meta.dirname, '..');

/**
 * The layers from the lowest to the highest, as the beginnings of their paths. If several beginnings match a file, the
 * longest one counts.
 */
const LAYERS = [
  ['src/'],
  ['host/common/'],
  ['host/packagedResources', 'host/dsh/boundedLog', 'host/dsh/logSanitizer', 'host/dsh/redaction'],
  ['host/localWorkspace/', 'host/resourceCacheStore'],
  ['host/dsh/'],
  [
    ...globSync('host/dsh/*/service.ts', { cwd: ROOT }).map((file) => path.basename(path.dirname(file))),
    // These two tools have no service.ts, because `documentReading` runs them.
    ...['elementIndictment', 'fileDesensitization'],
  ].map((tool) => `host/dsh/${tool}/`),
  ['host/dsh/ipcBridge'],
  ['host/'],
  ['bench/', 'dev/', 'dsh-tools/', 'e2e/', 'page/', 'scripts/'],
];
const TOOL_FOLDERS = LAYERS[5] as string[];

/** Exceptions: files under the first path may import from the second path. */
const ALLOWED_TOOL_IMPORTS = [
  ['host/dsh/documentReading/', 'host/dsh/elementIndictment/'],
  ['host/dsh/documentReading/', 'host/dsh/fileDesensitization/'],
  ['host/dsh/artifactCommit/', 'host/dsh/cloudAgent/client.ts'],
] as const;

test('a file imports only from its own layer and from lower layers', () => {
  const files = globSync('{src,host}/**/*.ts', { cwd: ROOT }).map((file) => file.replaceAll('\\', '/'));
  const wrongImports = files
    .filter((file) => !/\.test\.ts$|\/test[A-Z]\w*\.ts$/.test(file))
    .flatMap((file) => importsOf(file).map((target) => [file, target] as const))
    .filter(([file, target]) => !mayImport(file, target))
    .map((pair) => pair.join(' -> '));
  assert.notEqual(files.length, 0);
  assert.deepEqual(wrongImports, []);
});

/** Returns what the file imports: packages by name, and files as `./` with their path from the project's root. */
function importsOf(file: string): string[] {
  const source = readFileSync(path.join(ROOT, file), 'utf8');
  return [...source.matchAll(/(?:\bfrom|\bimport)[ (]'([^']+)'/g)].map(([, name = '']) =>
    name.startsWith('.')
      ? './' + path.posix.join(path.posix.dirname(file), name)
      : name.replace('#shared/', './src/services/dsh/'),
  );
}

function mayImport(file: string, imported: string): boolean {
  // The page also uses the files in src/, so they must work without packages and Node's modules.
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
