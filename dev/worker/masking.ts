// Creates a copy of a document in which personal data and the words chosen by the user are masked.
import path from 'node:path';
import { MOBILE_NUMBER_SHAPES, maskNumbers, type NumberShape } from '#shared/sensitiveShapes.ts';
import { isFilled, isListOf, isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { type XlsxSheet, xlsx } from '../../host/common/testDocuments.ts';
import { documentFormatForExtension } from '../../host/dsh/documentWorker/fileFormats.ts';
import { UNREAD_REST_NOTICE } from '../../host/dsh/resourceContext/fileText/longDocument.ts';
import { readRow } from '../../host/dsh/resourceContext/fileText/tableRows.ts';
import {
  CARD_NUMBER_SHAPES,
  ID_NUMBER_SHAPES,
} from '../../host/dsh/resourceContext/modelCalls/cardNumbers.ts';
import type { Params } from './main.ts';
import { escapeMarkdown } from './markdown.ts';
import { textOf } from './reading.ts';
import { writeDocument } from './writing.ts';

/**
 * The kinds of personal data, with their patterns. The host's patterns also find numbers that are divided by spaces or
 * line breaks. Longer numbers come first, so that a part of a long number isn't also counted as a short one.
 */
const PERSONAL_DATA: readonly (readonly [category: string, shapes: readonly NumberShape[]])[] = [
  ['身份证号', [{ pattern: /(?<!\d)\d{17}[\dXx](?!\d)/g }, ...ID_NUMBER_SHAPES]],
  ['银行卡号', [{ pattern: /(?<!\d)\d{16,19}(?!\d)/g }, ...CARD_NUMBER_SHAPES]],
  [
    '手机号',
    [{ pattern: /(?<!\d)(?:(?:\+|00)?86[- ]?)?1[3-9]\d(?:[- ]?\d{4}){2}(?!\d)/g }, ...MOBILE_NUMBER_SHAPES],
  ],
  ['电子邮箱', [{ pattern: /[\w.+-]{1,64}@[\w-]{1,64}(?:\.[\w-]{1,64}){1,4}/g }]],
];
/** Replaces each character of a number that must be masked. See `markNumbers`. */
const DIGIT_MARK = '\0';
const describeSearch = (categories: readonly string[]) =>
  `只查找了${[...categories, '指定的词'].join('、')}，请核对副本；其他要遮盖的，可在问题框的“⋯”里选“文件脱敏”，写进“另外遮盖的词”`;
const TRUNCATED_NOTE = '文件太长，副本里只有它的前一部分';
/** At most this many words are masked. The host sends the most important words first. */
const MAX_WORDS = 50;
/**
 * If the request names no format, copies of these files keep their format. Copies of all other files are Word files.
 */
const KEPT_FORMATS = ['txt', 'md', 'csv', 'xlsx', 'pdf'];
/** Copies in these formats contain the same text as the source, apart from the masked characters. */
const PLAIN_TEXT_FORMATS = ['txt', 'md', 'csv'];

export async function desensitize(params: Params, signal: AbortSignal): Promise<object> {
  const name = textOrEmpty(params.filename);
  const format = documentFormatForExtension(path.extname(name).slice(1));
  const bytes = Buffer.from(textOrEmpty(params.content_b64), 'base64');
  const words = isListOf(params.extra_terms, isFilled) ? params.extra_terms.slice(0, MAX_WORDS) : [];
  const source = await textOf({ name, format, bytes }, signal);
  const maskFlags = new Uint8Array(source.length);
  const summary: { category: string; count: number }[] = [];
  const markMatches = (category: string, pattern: RegExp | string, text = source) => {
    let count = 0;
    // Marks the characters as masked, but leaves the text unchanged. So a word is also found if it overlaps with a
    // number or another word.
    text.replaceAll(pattern, (found, start: number) => {
      const characterFlags = maskFlags.subarray(start, start + found.length);
      if (characterFlags.includes(0)) count += 1;
      characterFlags.fill(1);
      return found;
    });
    if (count > 0) summary.push({ category, count });
  };
  const policy = parseJson(textOrEmpty(params.policy_json));
  const categoriesToMask = PERSONAL_DATA.filter(
    ([category]) => !isRecord(policy) || policy[category] !== false,
  );
  for (const [category, shapes] of categoriesToMask)
    markMatches(category, new RegExp(`${DIGIT_MARK}+`, 'g'), markNumbers(source, shapes));
  // Longer words come first, so that a shorter word inside them isn't counted.
  for (const word of words.toSorted((one, other) => other.length - one.length))
    markMatches('指定词', GAPS_BY_FORMAT[format] ? parted(word, GAPS_BY_FORMAT[format]) : word);
  const maskChar = textOrEmpty(params.mask_char) || '*';
  // Masks the marked characters, but keeps the " | " between cells and the ~~ around struck-out text.
  const text = source.replace(/ \| |~~|./g, (letter, index: number) =>
    maskFlags[index] && ![' | ', '~~'].includes(letter) ? maskChar : letter,
  );

  const outputFormat = textOrEmpty(params.output_format) || (KEPT_FORMATS.includes(format) ? format : 'docx');
  const copy = await writeCopy({ text, format, outputFormat }, signal);
  const condition = textOrEmpty(params.supplementary_conditions);
  const searchNote = describeSearch(categoriesToMask.map(([category]) => category));
  return {
    artifact_b64: copy.toString('base64'),
    output_suffix: `.${outputFormat}`,
    condition_notes: source.endsWith(UNREAD_REST_NOTICE) ? [TRUNCATED_NOTE, searchNote] : [searchNote],
    unresolved_conditions: condition ? [condition] : [],
    masked_summary: summary,
  };
}

/** Replaces each character of the numbers that are found with `DIGIT_MARK`. The text keeps its length. */
const markNumbers = (text: string, shapes: readonly NumberShape[]): string =>
  maskNumbers(text, (length) => DIGIT_MARK.repeat(length), shapes);

/** What may interrupt a word: a line break in a PDF, or the ~~ of struck-out text in a Word file. */
const GAPS_BY_FORMAT: Readonly<Record<string, string>> = { pdf: '(?: ?\\n)?', docx: '(?:~~)?' };

/** Returns a pattern for the word that also matches if the gap interrupts it. */
function parted(word: string, gap: string): RegExp {
  const letters = Array.from(word.trim(), (letter) =>
    /\s/.test(letter) ? String.raw`\s{1,4}` : `\\u{${letter.codePointAt(0)!.toString(16)}}`,
  );
  return new RegExp(letters.join(gap), 'gu');
}

async function writeCopy(
  {
    text,
    format,
    outputFormat,
  }: { readonly text: string; readonly format: string; readonly outputFormat: string },
  signal: AbortSignal,
): Promise<Buffer> {
  if (outputFormat === format && format === 'xlsx') return xlsx(sheetsOf(text));
  // Without the byte order mark, Excel would read the file in another encoding.
  if (PLAIN_TEXT_FORMATS.includes(outputFormat)) return Buffer.from(`\ufeff${text}`);
  // Turns each line of the source into a paragraph.
  return writeDocument([escapeMarkdown(text).replaceAll('\n', '\n\n')], outputFormat, signal);
}

/** Converts the text of a spreadsheet back to sheets. In the text, each sheet has a heading, and each row is a line. */
function sheetsOf(text: string): XlsxSheet[] {
  const [, ...sheets] = text.split(/^## Sheet: /m);
  const names = new Set<string>();
  return sheets.map((sheet, index) => {
    const [maskedName = '', ...rows] = sheet.trimEnd().split('\n');
    // Excel reports that a file is damaged if a sheet's name contains a star, or if two sheets have the same name.
    const allowedName = maskedName.replace(/[*?:\\/[\]]/g, '□');
    const name = names.has(allowedName) ? `${allowedName.slice(0, 25)} ${index + 1}` : allowedName;
    names.add(name);
    return { name, rows: rows.map((row) => readRow(row).map((cell) => cell || null)) };
  });
}
