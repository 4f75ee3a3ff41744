/**
 * Prints a line from the stand-in for Electron. Doesn't use `console`, because the host masks file names and other data
 * there.
 */
export function printFromShell(text: string): void {
  process.stdout.write(`[shell] ${text}\n`);
}
