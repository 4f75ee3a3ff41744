// Excel keeps a date as a number of days, 2024-01-02 as 45293, and only the format of its cell tells that it is one.
import { xmlAttrValue, xmlElements } from './officePackage.ts';

/** Without a code of their own in the file. */
const KNOWN_FORMATS = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[5-7]|5[0-8])$/;
/** Texts and signs that are shown as they are, and conditions, colours and languages. */
const PLAIN_SIGNS = /"[^"]*"|\[[^[\]]*\]|[\\_*]./g;

const DAY_ZERO = Date.UTC(1899, 11, 30);
/** Days; in files from old Macs the count begins so much later. */
const LATER_START = 1462;
/** Excel has a 29 February 1900, so the days before it would be wrong. */
const FIRST_SURE_DAY = 61;
const LAST_DAY = 2_958_465;

/** Gives what a cell with this start tag shows of its number: a date or a time of day, or the number as it is stored. */
export function createDateReader({
  styles,
  workbook,
}: {
  readonly styles: string;
  readonly workbook: string;
}) {
  const ownFormats = new Map(
    Array.from(xmlElements(styles, 'numFmt'), ({ tag }) => [
      xmlAttrValue(tag, 'numFmtId'),
      /[ydhs]/i.test((xmlAttrValue(tag, 'formatCode') ?? '').replace(PLAIN_SIGNS, '')),
    ]),
  );
  const [{ content: formats } = { content: '' }] = xmlElements(styles, 'cellXfs');
  const isDate = Array.from(xmlElements(formats, 'xf'), ({ tag }) => {
    const id = xmlAttrValue(tag, 'numFmtId') ?? '';
    return ownFormats.get(id) ?? KNOWN_FORMATS.test(id);
  });
  const [{ tag: settings } = { tag: '' }] = xmlElements(workbook, 'workbookPr');
  const start = ['1', 'true'].includes(xmlAttrValue(settings, 'date1904') ?? '') ? LATER_START : 0;

  return function shownNumber(cell: string, stored: string): string {
    if (!isDate[Number(xmlAttrValue(cell, 's') ?? 0)]) return stored;
    const number = Number(stored);
    const isTime = number > 0 && number < 1;
    const days = isTime ? number : number + start;
    if (!isTime && !(days >= FIRST_SURE_DAY && days < LAST_DAY + 1)) return stored;
    const moment = new Date(DAY_ZERO + Math.round(days * 86_400) * 1000).toISOString();
    const time = moment.slice(11, 19).replace(/:00$/, '');
    if (isTime) return time;
    return time === '00:00' ? moment.slice(0, 10) : `${moment.slice(0, 10)} ${time}`;
  };
}
