// Signs that are letters of a symbol font: the same ticked box is an R in one and a þ in another.
import { codePoint } from 'dingbat-to-unicode';
import { buildTextElement } from './docxElements.ts';
import { decodeXmlEntities, xmlAttrValue } from './officeXml.ts';

/** Each with the forms of it that many computers can't show. */
const SYMBOL_VARIANTS = ['☑🗹', '☒🗵🗷⮽⌧', '□⬜❑❒🞎🞏🞐🞑🞒🞓', '✓🗸', '✗🗴🗶'];
export const BOX_OR_TICK = new RegExp(`[${SYMBOL_VARIANTS.join('')}]`, 'gu');
export const commonVariantOf = (symbol: string): string =>
  SYMBOL_VARIANTS.find((variants) => variants.includes(symbol))!.charAt(0);

/** Undefined where the font has none for this letter. Word may add 0xf000 to its code. */
export function symbolOf(font: string, code: number): string | undefined {
  return codePoint(font, code >= 0xf000 && code <= 0xf0ff ? code - 0xf000 : code)?.string;
}

/** The start of a run, its font, its looks before a tracked change, and its text. */
const RUN_PIECES =
  /<w:(?:(r)(?=[\s>])|rFonts(?=\s)([^<>]*)|rPrChange(?=[\s>])|t(?=[\s>])[^<>]*>([^<]+)<\/w:t>)/g;

/** The part's XML, in which signs stand for the letters of such runs. */
export function replaceSymbolFontText(part: string): string {
  if (!part.includes('Wingdings')) return part;
  let font: string | undefined;
  return part.replace(RUN_PIECES, (piece, start?: string, fonts = '', text?: string) => {
    if (text !== undefined)
      return font?.startsWith('Wingdings') ? buildTextElement(symbolsOf(font, text)) : piece;
    // Its own font comes first, and where it has none, the former looks tell no other.
    font = start ? undefined : (font ?? xmlAttrValue(fonts, 'w:ascii') ?? '');
    return piece;
  });
}

const symbolsOf = (font: string, text: string): string =>
  Array.from(decodeXmlEntities(text), (letter) => symbolOf(font, letter.charCodeAt(0)) ?? letter).join('');
