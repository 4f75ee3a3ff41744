// Extracts the text of a Word file: its body with footnotes and endnotes, but without headers and footers.
// @ts-expect-error It has no types.
import { read as convertDocument } from 'mammoth/lib/docx/docx-reader.js';
import type { DocumentTextExtraction } from '../documentExtraction.ts';
import { TRACKED_CHANGES_NOTICE, toExtractionResult } from '../extractedText.ts';
import { hasTrackedChanges } from './docxElements.ts';
import { insertFieldTexts } from './docxFields.ts';
import { markHiddenAndStruckText, replaceStruckText, strikeThroughInMarkdown } from './docxHiddenText.ts';
import { EMBEDDED_TEXT_PLACEHOLDER, simplifyMarkup } from './docxMarkup.ts';
import { insertNotes } from './docxNotes.ts';
import { insertNumbers } from './docxNumbering.ts';
import { insertPicturePlaceholders, PICTURE_PLACEHOLDER } from './docxPictures.ts';
import { toPlainText, type WordElement } from './docxPlainText.ts';
import { replaceSymbolFontText } from './docxSymbols.ts';
import { loadOoxmlZip, type OfficeFileToRead } from './officePackage.ts';

/**
 * The maximum unpacked size of all parts that are read. Most of this is usually formatting, which is removed before the
 * conversion. The converter itself could handle only a fraction of this size.
 */
const MAX_DOCX_BYTES = 128 * 1024 * 1024;

/** Matches the outermost element of a part, which shows what the part contains. */
const PART_KIND = /<w:(numbering|styles|footnotes|endnotes|document)[\s>]/;
type PartKind = 'numbering' | 'styles' | 'footnotes' | 'endnotes' | 'document';

const PLACEHOLDERS_AND_CELL_ENDS = new RegExp(`${EMBEDDED_TEXT_PLACEHOLDER}|${PICTURE_PLACEHOLDER}|[|]`, 'g');

export async function extractDocxText({ bytes }: OfficeFileToRead): Promise<DocumentTextExtraction> {
  const zip = await loadOoxmlZip(bytes, MAX_DOCX_BYTES);
  const parts = { numbering: '', styles: '', footnotes: '', endnotes: '', document: '' };
  const archive = {
    exists: zip.has,
    async read(name: string) {
      const xml = await zip.readZipEntryText(name);
      const kind = PART_KIND.exec(xml?.slice(0, 1000) ?? '')?.[1] as PartKind | undefined;
      if (kind) parts[kind] = xml ?? '';
      // The converter gets no lists, because `insertNumbers` adds the numbers. With lists, the converter would throw if
      // the style of a list is missing.
      if (kind === 'numbering') return '<numbering/>';
      // The converter reads the document last, so the other parts are complete now.
      return kind === 'document' ? prepareDocument(parts) : xml;
    },
  };
  const { value }: { readonly value: WordElement } = await convertDocument(archive);
  const text = replaceStruckText(toPlainText(value), strikeThroughInMarkdown);
  // Without the notes and the lines between the cells of tables, the file may be empty.
  if (text.replace(PLACEHOLDERS_AND_CELL_ENDS, '').trim() === '')
    return { ok: false, reason: text.includes(EMBEDDED_TEXT_PLACEHOLDER) ? 'embedded-text' : 'no-text' };
  const hasChangesOrComments = [parts.document, parts.footnotes, parts.endnotes].some(
    (part) => hasTrackedChanges(part) || part.includes('<w:comment'),
  );
  const counts = { stoppedEarly: false, pagesProcessed: 0, pageCount: 0 };
  return toExtractionResult({
    text,
    ...counts,
    ...(hasChangesOrComments && { preface: `${TRACKED_CHANGES_NOTICE}\n` }),
  });
}

/**
 * Returns the document's XML without hidden text. Adds what the converter would leave out, such as notes and numbers.
 */
function prepareDocument(parts: Readonly<Record<PartKind, string>>): string {
  const convertFormattingToText = (part: string) =>
    replaceSymbolFontText(markHiddenAndStruckText(part, parts.styles));
  const simplifyPart = (part: string) => simplifyMarkup(insertFieldTexts(convertFormattingToText(part)));
  const notes = { footnotes: simplifyPart(parts.footnotes), endnotes: simplifyPart(parts.endnotes) };
  const numberedDocument = insertNumbers({
    ...parts,
    // The notes on pictures are inserted first, so that hidden pictures get none.
    document: convertFormattingToText(insertPicturePlaceholders(parts.document)),
  });
  return simplifyMarkup(insertNotes(insertFieldTexts(numberedDocument), notes));
}
