// Formats dates and times from Excel files. Excel stores a date as a number of days, such as 45293 for 2024-01-02. Only
// the format of the cell says that the number is a date.
import { xmlAttrValue, xmlElements } from './officeXml.ts';

/** The ids of Excel's built-in formats for dates and times. The file doesn't describe these formats. */
const BUILT_IN_DATE_FORMATS = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[57]|5[0-8])$/;
/** Matches formats for hours that can exceed 24, such as the hours worked in a month. */
const DURATION_FORMAT = /\[h+\]/i;
/**
 * Matches the parts of a format that don't stand for a date or number: fixed text, conditions, colours and languages.
 */
const LITERAL_PARTS = /"[^"]*"|\[[^[\]]*\]|[\\_*]./g;

const DAY_ZERO = Date.UTC(1899, 11, 30);
/** Files from old Macs count the days from 1904 instead of 1900. This is the difference in days. */
const OFFSET_OF_1904_DATES = 1462;
/** 1 March 1900. Excel wrongly has a 29 February 1900, so earlier dates would be wrong. */
const FIRST_RELIABLE_DAY = 61;
const LAST_DAY = 2_958_465;

type NumberKind = 'date' | 'duration' | 'plain';

/**
 * Returns a function that formats the number in a cell. Depending on the cell's format, the result is a date, a time, a
 * duration, or the number as it is stored.
 */
export function createNumberFormatter({
  styles,
  workbook,
}: {
  readonly styles: string;
  readonly workbook: string;
}) {
  const kindByFormatId = new Map<string, NumberKind>([['46', 'duration']]);
  for (const { tag } of xmlElements(styles, 'numFmt'))
    kindByFormatId.set(
      xmlAttrValue(tag, 'numFmtId') ?? '',
      kindOfFormat(xmlAttrValue(tag, 'formatCode') ?? ''),
    );
  const [{ content: formats } = { content: '' }] = xmlElements(styles, 'cellXfs');
  const kindByStyle = Array.from(xmlElements(formats, 'xf'), ({ tag }): NumberKind => {
    const id = xmlAttrValue(tag, 'numFmtId') ?? '';
    return kindByFormatId.get(id) ?? (BUILT_IN_DATE_FORMATS.test(id) ? 'date' : 'plain');
  });
  const [{ tag: settings } = { tag: '' }] = xmlElements(workbook, 'workbookPr');
  const dayOffset = ['1', 'true'].includes(xmlAttrValue(settings, 'date1904') ?? '')
    ? OFFSET_OF_1904_DATES
    : 0;

  return function formatNumber(cellTag: string, storedNumber: string): string {
    const kind = kindByStyle[Number(xmlAttrValue(cellTag, 's') ?? 0)] ?? 'plain';
    const number = Number(storedNumber);
    if (kind === 'plain' || !(number > 0 && number < LAST_DAY + 1)) return storedNumber;
    if (kind === 'duration' || number < 1) return formatDuration(number);
    const days = number + dayOffset;
    if (!(days >= FIRST_RELIABLE_DAY && days < LAST_DAY + 1)) return storedNumber;
    const dateTime = new Date(DAY_ZERO + Math.round(days * 86_400) * 1000).toISOString();
    const time = dateTime.slice(11, 19).replace(/:00$/, '');
    return time === '00:00' ? dateTime.slice(0, 10) : `${dateTime.slice(0, 10)} ${time}`;
  };
}

function kindOfFormat(format: string): NumberKind {
  if (DURATION_FORMAT.test(format)) return 'duration';
  return /[ymdhs]/i.test(format.replace(LITERAL_PARTS, '')) ? 'date' : 'plain';
}

/** Returns hours and minutes, such as 1687:30. Adds the seconds if they aren't 0. */
function formatDuration(days: number): string {
  const seconds = Math.round(days * 86_400);
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return parts
    .map((part) => String(part).padStart(2, '0'))
    .join(':')
    .replace(/:00$/, '');
}
