// The text of a Word file: its body with its notes, without headers and footers.
import { extractRawText } from 'mammoth';
import type { DocumentTextExtraction } from '../documentExtraction.ts';
import { REVIEWED, textOrNoText } from '../extractedText.ts';
import { hasTrackedChanges } from './docxElements.ts';
import { withFieldTexts } from './docxFields.ts';
import { markedInMarkdown, withReadableLooks, withStruckWords } from './docxLooks.ts';
import { EMBEDDED_TEXT, withPlainMarkup } from './docxMarkup.ts';
import { withNotes } from './docxNotes.ts';
import { withNumbers } from './docxNumbering.ts';
import { withSigns } from './docxSigns.ts';
import { loadOoxmlZip, type OfficeDocument } from './officePackage.ts';

/** Most of a long file tells how its texts look. Of what is left, the process bears about a quarter of this. */
const MAX_DOCX_BYTES = 128 * 1024 * 1024;

/** The name of a part's outermost element. Where the parts lie is for the converter to find out. */
const PART_KIND = /<w:(numbering|styles|footnotes|endnotes|document)[\s>]/;
type PartKind = 'numbering' | 'styles' | 'footnotes' | 'endnotes' | 'document';

export async function extractDocxText({ bytes }: OfficeDocument): Promise<DocumentTextExtraction> {
  const zip = await loadOoxmlZip(bytes, MAX_DOCX_BYTES);
  const parts = { numbering: '', styles: '', footnotes: '', endnotes: '', document: '' };
  const file = {
    exists: zip.has,
    async read(name: string) {
      const xml = await zip.readZipEntryText(name);
      const kind = PART_KIND.exec(xml?.slice(0, 1000) ?? '')?.[1] as PartKind | undefined;
      if (kind) parts[kind] = xml ?? '';
      // The numbers are counted here, and the converter fails at a list whose style is missing.
      if (kind === 'numbering') return '<numbering/>';
      // It asks for all other parts first.
      return kind === 'document' ? readable(parts) : xml;
    },
  };
  // The converter also takes an opened archive, which its types don't tell.
  const { value } = await extractRawText({ file } as unknown as Parameters<typeof extractRawText>[0]);
  const text = withStruckWords(value, markedInMarkdown);
  if (text.includes(EMBEDDED_TEXT) && text.replaceAll(EMBEDDED_TEXT, '').trim() === '')
    return { ok: false, reason: 'embedded-text' };
  const isReviewed = [parts.document, parts.footnotes, parts.endnotes].some(
    (part) => hasTrackedChanges(part) || part.includes('<w:comment'),
  );
  const counts = { stoppedEarly: false, pagesProcessed: 0, pageCount: 0 };
  return textOrNoText({ text, ...counts, ...(isReviewed && { preface: `${REVIEWED}\n` }) });
}

/** The document's XML with all that the converter would leave out, and without what Word doesn't show. */
function readable(parts: Readonly<Record<PartKind, string>>): string {
  const shown = (part: string) => withSigns(withReadableLooks(part, parts.styles));
  const plain = (part: string) => withPlainMarkup(withFieldTexts(shown(part)));
  const notes = { footnotes: plain(parts.footnotes), endnotes: plain(parts.endnotes) };
  const numbered = withNumbers({ ...parts, document: shown(parts.document) });
  return withPlainMarkup(withNotes(withFieldTexts(numbered), notes));
}
