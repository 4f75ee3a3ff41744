// Masks short texts about a masked copy of a file: the copy's name, and notes for the model.
import { createNamePattern } from '#shared/nameSpellings.ts';
import type { DesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import { DSH_REDACTION_PLACEHOLDERS, redactSensitiveContent } from '../resourceContext/index.ts';

const hide = (text: string) => '□'.repeat(text.length);

/** Masks the words and personal data with □: placeholders such as [已脱敏:手机号] don't suit a file name. */
export function maskFileName(name: string, words: readonly string[]): string {
  const placeholders = Object.values(DSH_REDACTION_PLACEHOLDERS);
  const { text } = redactSensitiveContent(name);
  return maskWords(
    placeholders.reduce((masked, placeholder) => masked.replaceAll(placeholder, '□□□□'), text),
    words,
  );
}

/** Masks the words with □, and personal data with placeholders such as [已脱敏:手机号]. */
export const maskText = (text: string, words: readonly string[]): string =>
  maskWords(redactSensitiveContent(text).text, words);

/** Masks all spellings of each word. Long words come first: if 张三 were masked before 张三丰, the 丰 would stay readable. */
function maskWords(text: string, words: readonly string[]): string {
  return words
    .toSorted((one, other) => other.length - one.length)
    .reduce((masked, word) => masked.replaceAll(word, hide).replace(createNamePattern(word), hide), text);
}

/**
 * Masks a note from the document worker. The note may quote the user's own masking instructions, which the model must
 * not read.
 */
export function maskNote(
  note: string,
  words: readonly string[],
  settings: DesensitizeTurnSettings | null,
): string {
  const userRequirements = settings?.supplementary ?? '';
  if (userRequirements.includes(note)) return '用户填写的补充要求';
  const pieces = note.match(/[\p{Script=Latin}\p{M}\d]+|./gsu) ?? [];
  const isFromUser = (piece: string, index: number) =>
    [piece, (pieces[index - 1] ?? '') + piece, piece + (pieces[index + 1] ?? '')].some(
      (joinedPieces) => joinedPieces.length > 1 && userRequirements.includes(joinedPieces),
    );
  return maskText(
    pieces.map((piece, index) => (isFromUser(piece, index) ? hide(piece) : piece)).join(''),
    words,
  );
}
