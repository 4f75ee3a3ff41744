// Builds what runs: the host and its page script into build/host/, the page into dist/, and the engine's tool plug-ins
// where they stand. `npm run build` runs it alone.
import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { type BuildOptions, build as bundle } from 'esbuild';

const ROOT = path.resolve(import.meta.dirname, '..');
const PLUG_IN_BUILD = path.join(ROOT, 'dsh-tools/build.mjs');

const common: BuildOptions = {
  absWorkingDir: ROOT,
  bundle: true,
  sourcemap: true,
  logLevel: 'warning',
};

/** Throws where a source doesn't bundle; esbuild has then printed why. */
export async function build(): Promise<void> {
  await Promise.all([buildHost(), buildPage(), buildPlugIns()]);
}

async function buildHost(): Promise<void> {
  await bundle({
    ...common,
    entryPoints: ['host/main.ts', 'host/preload.ts'],
    outdir: 'build/host',
    outExtension: { '.js': '.cjs' },
    platform: 'node',
    format: 'cjs',
    target: 'node24',
    external: ['electron'],
  });
}

/** The assets carry a hash in their names, because the host lets the page keep them for a year. */
async function buildPage(): Promise<void> {
  await rm(path.join(ROOT, 'dist'), { recursive: true, force: true });
  const { metafile } = await bundle({
    ...common,
    entryPoints: ['dev/ui/main.ts', 'dev/ui/styles/main.css'],
    outdir: 'dist/assets',
    entryNames: '[name]-[hash]',
    format: 'esm',
    target: 'chrome130',
    minify: true,
    metafile: true,
  });
  const files = Object.keys(metafile.outputs).map((file) =>
    path.relative('dist', file).replaceAll('\\', '/'),
  );
  const template = await readFile(path.join(ROOT, 'dev/ui/index.html'), 'utf8');
  const html = template
    .replace('{{script}}', files.find((file) => file.endsWith('.js'))!)
    .replace('{{style}}', files.find((file) => file.endsWith('.css'))!);
  await writeFile(path.join(ROOT, 'dist/index.html'), html);
}

async function buildPlugIns(): Promise<void> {
  if (!existsSync(PLUG_IN_BUILD)) return;
  const { buildToolPackages } = await import(pathToFileURL(PLUG_IN_BUILD).href);
  await buildToolPackages();
}

if (import.meta.main) await build();
