// Extracts the text of a PowerPoint file: for each slide that has text, a heading and the paragraphs, including those
// in tables and text boxes.
import type { DocumentTextExtraction } from '../documentExtraction.ts';
import { joinSections } from '../extractedText.ts';
import {
  loadOoxmlZip,
  type OfficeFileToRead,
  ooxmlContentTypeMatches,
  resolveListedParts,
} from './officePackage.ts';
import { xmlElements, xmlText } from './officeXml.ts';

export async function extractPptxText({
  bytes,
  ...limits
}: OfficeFileToRead): Promise<DocumentTextExtraction> {
  const zip = await loadOoxmlZip(bytes);
  if (!(await ooxmlContentTypeMatches(zip, 'presentationml'))) return { ok: false, reason: 'magic-mismatch' };
  const slides = await resolveListedParts(zip, {
    folder: 'ppt',
    listPart: 'presentation.xml',
    elementName: 'p:sldId',
    numberedPartName: /^ppt\/slides\/slide\d+\.xml$/,
  });
  return joinSections(
    slides,
    async ({ name }, index) => ({
      heading: `## Slide ${index + 1}`,
      lines: parsePptxSlideParagraphs((await zip.readZipEntryText(name)) ?? ''),
    }),
    limits,
  );
}

/** Matches line breaks. They are added to the text, so that the words before and after them aren't joined. */
const LINE_BREAK_TAG = /<a:br(?=[\s/>])/g;

/** Also reads the text boxes of Excel files, which have the same format. */
export function* parsePptxSlideParagraphs(xml: string): Generator<string> {
  for (const { content } of xmlElements(xml, 'a:p')) {
    const text = xmlText(content.replace(LINE_BREAK_TAG, '<a:t>\n</a:t>$&'), 'a:t');
    if (/[^\n]/.test(text)) yield text;
  }
}
