// A Word file as a web page, for the page's view of it and for the worker, which prints it. The converter would show what
// Word hides, leave out what its fields and formulas show, and number every list 1, 2, 3. So all this is written out first,
// as it is for the reader.
import { convertToHtml } from 'mammoth';
// @ts-expect-error It has no types.
import { _findPartPaths as findPartPaths } from 'mammoth/lib/docx/docx-reader.js';
// @ts-expect-error It has no types, and those of the archives that it makes would bring Node's into the page.
import { openArrayBuffer } from 'mammoth/lib/zipfile.js';
import { hasTrackedChanges } from '../../host/dsh/resourceContext/fileText/readerProcess/docxElements.ts';
import { withFieldTexts } from '../../host/dsh/resourceContext/fileText/readerProcess/docxFields.ts';
import {
  withReadableLooks,
  withStruckWords,
} from '../../host/dsh/resourceContext/fileText/readerProcess/docxLooks.ts';
import { withPlainMarkup } from '../../host/dsh/resourceContext/fileText/readerProcess/docxMarkup.ts';
import { withNumbers } from '../../host/dsh/resourceContext/fileText/readerProcess/docxNumbering.ts';
import { withSigns } from '../../host/dsh/resourceContext/fileText/readerProcess/docxSigns.ts';
import { openArchive, partPath, TOO_LARGE } from './archive.ts';
import { type Part, readPart } from './parts.ts';
import { type AddressOf, type Picture, withPictureMarks, withPictures } from './pictures.ts';

export { TOO_LARGE };

export interface WordPage {
  readonly html: string;
  /** It shows the text as if they were all accepted. */
  readonly hasTrackedChanges: boolean;
}

/** All parts of text together: some thousand pages, which are drawn in two seconds. */
const MAX_TEXT_BYTES = 32 * 1024 * 1024;

/** Throws where the file is damaged, or larger than can be shown. */
export async function wordPage(file: Uint8Array<ArrayBuffer>, addressOf: AddressOf): Promise<WordPage> {
  const archive = openArchive(file);
  let bytesLeft = MAX_TEXT_BYTES;
  const readText = async (path: string) => {
    const bytes = await archive.read(path, bytesLeft);
    bytesLeft -= bytes?.length ?? 0;
    return new TextDecoder().decode(bytes ?? undefined);
  };
  // The reader has the converter find them, too: the agent must not read another text.
  const paths = await findPartPaths({
    exists: (path: string) => archive.has(partPath(path)),
    read: (path: string) => readText(partPath(path)),
  });
  const partOf = (path: string) => readPart(partPath(path), readText);
  const document = await partOf(paths.mainDocument);
  const { xml: styles } = await partOf(paths.styles);
  const { xml: numbering } = await partOf(paths.numbering);
  const notes = { footnotes: await partOf(paths.footnotes), endnotes: await partOf(paths.endnotes) };

  const pictures: Picture[] = [];
  const shown = (part: Part, withOwnNumbers = (xml: string) => xml) => {
    // A picture can be hidden, too.
    const visible = withReadableLooks(withPictureMarks(part, pictures), styles);
    return withPlainTexts(withFieldTexts(withOwnNumbers(withSigns(visible))));
  };
  const numbered = (xml: string) => withNumbers({ document: xml, numbering, styles });
  // Under the names by which the converter finds them without being told.
  const html = await htmlOf({
    'document.xml': shown(document, numbered),
    '_rels/document.xml.rels': document.relationships,
    'styles.xml': styles,
    'footnotes.xml': shown(notes.footnotes),
    '_rels/footnotes.xml.rels': notes.footnotes.relationships,
    'endnotes.xml': shown(notes.endnotes),
    '_rels/endnotes.xml.rels': notes.endnotes.relationships,
  });
  return {
    html: await withPictures(html, pictures, archive, addressOf),
    hasTrackedChanges: hasTrackedChanges(document.xml),
  };
}

/** What a page shows beside the words: their looks, and the ends of lines. */
const LOOKS = /<\/?(?=w:(?:pPr|rPr|br|cr)[\s/>])/g;
/** What doesn't show here would take half of the time. A line through words is marked by then. */
const IDLE_MARKUP =
  /<w:(?:d?strike|rFonts|color|sz|szCs|lang|spacing|kern|ind|jc|bCs|iCs|shd|tcW)(?=[\s/])[^<>]*\/>/g;

/** The reader's simplification, which keeps words only, with all this left as it is. */
const withPlainTexts = (xml: string): string =>
  withPlainMarkup(xml.replace(IDLE_MARKUP, '').replace(LOOKS, '$&shown-')).replace(/(?<=<\/?)shown-/g, '');

type Convert = (
  file: { readonly arrayBuffer: ArrayBuffer; readonly buffer: ArrayBuffer },
  options: object,
) => Promise<{ readonly value: string }>;

const WIDE_BLANK = ' '.repeat(12);
/** An archive with nothing in it. */
const EMPTY = Uint8Array.of(0x50, 0x4b, 5, 6, ...Array(18).fill(0)).buffer;

async function htmlOf(parts: Readonly<Record<string, string>>): Promise<string> {
  const archive = await openArrayBuffer(EMPTY);
  for (const [name, xml] of Object.entries(parts)) if (xml !== '') archive.write(`word/${name}`, xml);
  const packed: ArrayBuffer = await archive.toArrayBuffer();
  // In the browser it takes the one, in Node the other.
  const convert = convertToHtml as unknown as Convert;
  // Else it leaves underlines out.
  const { value } = await convert({ arrayBuffer: packed, buffer: packed }, { styleMap: ['u => u'] });
  return (
    withStruckWords(value, (words) => `<s>${words}</s>`)
      // A box to tick is written out, too.
      .replace(/<input[^>]*>/g, '')
      // The way back from a note, which paper doesn't have.
      .replace(/ <a href="#[a-z]+-ref-[^"]*">↑<\/a>/g, '')
      // Under a tab browsers draw no line.
      .replace(/<u>.*?<\/u>/gs, (underlined) => underlined.replaceAll('\t', WIDE_BLANK))
  );
}
