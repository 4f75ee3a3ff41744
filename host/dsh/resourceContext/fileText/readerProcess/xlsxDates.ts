// Excel keeps a date as a number of days, 2024-01-02 as 45293, and only the format of its cell tells that it is one.
import { xmlAttrValue, xmlElements } from './officeXml.ts';

/** Dates and times without a code of their own in the file. */
const KNOWN_DATES = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[57]|5[0-8])$/;
/** Hours that go on past a day, such as those that somebody worked in a month. */
const DURATION = /\[h+\]/i;
/** Texts and signs that are shown as they are, and conditions, colours and languages. */
const PLAIN_SIGNS = /"[^"]*"|\[[^[\]]*\]|[\\_*]./g;

const DAY_ZERO = Date.UTC(1899, 11, 30);
/** Days; in files from old Macs the count begins so much later. */
const LATER_START = 1462;
/** Excel has a 29 February 1900, so the days before it would be wrong. */
const FIRST_SURE_DAY = 61;
const LAST_DAY = 2_958_465;

type NumberKind = 'date' | 'duration' | 'plain';

/** Gives what a cell with this start tag shows of its number: a date, a time or a duration, or the number as it is stored. */
export function createDateReader({
  styles,
  workbook,
}: {
  readonly styles: string;
  readonly workbook: string;
}) {
  const kindsOfFormats = new Map<string, NumberKind>([['46', 'duration']]);
  for (const { tag } of xmlElements(styles, 'numFmt'))
    kindsOfFormats.set(xmlAttrValue(tag, 'numFmtId') ?? '', kindOf(xmlAttrValue(tag, 'formatCode') ?? ''));
  const [{ content: formats } = { content: '' }] = xmlElements(styles, 'cellXfs');
  const kinds = Array.from(xmlElements(formats, 'xf'), ({ tag }): NumberKind => {
    const id = xmlAttrValue(tag, 'numFmtId') ?? '';
    return kindsOfFormats.get(id) ?? (KNOWN_DATES.test(id) ? 'date' : 'plain');
  });
  const [{ tag: settings } = { tag: '' }] = xmlElements(workbook, 'workbookPr');
  const start = ['1', 'true'].includes(xmlAttrValue(settings, 'date1904') ?? '') ? LATER_START : 0;

  return function shownNumber(cell: string, stored: string): string {
    const kind = kinds[Number(xmlAttrValue(cell, 's') ?? 0)] ?? 'plain';
    const number = Number(stored);
    if (kind === 'plain' || !(number > 0 && number < LAST_DAY + 1)) return stored;
    if (kind === 'duration' || number < 1) return clockText(number);
    const days = number + start;
    if (!(days >= FIRST_SURE_DAY && days < LAST_DAY + 1)) return stored;
    const moment = new Date(DAY_ZERO + Math.round(days * 86_400) * 1000).toISOString();
    const time = moment.slice(11, 19).replace(/:00$/, '');
    return time === '00:00' ? moment.slice(0, 10) : `${moment.slice(0, 10)} ${time}`;
  };
}

function kindOf(format: string): NumberKind {
  if (DURATION.test(format)) return 'duration';
  return /[ymdhs]/i.test(format.replace(PLAIN_SIGNS, '')) ? 'date' : 'plain';
}

/** Hours, minutes, and seconds where there are any. */
function clockText(days: number): string {
  const seconds = Math.round(days * 86_400);
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return parts
    .map((part) => String(part).padStart(2, '0'))
    .join(':')
    .replace(/:00$/, '');
}
