// Creates PDF files. The source is converted to a web page, which Chromium prints.
import { parse, Renderer, type Tokens } from 'marked';
import { type Browser, chromium } from 'playwright-core';
import { READ_IMAGE_FORMATS } from '../../host/dsh/documentWorker/fileFormats.ts';
import { decodeText } from '../../host/dsh/resourceContext/fileText/extractedText.ts';
import { textReading } from '../../page/markdown/parserSettings.ts';
import { createWordPage } from '../../page/preview/word/wordPage.ts';
import { browserProgram } from '../../scripts/browser.ts';
import { WorkFailure } from './failure.ts';
import { itemMarksOf } from './markdown.ts';
import { type SourceFile, textOf } from './reading.ts';

const STYLE = `
  body { font: 12pt/1.75 "Noto Serif CJK SC", "SimSun", serif; overflow-wrap: break-word; }
  a, span { overflow-wrap: anywhere; }
  pre { white-space: pre-wrap; }
  h1, h2, h3 { line-height: 1.4; break-after: avoid; }
  table { border-collapse: collapse; width: 100%; }
  td, th { border: 1px solid #000; padding: 2pt 6pt; text-align: left; }
  td p { margin: 0; }
  /* Underlined spaces are blanks to fill in. */
  u { white-space: break-spaces; }
  img { max-width: 100%; }
`;
const MARGIN = '2.5cm';
/** The width between the margins of an A4 page, in CSS pixels. */
const TEXT_WIDTH = 604;
/** The smallest scale at which the browser can print. */
const MIN_SCALE = 0.1;

export async function convertToPdf(file: SourceFile, signal: AbortSignal): Promise<Buffer> {
  const { format, bytes } = file;
  if (format === 'pdf') return bytes;
  if (format === 'docx') {
    const { html } = await createWordPage(new Uint8Array(bytes), (picture) =>
      toDataUrl('png', Buffer.from(picture)),
    );
    return printToPdf(withBreakableWords(html), signal);
  }
  if (format === 'md') return markdownToPdf([decodeText(bytes)], signal);
  if (format === 'html') return printToPdf(decodeText(bytes), signal);
  if (READ_IMAGE_FORMATS.includes(format))
    return printToPdf(`<img src="${toDataUrl(format, bytes)}">`, signal);
  return printToPdf(withBreakableWords(linesToHtml(await textOf(file, signal))), signal);
}

/** Browsers detect the real format of a picture, so the picture is shown even if `format` is wrong. */
const toDataUrl = (format: string, picture: Buffer): string =>
  `data:image/${format};base64,${picture.toString('base64')}`;

const LONG_WORD = /(?:[!-%'-;=?-~]|&amp;){40,}/g;

/**
 * Puts long words into a <span>, where the browser may break them anywhere. An unbroken web address in a table would
 * push the next columns off the page.
 */
const withBreakableWords = (html: string): string =>
  html.replace(/>[^<]+/g, (text) => text.replace(LONG_WORD, '<span>$&</span>'));

class PageRenderer extends Renderer {
  override list(list: Tokens.List): string {
    const marks = itemMarksOf(list);
    const items = list.items.map((item, index) =>
      this.listitem(item).replace('<li>', `<li style="list-style-type: '${marks[index]} '">`),
    );
    return `<ul>${items.join('')}</ul>`;
  }

  /** Returns nothing, because `list` already shows the check box before the item. */
  override checkbox(): string {
    return '';
  }
}

export function markdownToPdf(texts: readonly string[], signal: AbortSignal): Promise<Buffer> {
  const parseOptions = {
    ...textReading(),
    async: false,
    breaks: true,
    renderer: new PageRenderer(),
  } as const;
  return printToPdf(texts.map((text) => parse(text, parseOptions)).join(''), signal);
}

/**
 * Converts text to HTML, for example that of a spreadsheet or presentation. A heading begins with "## ", and " | "
 * separates the cells of a row.
 */
function linesToHtml(text: string): string {
  const html = text.split('\n').map((line) => {
    const escapedLine = line.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    if (escapedLine.startsWith('## ')) return `<h2>${escapedLine.slice(3)}</h2>`;
    if (!escapedLine.includes(' | ')) return `<p>${escapedLine}</p>`;
    return `<table><tr>${escapedLine
      .split(' | ')
      .map((cell) => `<td>${cell}</td>`)
      .join('')}</tr></table>`;
  });
  return html.join('').replaceAll('</table><table>', '');
}

async function printToPdf(html: string, signal: AbortSignal): Promise<Buffer> {
  const browser = await openBrowser();
  const close = () => void browser.close().catch(() => {});
  signal.addEventListener('abort', close);
  try {
    // Documents may come from strangers. They must not run scripts, or report over the network that somebody reads
    // them.
    const page = await browser.newPage({ javaScriptEnabled: false, offline: true });
    await page.setViewportSize({ width: TEXT_WIDTH, height: TEXT_WIDTH });
    await page.setContent(`<!doctype html><meta charset="utf-8"><style>${STYLE}</style>${html}`);
    // Makes everything smaller if the content is too wide. Otherwise a wide table would lose its last columns.
    const width = await page.locator('html').evaluate(({ scrollWidth }) => scrollWidth);
    return await page.pdf({
      scale: Math.max(MIN_SCALE, TEXT_WIDTH / width),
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
