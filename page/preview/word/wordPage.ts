// Converts a Word file to HTML, for the preview in the application and for the PDFs that the document worker creates.
// The converter alone would show hidden text, drop formulas and the texts of some fields, and number every list
// 1, 2, 3. So the XML is first changed to contain the text that Word shows.
import { convertToHtml } from 'mammoth';
// @ts-expect-error It has no types.
import { _findPartPaths as findPartPaths } from 'mammoth/lib/docx/docx-reader.js';
// @ts-expect-error It has no types. Its archives have some, but these would load Node's types into the page.
import { openArrayBuffer } from 'mammoth/lib/zipfile.js';
import { hasTrackedChanges } from '../../../host/dsh/resourceContext/fileText/readerProcess/docxElements.ts';
import { insertFieldTexts } from '../../../host/dsh/resourceContext/fileText/readerProcess/docxFields.ts';
import {
  markHiddenAndStruckText,
  replaceStruckText,
} from '../../../host/dsh/resourceContext/fileText/readerProcess/docxHiddenText.ts';
import { simplifyMarkup } from '../../../host/dsh/resourceContext/fileText/readerProcess/docxMarkup.ts';
import { insertNumbers } from '../../../host/dsh/resourceContext/fileText/readerProcess/docxNumbering.ts';
import { replaceSymbolFontText } from '../../../host/dsh/resourceContext/fileText/readerProcess/docxSymbols.ts';
import { renameXmlPrefixes } from '../../../host/dsh/resourceContext/fileText/readerProcess/xmlPrefixes.ts';
import { openArchive, resolvePartPath, TOO_LARGE } from './wordPage/archive.ts';
import { type Part, readPart } from './wordPage/parts.ts';
import {
  type CreatePictureUrl,
  insertPicturePlaceholders,
  insertPictures,
  type Picture,
} from './wordPage/pictures.ts';

export { TOO_LARGE };

export interface WordPage {
  readonly html: string;
  /** If true, the HTML shows the text as if all tracked changes were accepted. */
  readonly hasTrackedChanges: boolean;
}

/** At most this many bytes of XML are read, all parts together. This is enough for several hundred pages. */
const MAX_TEXT_BYTES = 32 * 1024 * 1024;

/** Throws if the file is damaged or too large to be shown. */
export async function createWordPage(
  file: Uint8Array<ArrayBuffer>,
  createPictureUrl: CreatePictureUrl,
): Promise<WordPage> {
  const archive = openArchive(file);
  let bytesLeft = MAX_TEXT_BYTES;
  const readText = async (path: string) => {
    const bytes = await archive.read(path, bytesLeft);
    bytesLeft -= bytes?.length ?? 0;
    return renameXmlPrefixes(new TextDecoder().decode(bytes ?? undefined));
  };
  // Finds the parts in the same way as the agent's document reader, so that the user sees the same text as the agent.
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
    // The placeholders are inserted first, so that hidden pictures are removed together with hidden text.
    const visibleXml = markHiddenAndStruckText(insertPicturePlaceholders(part, pictures), styles);
    return removeUnshownMarkup(insertFieldTexts(addNumbers(replaceSymbolFontText(visibleXml))));
  };
  const addListNumbers = (xml: string) => insertNumbers({ document: xml, numbering, styles });
  // The converter looks for parts with these names by default.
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

/** Tags for formatting and line breaks, which the web page needs. */
const FORMATTING_TAGS = /<\/?(?=w:(?:pPr|rPr|br|cr)[\s/>])/g;
/**
 * Formatting that the web page doesn't show. Removing this markup halves the time of the conversion. Text that is
 * struck through has already been marked in another way.
 */
const UNSHOWN_MARKUP =
  /<w:(?:d?strike|rFonts|color|sz|szCs|lang|spacing|kern|ind|jc|bCs|iCs|shd|tcW)(?=[\s/])[^<>]*\/>/g;

/**
 * Simplifies the XML like the agent's document reader, but keeps the formatting and line breaks that the web page
 * needs.
 */
const removeUnshownMarkup = (xml: string): string =>
  simplifyMarkup(xml.replace(UNSHOWN_MARKUP, '').replace(FORMATTING_TAGS, '$&shown-')).replace(
    /(?<=<\/?)shown-/g,
    '',
  );

type Convert = (
  file: { readonly arrayBuffer: ArrayBuffer; readonly buffer: ArrayBuffer },
  options: object,
) => Promise<{ readonly value: string }>;

const TAB_SPACES = ' '.repeat(12);
const EMPTY_ARCHIVE = Uint8Array.of(0x50, 0x4b, 5, 6, ...Array(18).fill(0)).buffer;

async function convertParts(parts: Readonly<Record<string, string>>): Promise<string> {
  const archive = await openArrayBuffer(EMPTY_ARCHIVE);
  for (const [name, xml] of Object.entries(parts)) if (xml !== '') archive.write(`word/${name}`, xml);
  const archiveBuffer: ArrayBuffer = await archive.toArrayBuffer();
  const convert = convertToHtml as unknown as Convert;
  // Without this style map, the converter drops underlines.
  const { value } = await convert(
    // In the browser, the converter reads `arrayBuffer`. In Node, it reads `buffer`.
    { arrayBuffer: archiveBuffer, buffer: archiveBuffer },
    { styleMap: ['u => u'] },
  );
  return (
    replaceStruckText(value, (words) => `<s>${words}</s>`)
      // Removes the converter's checkboxes: the text already contains them as characters.
      .replace(/<input[^>]*>/g, '')
      // Removes the link from a note back to the text: it would be useless on paper.
      .replace(/ <a href="#[a-z]+-ref-[^"]*">↑<\/a>/g, '')
      // Browsers don't underline tabs, so spaces replace them.
      .replace(/<u>.*?<\/u>/gs, (underlined) => underlined.replaceAll('\t', TAB_SPACES))
  );
}
