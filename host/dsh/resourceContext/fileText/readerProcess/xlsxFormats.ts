// Writes the values of Excel cells as Excel shows them. Excel stores a date as a number of days, such as 45293 for
// 2024-01-02, and 177.60万元 as 1776000. Only the cell's number format says how the value looks.
import { addLocale, format, formatColor, getFormatDateInfo, getFormatFromId, getLocale } from 'numfmt';
import { xmlAttrValue, xmlElements } from './officeXml.ts';
import { type CellText, createFontWriter, writeCellText } from './xlsxFonts.ts';

const GENERAL = 'General';
/** Excel accepts no longer formats. Longer ones would only cost time. */
const MAX_FORMAT_LENGTH = 255;
/** The first ids are Excel's built-in formats, which the file doesn't describe. */
const LAST_BUILT_IN_ID = 58;

/**
 * Built-in formats that look different in each country, here as in China. Dates without Chinese characters also depend
 * on the computer's settings, so they are written as 2024-01-02.
 */
const LOCAL_FORMATS: readonly (readonly [pattern: string, ids: readonly number[]])[] = [
  ['yyyy-mm-dd', [14, 30]],
  ['yyyy-mm-dd hh:mm', [22]],
  ['yyyy"年"m"月"', [27, 36, 50, 52, 57]],
  ['m"月"d"日"', [28, 29, 51, 53, 54, 58]],
  ['yyyy"年"m"月"d"日"', [31]],
  ['h"时"mm"分"', [32]],
  ['h"时"mm"分"ss"秒"', [33]],
  ['上午/下午h"时"mm"分"', [34, 55]],
  ['上午/下午h"时"mm"分"ss"秒"', [35, 56]],
];

/** Chinese Excel writes weekdays in Chinese, but the names of months in English, unless the format names a language. */
const LOCALE = 'en-CN';
const { mmm, mmmm, ampm } = getLocale('en') ?? {};
addLocale({ ...getLocale('zh-CN'), mmm, mmmm, ampm }, LOCALE);

/**
 * The language in a format such as [$€-407]. Excel uses it only for dates: even for amounts in a German format, it writes
 * 12,500 and not 12.500.
 */
const FORMAT_LANGUAGE = /(\[\$[^\]-]*)-[^\]]*/g;

/** Files from old Macs count the days from 1904 instead of 1900. This is the difference in days. */
const OFFSET_OF_1904_DATES = 1462;

/** Without a number format, Excel leaves out cents or final digits from here on: it shows 11 characters at most. */
const MIN_SHORTENED_NUMBER = 1e8;
/** Excel shows account numbers as 6.22202E+15, or replaces all digits after the fifteenth with 0. */
const SHORTENED_NUMBER = /\dE\+\d|^\d{16,}$/;
const unshortened = new Intl.NumberFormat('en', { useGrouping: false, maximumFractionDigits: 2 });

/** Returns a function that writes a cell's number or text in the cell's format and font. */
export function createValueFormatter({
  styles,
  workbook,
}: {
  readonly styles: string;
  readonly workbook: string;
}) {
  const formatById = new Map(LOCAL_FORMATS.flatMap(([pattern, ids]) => ids.map((id) => [id, pattern])));
  for (const { tag } of xmlElements(styles, 'numFmt'))
    formatById.set(Number(xmlAttrValue(tag, 'numFmtId')), xmlAttrValue(tag, 'formatCode') ?? '');
  const [{ content: cellFormats } = { content: '' }] = xmlElements(styles, 'cellXfs');
  const [{ content: fonts } = { content: '' }] = xmlElements(styles, 'fonts');
  const fontWriters = Array.from(xmlElements(fonts, 'font'), ({ content }) => createFontWriter(content));
  const defaultStyle = { formatId: 0, writeInFont: createFontWriter('') };
  const cellStyles = Array.from(xmlElements(cellFormats, 'xf'), ({ tag }) => ({
    formatId: Number(xmlAttrValue(tag, 'numFmtId') ?? 0),
    writeInFont: fontWriters[Number(xmlAttrValue(tag, 'fontId') ?? 0)] ?? defaultStyle.writeInFont,
  }));
  const patternById = new Map<number, string>();
  function patternOf(id: number): string {
    let pattern = patternById.get(id);
    if (pattern === undefined) {
      const builtInFormat = id <= LAST_BUILT_IN_ID ? getFormatFromId(id, LOCALE) : GENERAL;
      pattern = normalizeFormat(formatById.get(id) ?? builtInFormat);
      patternById.set(id, pattern);
    }
    return pattern;
  }
  const [{ tag: settings } = { tag: '' }] = xmlElements(workbook, 'workbookPr');
  const has1904Dates = ['1', 'true'].includes(xmlAttrValue(settings, 'date1904') ?? '');

  return function formatValue(cellTag: string, value: number | CellText): string {
    const style = Number(xmlAttrValue(cellTag, 's') ?? 0);
    const { formatId, writeInFont } = cellStyles[style] ?? defaultStyle;
    const pattern = patternOf(formatId);
    if (typeof value === 'number') {
      const isOldDate = has1904Dates && showsDate(pattern);
      return writeInFont(formatNumber(pattern, isOldDate ? value + OFFSET_OF_1904_DATES : value));
    }
    const text = writeCellText(value, writeInFont);
    return pattern === GENERAL ? text : formatWith(pattern, text);
  };
}

/** Replaces what only Chinese Excel understands. Returns the general format if the format is invalid. */
function normalizeFormat(pattern: string): string {
  if (pattern.length > MAX_FORMAT_LENGTH || pattern === '@') return GENERAL;
  const normalized = pattern
    .replaceAll('G/通用格式', GENERAL)
    .replaceAll('上午/下午', '[$-804]AM/PM')
    // Colours. Which one doesn't matter.
    .replace(/\[\p{Script=Han}+\d*\]/gu, '[Red]')
    // An exclamation mark has the same effect as a backslash: the next character is shown as it is.
    .replace(/("[^"]*"|\\.)|!(?=.)/g, (_, literal?: string) => literal ?? '\\');
  try {
    format(normalized, 0);
    const isNumber = getFormatDateInfo(normalized).type === 'none';
    return isNumber ? normalized.replace(FORMAT_LANGUAGE, '$1') : normalized;
  } catch {
    return GENERAL;
  }
}

const formatWith = (pattern: string, value: number | string) =>
  format(pattern, value, { locale: LOCALE }).trim();

const showsDate = (pattern: string) => /date/.test(getFormatDateInfo(pattern).type);

/**
 * Writes phone numbers, account numbers and amounts in full, even if Excel shows 6.22202E+15: they can't be recognised
 * otherwise, neither by the model nor when personal data is masked.
 */
function formatNumber(pattern: string, number: number): string {
  const size = Math.abs(number);
  const text = formatWith(pattern, number);
  if (size >= MIN_SHORTENED_NUMBER) {
    if (SHORTENED_NUMBER.test(text)) return unshortened.format(number);
    if (pattern.includes(GENERAL)) return text.replace(formatWith(GENERAL, size), unshortened.format(size));
  }
  // Some formats show only by a colour that an amount is negative.
  const isOnlyColoured =
    number < 0 && formatColor(pattern, number) !== undefined && text === formatWith(pattern, size);
  return isOnlyColoured && /[1-9]/.test(text) ? `-${text}` : text;
}
