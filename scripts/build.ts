// Builds what runs: the host and its page script into build/host/, the page and the PDF engine's data into dist/, and the
// agent engine's tool plug-ins where they stand. `npm run build` runs it alone.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { type BuildOptions, build as bundle } from 'esbuild';
import { replaceFile } from '../host/common/smallDocument.ts';

const ROOT = path.resolve(import.meta.dirname, '..');
const PLUG_INS = path.join(ROOT, 'dsh-tools');

/** Folders of the PDF engine's package that it reads while it runs. */
const PDF_ENGINE_DATA = ['cmaps', 'standard_fonts', 'wasm'];

const commonOptions: BuildOptions = {
  absWorkingDir: ROOT,
  bundle: true,
  sourcemap: true,
  logLevel: 'warning',
};

/** Throws where a source doesn't bundle; esbuild has then printed why. */
export async function build(): Promise<void> {
  copyPdfEngineData();
  await Promise.all([buildHost(), buildPage(), buildPlugIns()]);
}

async function buildHost(): Promise<void> {
  await bundleAndWrite({
    entryPoints: {
      main: 'host/main.ts',
      preload: 'host/preload.ts',
      readerProcess: 'host/dsh/resourceContext/fileText/readerProcess.ts',
    },
    outdir: 'build/host',
    outExtension: { '.js': '.cjs' },
    platform: 'node',
    format: 'cjs',
    target: 'node24',
    // The PDF engine and its canvas load with the first document, out of their packages.
    external: ['electron', 'pdfjs-dist', '@napi-rs/canvas'],
  });
}

/** The assets carry a hash in their names, because the host lets the page keep them for a year. */
async function buildPage(): Promise<void> {
  const assets = await bundleAndWrite({
    entryPoints: ['dev/ui/main.ts', 'dev/ui/styles/main.css'],
    outdir: 'dist/assets',
    entryNames: '[name]-[hash]',
    // What the page loads later stands in files of its own.
    splitting: true,
    chunkNames: '[name]-[hash]',
    // The PDF engine's other half is loaded by its address.
    loader: { '.worker.min.mjs': 'file' },
    assetNames: '[name]-[hash]',
    format: 'esm',
    target: 'chrome130',
    minify: true,
  });
  const template = readFileSync(path.join(ROOT, 'dev/ui/index.html'), 'utf8');
  const assetPath = (extension: string) =>
    `assets/${assets.find((name) => name.startsWith('main-') && name.endsWith(extension))}`;
  const html = template.replace('{{script}}', assetPath('.js')).replace('{{style}}', assetPath('.css'));
  replaceFile(path.join(ROOT, 'dist/index.html'), html, 0o644);
  // Last, when no page refers to the old ones any more. What another build is writing stays.
  for (const name of readdirSync(path.join(ROOT, 'dist/assets'))) {
    if (!assets.includes(name) && !name.endsWith('.tmp'))
      rmSync(path.join(ROOT, 'dist/assets', name), { force: true });
  }
}

/**
 * Writes to the package folders below `outdir`. The engine installs each package by itself, so each bundle carries what
 * the plug-ins share.
 */
export async function buildPlugIns(outdir = PLUG_INS): Promise<void> {
  const names = readdirSync(path.join(PLUG_INS, 'plugins')).map((file) => path.parse(file).name);
  await bundleAndWrite({
    entryPoints: names.map((name) => ({ in: `dsh-tools/plugins/${name}.ts`, out: `${name}/lib/index` })),
    outdir,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    charset: 'utf8',
    sourcemap: false,
  });
}

/** Writes only what differs: an application may be reading the files. */
function copyPdfEngineData(): void {
  const engineDir = path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  for (const folder of PDF_ENGINE_DATA) {
    const target = path.join(ROOT, 'dist', folder);
    mkdirSync(target, { recursive: true });
    for (const name of readdirSync(path.join(engineDir, folder))) {
      const content = readFileSync(path.join(engineDir, folder, name));
      const copy = path.join(target, name);
      if (!existsSync(copy) || !readFileSync(copy).equals(content)) replaceFile(copy, content, 0o644);
    }
  }
}

/** Answers the names of the files. Each takes its place in one step: an application may be starting from them. */
async function bundleAndWrite(options: BuildOptions & { outdir: string }): Promise<string[]> {
  const { outputFiles } = await bundle({ ...commonOptions, ...options, write: false });
  for (const file of outputFiles) {
    mkdirSync(path.dirname(file.path), { recursive: true });
    replaceFile(file.path, file.contents, 0o644);
  }
  return outputFiles.map((file) => path.basename(file.path));
}

if (import.meta.main) await build();
