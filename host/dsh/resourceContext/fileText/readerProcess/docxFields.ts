// What the fields of a Word file show where the file holds no text for it: boxes to tick, the entry that was chosen from a
// list, and signs in a frame, which are a common way to tick a box, too. And what they don't show, though the file holds it.
import { elementValue, isSwitchedOn, textElement, wholeNumber } from './docxElements.ts';
import { FORMULA } from './docxMarkup.ts';
import { writeListNumber } from './docxNumbering/numberFormats.ts';
import { xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';

interface Field {
  /** The settings of a form field. */
  readonly form: string;
  instruction: string;
  hasText: boolean;
  /** Where the text begins that Word made of the instruction. */
  resultStart?: number;
}

/** Such a field only keeps its text for others. */
const KEEPS_TEXT = /^\s*(?:SET|ASK)\s/i;
const TEXT_TAGS = /(<\/?w:)t(?=[\s>])/g;

/** The document's XML with these texts, each at the end of its field. */
export function withFieldTexts(document: string): string {
  const pieces: string[] = [];
  let copied = 0;
  // One can stand within another.
  const open: Field[] = [];
  let lastEnd = 0;
  for (const { tag, content, start, end } of xmlElements(document, 'w:fldChar')) {
    const field = open.at(-1);
    if (field) {
      const passed = document.slice(lastEnd, start);
      field.instruction += xmlText(passed, 'w:instrText');
      field.hasText ||= /<w:t[\s>]/.test(passed);
    }
    lastEnd = end;
    const type = xmlAttrValue(tag, 'w:fldCharType');
    if (type === 'begin') open.push({ form: content, instruction: '', hasText: false });
    if (type === 'separate' && field) field.resultStart = end;
    if (type !== 'end') continue;
    open.pop();
    if (field?.resultStart !== undefined && KEEPS_TEXT.test(field.instruction)) {
      const from = Math.max(copied, field.resultStart);
      const kept = document.slice(from, start).replace(TEXT_TAGS, '$1instrText');
      pieces.push(document.slice(copied, from), kept);
      copied = start;
      continue;
    }
    const text = field && !field.hasText ? shownText(field) : '';
    if (text === '') continue;
    pieces.push(document.slice(copied, start), textElement(text));
    copied = start;
  }
  return pieces.join('') + document.slice(copied);
}

function shownText({ form, instruction }: Field): string {
  const [kind = ''] = instruction.trim().split(/[\s\\]/, 1);
  switch (kind.toUpperCase()) {
    case 'FORMCHECKBOX':
      return isSwitchedOn(form, form.includes('<w:checked') ? 'w:checked' : 'w:default') ? '☑' : '☐';
    case 'FORMDROPDOWN': {
      const chosen = elementValue(form, 'w:result') ?? elementValue(form, 'w:default') ?? '0';
      const entry = [...xmlElements(form, 'w:listEntry')][wholeNumber(chosen)];
      return (entry && xmlAttrValue(entry.tag, 'w:val')) ?? '';
    }
    case 'EQ':
      return equationText(instruction);
    default:
      return '';
  }
}

/** Such as \o\ac(□,√), or without \ac where it was written by hand. */
const FRAMED_SIGN = /\\o\s*(?:\\ac\s*)?\(\s*([□○△◇])\s*[,;]([^()\\]*)\)\s*$/i;
/** A word below its pronunciation, such as \o\ad(\s\up 9(zhāng),张) */
const PRONOUNCED = /\\s\s*\\up[\s\d]*\([^()\\]*\)\s*[,;]([^()\\]*)\)\s*$/i;

/** Word adds this to a field that was edited. */
const KEPT_LOOKS = /\\\*\s*MERGEFORMAT\s*$/i;

function equationText(given: string): string {
  const instruction = given.replace(KEPT_LOOKS, '');
  const [, frame, framed = ''] = FRAMED_SIGN.exec(instruction) ?? [];
  if (frame === undefined) return PRONOUNCED.exec(instruction)?.[1] ?? FORMULA;
  const sign = framed.trim();
  if (sign === '') return frame;
  if (frame === '□' && /^[√✓✔]$/.test(sign)) return '☑';
  if (frame === '□' && /^[×✕✗✘xX]$/.test(sign)) return '☒';
  return frame === '○' && /^\d+$/.test(sign) ? writeListNumber(Number(sign), 'decimalEnclosedCircle')! : sign;
}
