// The text of a spreadsheet has only the cells that hold something, so what follows an empty one would stand under another
// heading. Here each of them gets a sign before it that tells its column, and the text then has all cells in their places.
import { changeParts } from './officeParts.ts';

/** Signs that no text uses, one for each column. */
const FIRST_SIGN = 0xf0000;
const SIGNS = String.raw`[\u{f0000}-\u{f3fff}]`;
const ROW_OR_CELL = /<((?:[\w-]+:)?)(row|c)(?=[\s/>])[^<>]*>/g;

/** The spreadsheet with these signs, as cells of their own. */
export function withColumnSigns(file: Buffer): Promise<Buffer> {
  return changeParts(file, (parts) => {
    for (const [name, part] of parts) {
      const xml = name.endsWith('.xml') ? part.toString() : '';
      if (/<(?:[\w-]+:)?sheetData[\s>]/.test(xml)) parts.set(name, Buffer.from(withSigns(xml)));
    }
  });
}

function withSigns(sheet: string): string {
  let column = 0;
  return sheet.replace(ROW_OR_CELL, (tag, prefix: string, kind: string) => {
    if (kind === 'row') {
      column = 0;
      return tag;
    }
    const [, letters] = /\sr=["']([A-Z]{1,3})\d/.exec(tag) ?? [];
    if (letters) column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
    const sign = String.fromCodePoint(FIRST_SIGN + column);
    column += 1;
    if (tag.endsWith('/>')) return tag;
    return `<${prefix}c t="inlineStr"><${prefix}is><${prefix}t>${sign}</${prefix}t></${prefix}is></${prefix}c>${tag}`;
  });
}

const NEXT_LINE = new RegExp(String.raw`\n(?=${SIGNS}|## Sheet: )`, 'u');
const NEXT_CELL = new RegExp(String.raw`(?: \| )?(?=${SIGNS})`, 'u');
const LENGTH_OF_SIGN = `${String.fromCodePoint(FIRST_SIGN)} | `.length;

/** The text of such a spreadsheet, with an empty place for each empty cell, and a line for each row. */
export function inColumns(text: string): string {
  const lines = text.split(NEXT_LINE).map((line) => {
    const cells: string[] = [];
    for (const cell of line.split(NEXT_CELL)) {
      const column = (cell.codePointAt(0) ?? 0) - FIRST_SIGN;
      // The name of a sheet.
      if (column < 0) return line;
      cells[column] = cell.slice(LENGTH_OF_SIGN).replaceAll('\n', ' ');
    }
    return Array.from(cells, (cell = '') => cell).join(' | ');
  });
  return lines.join('\n');
}
