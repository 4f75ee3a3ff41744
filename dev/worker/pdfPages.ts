// Makes PDF files: whatever the source, it becomes a web page, which Chromium prints.
import { buffer as readWhole } from 'node:stream/consumers';
import { convertToHtml } from 'mammoth';
import { parse } from 'marked';
import { type Browser, chromium } from 'playwright-core';
import { fromBufferPromise } from 'yauzl';
import { zip } from '../../host/common/testDocuments.ts';
import { READ_IMAGE_FORMATS } from '../../host/dsh/documentWorker/fileFormats.ts';
import { decodeText } from '../../host/dsh/resourceContext/fileText/extractedText.ts';
import { withoutHiddenTexts } from '../../host/dsh/resourceContext/fileText/readerProcess/docxHiddenTexts.ts';
import { withNumbers } from '../../host/dsh/resourceContext/fileText/readerProcess/docxNumbering.ts';
import { browserProgram } from '../../scripts/browser.ts';
import { textReading } from '../markdownMarks.ts';
import { WorkFailure } from './failure.ts';
import { type SourceFile, textOf } from './reading.ts';

const STYLE = `
  body { font: 12pt/1.75 "Noto Serif CJK SC", "SimSun", serif; overflow-wrap: break-word; }
  a, span { overflow-wrap: anywhere; }
  pre { white-space: pre-wrap; }
  h1, h2, h3 { line-height: 1.4; break-after: avoid; }
  table { border-collapse: collapse; width: 100%; }
  td, th { border: 1px solid #000; padding: 2pt 6pt; text-align: left; }
  td p { margin: 0; }
  img { max-width: 100%; }
`;
const MARGIN = '2.5cm';

export async function pdfOf(file: SourceFile, signal: AbortSignal): Promise<Buffer> {
  const { format, bytes } = file;
  if (format === 'pdf') return bytes;
  if (format === 'docx') return print(withLongWords(await wordHtml(bytes)), signal);
  if (format === 'md') return markdownPdf(decodeText(bytes), signal);
  if (format === 'html') return print(decodeText(bytes), signal);
  if (READ_IMAGE_FORMATS.includes(format))
    return print(`<img src="data:image/${format};base64,${bytes.toString('base64')}">`, signal);
  return print(withLongWords(linesAsHtml(await textOf(file, signal))), signal);
}

const LONG_WORD = /(?:[!-%'-;=?-~]|&amp;){40,}/g;

/** A web address would push the columns beside it off the page. Short words stay whole, and so do sums in narrow columns. */
const withLongWords = (html: string): string =>
  html.replace(/>[^<]+/g, (text) => text.replace(LONG_WORD, '<span>$&</span>'));

/**
 * A web page would show what Word hides, and number every list 1, 2, 3. So the former is taken away, and the numbers are
 * written out in place of the lists.
 */
async function wordHtml(bytes: Buffer): Promise<string> {
  const archive = await fromBufferPromise(bytes, { autoClose: false });
  const parts = new Map<string, Buffer>();
  for await (const entry of archive.eachEntry())
    parts.set(entry.fileName, await readWhole(await archive.openReadStreamPromise(entry)));
  const [document, numbering, styles] = ['document', 'numbering', 'styles'].map(
    (name) => parts.get(`word/${name}.xml`)?.toString() ?? '',
  );
  if (document !== '') {
    const shown = withoutHiddenTexts(document, styles);
    parts.set('word/document.xml', Buffer.from(withNumbers({ document: shown, numbering, styles })));
    parts.delete('word/numbering.xml');
  }
  const buffer = zip(Array.from(parts, ([name, content]) => ({ name, content })));
  return (await convertToHtml({ buffer })).value;
}

export const markdownPdf = async (markdown: string, signal: AbortSignal): Promise<Buffer> =>
  print(await parse(markdown, { ...textReading(), breaks: true }), signal);

/** Sheets and slides come as text: a heading for each, and cells divided by strokes. */
function linesAsHtml(text: string): string {
  const html = text.split('\n').map((line) => {
    const safe = line.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    if (safe.startsWith('## ')) return `<h2>${safe.slice(3)}</h2>`;
    if (!safe.includes(' | ')) return `<p>${safe}</p>`;
    return `<table><tr>${safe
      .split(' | ')
      .map((cell) => `<td>${cell}</td>`)
      .join('')}</tr></table>`;
  });
  return html.join('').replaceAll('</table><table>', '');
}

async function print(html: string, signal: AbortSignal): Promise<Buffer> {
  const browser = await openBrowser();
  const close = () => void browser.close().catch(() => {});
  signal.addEventListener('abort', close);
  try {
    // The documents are other people's: they may neither run anything nor tell anybody that they are read.
    const page = await browser.newPage({ javaScriptEnabled: false, offline: true });
    await page.setContent(`<!doctype html><meta charset="utf-8"><style>${STYLE}</style>${html}`);
    return await page.pdf({
      format: 'A4',
      margin: { top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN },
      outline: true,
      tagged: true,
    });
  } finally {
    close();
  }
}

async function openBrowser(): Promise<Browser> {
  try {
    return await chromium.launch({ executablePath: browserProgram() });
  } catch {
    throw new WorkFailure('provider_unavailable');
  }
}
