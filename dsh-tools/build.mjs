// Bundles each plug-in into its package folder. Every package is installed on its own, so each bundle carries
// what the plug-ins share.
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';

const root = import.meta.dirname;

/** Writes to the package folders below `outdir`. */
export async function buildToolPackages(outdir = root) {
  const packages = readdirSync(path.join(root, 'plugins')).map((file) => path.parse(file).name);
  await build({
    entryPoints: packages.map((name) => ({
      in: path.join(root, 'plugins', `${name}.ts`),
      out: `${name}/lib/index`,
    })),
    outdir,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    charset: 'utf8',
    logLevel: 'warning',
  });
}

if (import.meta.main) await buildToolPackages();
