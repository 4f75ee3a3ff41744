// Keeps what only the font of a text shows in an Excel file: that a price is struck through, or that the letter R is a
// ticked box.
import { strikeThroughInMarkdown } from './docxHiddenText.ts';
import { symbolsOf } from './docxSymbols.ts';

const STRIKE = /<strike(?:\s+val="(?:1|true)")?\s*\/>/;
const SYMBOL_FONT = /<(?:name|rFont)\s+val="(Wingdings[^"]*)"/;

type FontWriter = (text: string) => string;

/** The text of a cell. A text with several fonts consists of parts. */
export type CellText = string | readonly TextPart[];

interface TextPart {
  readonly text: string;
  /** Undefined if this part has the font of the cell. */
  readonly writeInFont: FontWriter | undefined;
}

/** Returns a function that writes a text as it looks in this font. */
export function createFontWriter(fontXml: string): FontWriter {
  const isStruck = STRIKE.test(fontXml);
  const [, symbolFont] = SYMBOL_FONT.exec(fontXml) ?? [];
  return (text) => {
    const shownText = symbolFont === undefined ? text : symbolsOf(symbolFont, text);
    return isStruck ? strikeThroughInMarkdown(shownText) : shownText;
  };
}

/** Writes a cell's text as it looks. Parts without a font of their own are written in the cell's font. */
export function writeCellText(text: CellText, writeInCellFont: FontWriter): string {
  if (typeof text === 'string') return writeInCellFont(text);
  const parts = text.map(({ text, writeInFont = writeInCellFont }) => writeInFont(text));
  // Adjacent parts that are struck through become one.
  return parts.join('').replaceAll('~~~~', '');
}
