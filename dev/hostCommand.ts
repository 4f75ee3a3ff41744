// Returns the command that starts the built host: on Electron if its program is installed, otherwise on the stand-in
// shell.
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';

const ROOT = path.resolve(import.meta.dirname, '..');
const ELECTRON = path.join(ROOT, 'node_modules/electron');

export interface HostCommand {
  program: string;
  args: string[];
  isStandIn: boolean;
}

export function standInCommand(mainScript = path.join(ROOT, 'build/host/main.cjs')): HostCommand {
  const args = ['--enable-source-maps', '--import', import.meta.resolve('./shell/register.ts'), mainScript];
  return { program: process.execPath, args, isStandIn: true };
}

export function hostCommand(): HostCommand {
  const program = electronProgram();
  return program ? { program, args: [ROOT], isStandIn: false } : standInCommand();
}

/**
 * Returns null if Electron's program isn't installed. The npm package comes without it: `npx install-electron`
 * downloads the program and writes its path to path.txt.
 */
function electronProgram(): string | null {
  const pathFile = path.join(ELECTRON, 'path.txt');
  if (!existsSync(pathFile)) return null;
  const program = path.join(ELECTRON, 'dist', readFileSync(pathFile, 'utf8').trim());
  return existsSync(program) ? program : null;
}
