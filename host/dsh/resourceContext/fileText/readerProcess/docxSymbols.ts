// Replaces letters in a symbol font with the symbols that the font shows. For example, a ticked box is the letter R in
// one font and þ in another.
import { codePoint } from 'dingbat-to-unicode';
import { buildTextElement } from './docxElements.ts';
import { decodeXmlEntities, xmlAttrValue } from './officeXml.ts';

/** In each group, the first symbol is the common one. The others look similar, but not every computer can show them. */
const SYMBOL_VARIANTS = ['☑🗹', '☒🗵🗷⮽⌧', '□⬜❑❒🞎🞏🞐🞑🞒🞓', '✓🗸', '✗🗴🗶'];
export const BOX_OR_TICK = new RegExp(`[${SYMBOL_VARIANTS.join('')}]`, 'gu');
export const commonVariantOf = (symbol: string): string =>
  SYMBOL_VARIANTS.find((variants) => variants.includes(symbol))!.charAt(0);

/** Returns the symbol that the font shows for this character code, or undefined. Word may add 0xf000 to the code. */
export function symbolOf(font: string, code: number): string | undefined {
  return codePoint(font, code >= 0xf000 && code <= 0xf0ff ? code - 0xf000 : code)?.string;
}

/** Matches the start of a run, its font, the start of its formatting before a tracked change, and its text. */
const RUN_PIECES =
  /<w:(?:(r)(?=[\s>])|rFonts(?=\s)([^<>]*)|rPrChange(?=[\s>])|t(?=[\s>])[^<>]*>([^<]+)<\/w:t>)/g;

/** Replaces letters in a Wingdings font with the symbols that the font shows. */
export function replaceSymbolFontText(part: string): string {
  if (!part.includes('Wingdings')) return part;
  let font: string | undefined;
  return part.replace(RUN_PIECES, (piece, start?: string, fonts = '', text?: string) => {
    if (text !== undefined)
      return font?.startsWith('Wingdings')
        ? buildTextElement(symbolsOf(font, decodeXmlEntities(text)))
        : piece;
    // Only the first font in a run counts: later fonts are from before a tracked change. An empty string means that the
    // run names no font.
    font = start ? undefined : (font ?? xmlAttrValue(fonts, 'w:ascii') ?? '');
    return piece;
  });
}

/** Replaces the letters with the symbols that the font shows. */
export const symbolsOf = (font: string, text: string): string =>
  Array.from(text, (letter) => symbolOf(font, letter.charCodeAt(0)) ?? letter)
    .join('')
    .replace(BOX_OR_TICK, commonVariantOf);
