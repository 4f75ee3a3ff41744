// Excel keeps a date as a number of days, 2024-01-02 as 45293, and only the format of its cell tells that it is one.
import { xmlAttrValue, xmlElements } from './officeXml.ts';

/** Dates and times without a code of their own in the file. */
const BUILT_IN_DATE_FORMATS = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[57]|5[0-8])$/;
/** Hours that go on past a day, such as those that somebody worked in a month. */
const DURATION_FORMAT = /\[h+\]/i;
/** Texts and signs that are shown as they are, and conditions, colours and languages. */
const LITERAL_PARTS = /"[^"]*"|\[[^[\]]*\]|[\\_*]./g;

const DAY_ZERO = Date.UTC(1899, 11, 30);
/** Days; in files from old Macs the count begins so much later. */
const OFFSET_OF_1904_DATES = 1462;
/** Excel has a 29 February 1900, so the days before it would be wrong. */
const FIRST_RELIABLE_DAY = 61;
const LAST_DAY = 2_958_465;

type NumberKind = 'date' | 'duration' | 'plain';

/** Gives what a cell with this start tag shows of its number: a date, a time or a duration, or the number as it is stored. */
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

/** Hours, minutes, and seconds where there are any. */
function formatDuration(days: number): string {
  const seconds = Math.round(days * 86_400);
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return parts
    .map((part) => String(part).padStart(2, '0'))
    .join(':')
    .replace(/:00$/, '');
}
