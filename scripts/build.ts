// Builds the application: the host and its preload script into build/host/, the page and the PDF engine's data into
// dist/, and a package for each of the engine's tool plug-ins into dsh-tools/. `npm run build` runs this script.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { type BuildOptions, build as bundle } from 'esbuild';
import { replaceFile } from '../host/common/smallDocument.ts';
import product from '../package.json' with { type: 'json' };

const ROOT = path.resolve(import.meta.dirname, '..');
const PLUG_INS_FOLDER = path.join(ROOT, 'dsh-tools');

/** Folders in the PDF engine's package that the engine needs while it runs. */
const PDF_ENGINE_DATA = ['cmaps', 'standard_fonts', 'wasm'];

const commonOptions: BuildOptions = {
  absWorkingDir: ROOT,
  bundle: true,
  sourcemap: true,
  logLevel: 'warning',
};

/** Throws if a file can't be bundled. In this case, esbuild prints the reason. */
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
    // The PDF engine and its canvas library aren't bundled. They are loaded from node_modules when the first PDF file
    // is read.
    external: ['electron', 'pdfjs-dist', '@napi-rs/canvas'],
  });
}

/** The file names contain a hash of the content, because the host lets the page cache these files for a year. */
async function buildPage(): Promise<void> {
  const assets = await bundleAndWrite({
    entryPoints: ['page/main.ts', 'page/styles/main.css'],
    outdir: 'dist/assets',
    entryNames: '[name]-[hash]',
    // Code that the page loads later gets its own files.
    splitting: true,
    chunkNames: '[name]-[hash]',
    // The page needs the URL of the PDF engine's worker script, so this script stays a separate file.
    loader: { '.worker.min.mjs': 'file' },
    assetNames: '[name]-[hash]',
    format: 'esm',
    target: 'chrome130',
    minify: true,
  });
  const template = readFileSync(path.join(ROOT, 'page/index.html'), 'utf8');
  const assetPath = (extension: string) =>
    `assets/${assets.find((name) => name.startsWith('main-') && name.endsWith(extension))}`;
  const html = template.replace('{{script}}', assetPath('.js')).replace('{{style}}', assetPath('.css'));
  replaceFile(path.join(ROOT, 'dist/index.html'), html, 0o644);
  // Deletes the old files last, when index.html no longer refers to them. Keeps temporary files, because another build
  // may be writing them.
  for (const name of readdirSync(path.join(ROOT, 'dist/assets'))) {
    if (!assets.includes(name) && !name.endsWith('.tmp'))
      rmSync(path.join(ROOT, 'dist/assets', name), { force: true });
  }
}

/**
 * Writes a package for each plug-in into `outdir`. The host installs each package separately, so each bundle contains its
 * own copy of the shared code.
 */
export async function buildPlugIns(outdir = PLUG_INS_FOLDER): Promise<void> {
  const names = readdirSync(path.join(PLUG_INS_FOLDER, 'plugins')).map((file) => path.parse(file).name);
  await bundleAndWrite({
    entryPoints: names.map((name) => ({ in: `dsh-tools/plugins/${name}.ts`, out: `${name}/lib/index` })),
    outdir,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    charset: 'utf8',
    sourcemap: false,
  });
  for (const name of names) {
    const manifest = {
      name: `@morvelin/${name}`,
      version: product.version,
      type: 'module',
      main: 'lib/index.js',
    };
    replaceFile(path.join(outdir, name, 'package.json'), JSON.stringify(manifest, null, 2), 0o644);
  }
}

/** Writes a file only if it has changed, because a running application may be reading it. */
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

/**
 * Bundles the entry points, writes the files and returns their names. Each file is replaced in one step, because an
 * application may be starting from these files.
 */
async function bundleAndWrite(options: BuildOptions & { outdir: string }): Promise<string[]> {
  const { outputFiles } = await bundle({ ...commonOptions, ...options, write: false });
  for (const file of outputFiles) {
    mkdirSync(path.dirname(file.path), { recursive: true });
    replaceFile(file.path, file.contents, 0o644);
  }
  return outputFiles.map((file) => path.basename(file.path));
}

if (import.meta.main) await build();
