// The text of a Word file: its body, without headers, footers and notes.
import { extractRawText } from 'mammoth';
import type { DocumentTextExtraction } from '../documentExtraction.ts';
import { textOrNoText } from '../extractedText.ts';
import { withFieldTexts } from './docxFields.ts';
import { withPlainMarkup } from './docxMarkup.ts';
import { withNumbers } from './docxNumbering.ts';
import { loadOoxmlZip, type OfficeDocument } from './officePackage.ts';

/** The converter takes up to a third of a second and some hundred megabytes for each of these. */
const MAX_DOCX_BYTES = 32 * 1024 * 1024;

/** The name of a part's outermost element. Where the parts lie is for the converter to find out. */
const PART_KIND = /<w:(numbering|styles|document)[\s>]/;

export async function extractDocxText({ bytes }: OfficeDocument): Promise<DocumentTextExtraction> {
  const zip = await loadOoxmlZip(bytes, MAX_DOCX_BYTES);
  const parts = { numbering: '', styles: '', document: '' };
  const file = {
    exists: zip.has,
    async read(name: string) {
      const xml = await zip.readZipEntryText(name);
      const kind = PART_KIND.exec(xml?.slice(0, 1000) ?? '')?.[1] as keyof typeof parts | undefined;
      if (kind) parts[kind] = xml ?? '';
      // The numbers are counted here, and the converter fails at a list whose style is missing.
      if (kind === 'numbering') return '<numbering/>';
      // It asks for styles and lists first.
      return kind === 'document' ? withPlainMarkup(withFieldTexts(withNumbers(parts))) : xml;
    },
  };
  // The converter also takes an opened archive, which its types don't tell.
  const { value: text } = await extractRawText({ file } as unknown as Parameters<typeof extractRawText>[0]);
  return textOrNoText({ text, stoppedEarly: false, pagesProcessed: 0, pageCount: 0 });
}
