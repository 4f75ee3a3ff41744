// Which names files can have, and what one gets whose name is taken.
import path from 'node:path';

/** Whether the text names an entry of a folder, and no way to another one. */
export function isBareName(name: string): boolean {
  return !['', '.', '..'].includes(name) && !/[\\/]/.test(name);
}

/**
 * The name itself or, where Windows can't keep it, the nearest one that it can. Files from the cloud and from macOS come
 * with such names. The host could write some of them on Windows, but no other program could open the file.
 */
export function toValidFileName(name: string, platform = process.platform): string {
  if (platform !== 'win32') return name;
  return name.replace(/[<>:"|?*\x00-\x1f]/g, '_').replace(/^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, '$1_');
}

const HIGHEST_NUMBER = 999;

/** What a file gets whose name is taken: "name (2).ext" to "name (999).ext", in the same folder. */
export function* numberedNames(relativePath: string): Generator<string> {
  const { dir, name, ext } = path.posix.parse(relativePath);
  for (let number = 2; number <= HIGHEST_NUMBER; number += 1)
    yield path.posix.join(dir, `${name} (${number})${ext}`);
}

/** Whether a file has the wanted name, or has got a number because that was taken. */
export const hasWantedName = (found: string, wanted: string): boolean =>
  wantedNamesOf(found).includes(wanted);

/** The names that may have been wanted for a file. */
export function wantedNamesOf(found: string): readonly string[] {
  const { name, ext } = path.parse(found);
  return [found, name.replace(/ \(\d+\)$/, '') + ext];
}
