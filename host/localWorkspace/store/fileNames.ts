// Rules for file names: which names are valid, and which name a new file gets if its own name is already taken.
import path from 'node:path';

/** Whether the text is a plain name without a folder. False for "..", "a/b" and "a\b". */
export function isBareName(name: string): boolean {
  return !['', '.', '..'].includes(name) && !/[\\/]/.test(name);
}

/**
 * On Windows, changes names that Windows doesn't allow: "a:b.txt" becomes "a_b.txt", and "nul.txt" becomes "nul_.txt".
 * Files from the cloud and from macOS may have these names. The host could create some of these files, but other
 * programs couldn't open them.
 */
export function toValidFileName(name: string, platform = process.platform): string {
  if (platform !== 'win32') return name;
  return name.replace(/[<>:"|?*\x00-\x1f]/g, '_').replace(/^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, '$1_');
}

const HIGHEST_NUMBER = 999;

/** Yields the names to try if a name is taken: "name (2).ext" to "name (999).ext", in the same folder. */
export function* numberedNames(relativePath: string): Generator<string> {
  const { dir, name, ext } = path.posix.parse(relativePath);
  for (let number = 2; number <= HIGHEST_NUMBER; number += 1)
    yield path.posix.join(dir, `${name} (${number})${ext}`);
}

/** Whether the file has the wanted name, or this name with an added number: "name (2).ext". */
export const hasWantedName = (found: string, wanted: string): boolean =>
  withAndWithoutNumber(found).includes(wanted);

/** Returns the name itself and the name without an added number: "a (2).txt" may be a second "a.txt". */
export function withAndWithoutNumber(found: string): readonly string[] {
  const { name, ext } = path.parse(found);
  return [found, name.replace(/ \(\d+\)$/, '') + ext];
}
