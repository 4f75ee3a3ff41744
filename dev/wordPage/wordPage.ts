// A Word file as a web page, for the page's view of it and for the worker, which prints it. The converter would show what
// Word hides, leave out what its fields and formulas show, and number every list 1, 2, 3. So all this is written out first,
// as it is for the reader.
import { convertToHtml } from 'mammoth';
// @ts-expect-error It has no types.
import { _findPartPaths as findPartPaths } from 'mammoth/lib/docx/docx-reader.js';
// @ts-expect-error It has no types, and those of the archives that it makes would bring Node's into the page.
import { openArrayBuffer } from 'mammoth/lib/zipfile.js';
import { hasTrackedChanges } from '../../host/dsh/resourceContext/fileText/readerProcess/docxElements.ts';
import { insertFieldTexts } from '../../host/dsh/resourceContext/fileText/readerProcess/docxFields.ts';
import {
  markHiddenAndStruckText,
  replaceStruckText,
} from '../../host/dsh/resourceContext/fileText/readerProcess/docxLooks.ts';
import { simplifyMarkup } from '../../host/dsh/resourceContext/fileText/readerProcess/docxMarkup.ts';
import { insertNumbers } from '../../host/dsh/resourceContext/fileText/readerProcess/docxNumbering.ts';
import { replaceSymbolFontText } from '../../host/dsh/resourceContext/fileText/readerProcess/docxSigns.ts';
import { openArchive, resolvePartPath, TOO_LARGE } from './archive.ts';
import { type Part, readPart } from './parts.ts';
import {
  type CreatePictureUrl,
  insertPicturePlaceholders,
  insertPictures,
  type Picture,
} from './pictures.ts';

export { TOO_LARGE };

export interface WordPage {
  readonly html: string;
  /** It shows the text as if they were all accepted. */
  readonly hasTrackedChanges: boolean;
}

/** All parts of text together: some thousand pages, which are drawn in two seconds. */
const MAX_TEXT_BYTES = 32 * 1024 * 1024;

/** Throws where the file is damaged, or larger than can be shown. */
export async function createWordPage(
  file: Uint8Array<ArrayBuffer>,
  createPictureUrl: CreatePictureUrl,
): Promise<WordPage> {
  const archive = openArchive(file);
  let bytesLeft = MAX_TEXT_BYTES;
  const readText = async (path: string) => {
    const bytes = await archive.read(path, bytesLeft);
    bytesLeft -= bytes?.length ?? 0;
    return new TextDecoder().decode(bytes ?? undefined);
  };
  // The reader has the converter find them, too: the agent must not read another text.
  const paths = await findPartPaths({
    exists: (path: string) => archive.has(resolvePartPath(path)),
    read: (path: string) => readText(resolvePartPath(path)),
  });
  const readPartAt = (path: string) => readPart(resolvePartPath(path), readText);
  const document = await readPartAt(paths.mainDocument);
  const { xml: styles } = await readPartAt(paths.styles);
  const { xml: numbering } = await readPartAt(paths.numbering);
  const notes = { footnotes: await readPartAt(paths.footnotes), endnotes: await readPartAt(paths.endnotes) };

  const pictures: Picture[] = [];
  const prepareXml = (part: Part, addNumbers = (xml: string) => xml) => {
    // A picture can be hidden, too.
    const visibleXml = markHiddenAndStruckText(insertPicturePlaceholders(part, pictures), styles);
    return removeUnshownMarkup(insertFieldTexts(addNumbers(replaceSymbolFontText(visibleXml))));
  };
  const addListNumbers = (xml: string) => insertNumbers({ document: xml, numbering, styles });
  // Under the names by which the converter finds them without being told.
  const html = await convertParts({
    'document.xml': prepareXml(document, addListNumbers),
    '_rels/document.xml.rels': document.relationships,
    'styles.xml': styles,
    'footnotes.xml': prepareXml(notes.footnotes),
    '_rels/footnotes.xml.rels': notes.footnotes.relationships,
    'endnotes.xml': prepareXml(notes.endnotes),
    '_rels/endnotes.xml.rels': notes.endnotes.relationships,
  });
  return {
    html: await insertPictures(html, pictures, archive, createPictureUrl),
    hasTrackedChanges: hasTrackedChanges(document.xml),
  };
}

/** What a page shows beside the words: their looks, and the ends of lines. */
const LOOK_TAGS = /<\/?(?=w:(?:pPr|rPr|br|cr)[\s/>])/g;
/** What doesn't show here would take half of the time. A line through words is marked by then. */
const UNSHOWN_MARKUP =
  /<w:(?:d?strike|rFonts|color|sz|szCs|lang|spacing|kern|ind|jc|bCs|iCs|shd|tcW)(?=[\s/])[^<>]*\/>/g;

/** The reader's simplification, which keeps words only, with all this left as it is. */
const removeUnshownMarkup = (xml: string): string =>
  simplifyMarkup(xml.replace(UNSHOWN_MARKUP, '').replace(LOOK_TAGS, '$&shown-')).replace(
    /(?<=<\/?)shown-/g,
    '',
  );

type Convert = (
  file: { readonly arrayBuffer: ArrayBuffer; readonly buffer: ArrayBuffer },
  options: object,
) => Promise<{ readonly value: string }>;

const TAB_SPACES = ' '.repeat(12);
/** An archive with nothing in it. */
const EMPTY_ARCHIVE = Uint8Array.of(0x50, 0x4b, 5, 6, ...Array(18).fill(0)).buffer;

async function convertParts(parts: Readonly<Record<string, string>>): Promise<string> {
  const archive = await openArrayBuffer(EMPTY_ARCHIVE);
  for (const [name, xml] of Object.entries(parts)) if (xml !== '') archive.write(`word/${name}`, xml);
  const archiveBuffer: ArrayBuffer = await archive.toArrayBuffer();
  // In the browser it takes the one, in Node the other.
  const convert = convertToHtml as unknown as Convert;
  // Else it leaves underlines out.
  const { value } = await convert(
    { arrayBuffer: archiveBuffer, buffer: archiveBuffer },
    { styleMap: ['u => u'] },
  );
  return (
    replaceStruckText(value, (words) => `<s>${words}</s>`)
      // A box to tick is written out, too.
      .replace(/<input[^>]*>/g, '')
      // The way back from a note, which paper doesn't have.
      .replace(/ <a href="#[a-z]+-ref-[^"]*">↑<\/a>/g, '')
      // Under a tab browsers draw no line.
      .replace(/<u>.*?<\/u>/gs, (underlined) => underlined.replaceAll('\t', TAB_SPACES))
  );
}
