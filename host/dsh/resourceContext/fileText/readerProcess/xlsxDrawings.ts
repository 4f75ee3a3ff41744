// Reads what lies on top of the cells of an Excel sheet: text boxes, and pictures such as a pasted price list.
import { isContentPicture, PICTURE_PLACEHOLDER } from './docxPictures.ts';
import { parsePptxSlideParagraphs } from './pptxText.ts';

const HIDDEN_DRAWING = /<xdr:cNvPr\s[^<>]*\shidden="(?:1|true)"/;
const SIZE = /<(?:a|xdr):ext\s+cx="(\d+)"\s+cy="(\d+)"/;

/** Returns the lines of the text boxes, and a note for each picture whose content the reader would miss. */
export function* readSheetDrawings(xml: string): Generator<string> {
  // Each drawing begins with the cell from which it extends.
  for (const drawing of xml.split('<xdr:from>')) {
    if (HIDDEN_DRAWING.test(drawing)) continue;
    yield* parsePptxSlideParagraphs(drawing);
    const [, width, height] = SIZE.exec(drawing) ?? [];
    if (/<xdr:pic[\s>]/.test(drawing) && isContentPicture(Number(width), Number(height)))
      yield PICTURE_PLACEHOLDER;
  }
}
