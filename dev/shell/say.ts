/** A line from the shell itself. The host rewrites what passes its console, file names above all. */
export function printFromShell(text: string): void {
  process.stdout.write(`[shell] ${text}\n`);
}
