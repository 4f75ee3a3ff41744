// What a masked copy hides must not stand in its name, nor in what the model learns of it.
import { createNamePattern } from '../../../src/services/dsh/nameSpellings.ts';
import type { DesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import { DSH_REDACTION_PLACEHOLDERS, redactSensitiveContent } from '../resourceContext/index.ts';

const hide = (text: string) => '□'.repeat(text.length);

/** For the name of a file, which has no room for placeholders. */
export function maskFileName(name: string, words: readonly string[]): string {
  const placeholders = Object.values(DSH_REDACTION_PLACEHOLDERS);
  const { text } = redactSensitiveContent(name);
  return maskWords(
    placeholders.reduce((masked, placeholder) => masked.replaceAll(placeholder, '□□□□'), text),
    words,
  );
}

/** Without the numbers that the model never reads, and without these words. */
export const maskText = (text: string, words: readonly string[]): string =>
  maskWords(redactSensitiveContent(text).text, words);

/** In each of their spellings. The longest first, so that a word within another leaves nothing of that. */
function maskWords(text: string, words: readonly string[]): string {
  return words
    .toSorted((one, other) => other.length - one.length)
    .reduce((masked, word) => masked.replaceAll(word, hide).replace(createNamePattern(word), hide), text);
}

/** The worker may repeat what the user has written for this computer, whole or in parts. The model doesn't learn it. */
export function maskNote(
  note: string,
  words: readonly string[],
  settings: DesensitizeTurnSettings | null,
): string {
  const userRequirements = settings?.supplementary ?? '';
  if (userRequirements.includes(note)) return '用户填写的补充要求';
  const pieces = note.match(/[\p{Script=Latin}\p{M}\d]+|./gsu) ?? [];
  const isRepeated = (piece: string, index: number) =>
    [piece, (pieces[index - 1] ?? '') + piece, piece + (pieces[index + 1] ?? '')].some(
      (joinedPieces) => joinedPieces.length > 1 && userRequirements.includes(joinedPieces),
    );
  return maskText(
    pieces.map((piece, index) => (isRepeated(piece, index) ? hide(piece) : piece)).join(''),
    words,
  );
}
