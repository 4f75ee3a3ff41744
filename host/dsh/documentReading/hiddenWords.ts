// What a masked copy hides must not stand in its name, nor in what the model learns of it.
import type { DesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import { DSH_REDACTION_PLACEHOLDERS, redactSensitiveContent } from '../resourceContext/index.ts';

/** Also without the numbers that are masked for the model. */
export function maskName(name: string, words: readonly string[]): string {
  const placeholders = Object.values(DSH_REDACTION_PLACEHOLDERS);
  return placeholders.reduce(
    (masked, placeholder) => masked.replaceAll(placeholder, '□□□□'),
    redactSensitiveContent(maskWords(name, words)).text,
  );
}

/** The longest first, so that a word within another leaves nothing of that. */
export function maskWords(text: string, words: readonly string[]): string {
  return words
    .toSorted((one, other) => other.length - one.length)
    .reduce((masked, word) => masked.replaceAll(word, '□'.repeat(word.length)), text);
}

/** What the user has set is for this computer: the worker may repeat it, but the model doesn't learn it. */
export function withoutUsersWords(text: string, settings: DesensitizeTurnSettings | null): string {
  const { supplementary = '', extraTerms = [] } = settings ?? {};
  const isQuoted = supplementary !== '' && (supplementary.includes(text) || text.includes(supplementary));
  return isQuoted ? '用户填写的补充要求' : maskWords(text, extraTerms);
}

/** An error says first what is wrong, and then with which file of this computer. */
export const withoutPath = (error: string): string => (error.split(/['"/\\]/, 1)[0] ?? '').trim();
