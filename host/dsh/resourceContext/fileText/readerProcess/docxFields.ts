// What the fields of a Word file show where the file holds no text for it: boxes to tick, the entry that was chosen from a
// list, and signs in a frame, which are a common way to tick a box, too. And what they don't show, though the file holds it.
import { buildTextElement, elementValue, isSwitchedOn, parseWholeNumber } from './docxElements.ts';
import { FORMULA_PLACEHOLDER } from './docxMarkup.ts';
import { writeListNumber } from './docxNumbering/numberFormats.ts';
import { xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';

interface Field {
  /** The settings of a form field. */
  readonly formSettings: string;
  instruction: string;
  hasText: boolean;
  /** Where the text begins that Word made of the instruction. */
  resultStart?: number;
}

/** Such a field only keeps its text for others. */
const HIDDEN_TEXT_FIELD = /^\s*(?:SET|ASK)\s/i;
const TEXT_TAGS = /(<\/?w:)t(?=[\s>])/g;

/** The document's XML with these texts, each at the end of its field. */
export function insertFieldTexts(document: string): string {
  const pieces: string[] = [];
  let copiedUpTo = 0;
  // One can stand within another.
  const openFields: Field[] = [];
  let lastEnd = 0;
  for (const { tag, content, start, end } of xmlElements(document, 'w:fldChar')) {
    const field = openFields.at(-1);
    if (field) {
      const xmlBetween = document.slice(lastEnd, start);
      field.instruction += xmlText(xmlBetween, 'w:instrText');
      field.hasText ||= /<w:t[\s>]/.test(xmlBetween);
    }
    lastEnd = end;
    const type = xmlAttrValue(tag, 'w:fldCharType');
    if (type === 'begin') openFields.push({ formSettings: content, instruction: '', hasText: false });
    if (type === 'separate' && field) field.resultStart = end;
    if (type !== 'end') continue;
    openFields.pop();
    if (field?.resultStart !== undefined && HIDDEN_TEXT_FIELD.test(field.instruction)) {
      const hiddenStart = Math.max(copiedUpTo, field.resultStart);
      const hiddenText = document.slice(hiddenStart, start).replace(TEXT_TAGS, '$1instrText');
      pieces.push(document.slice(copiedUpTo, hiddenStart), hiddenText);
      copiedUpTo = start;
      continue;
    }
    const text = field && !field.hasText ? computeShownText(field) : '';
    if (text === '') continue;
    pieces.push(document.slice(copiedUpTo, start), buildTextElement(text));
    copiedUpTo = start;
  }
  return pieces.join('') + document.slice(copiedUpTo);
}

function computeShownText({ formSettings, instruction }: Field): string {
  const [kind = ''] = instruction.trim().split(/[\s\\]/, 1);
  switch (kind.toUpperCase()) {
    case 'FORMCHECKBOX':
      return isSwitchedOn(formSettings, formSettings.includes('<w:checked') ? 'w:checked' : 'w:default')
        ? '☑'
        : '☐';
    case 'FORMDROPDOWN': {
      const chosenIndex =
        elementValue(formSettings, 'w:result') ?? elementValue(formSettings, 'w:default') ?? '0';
      const entry = [...xmlElements(formSettings, 'w:listEntry')][parseWholeNumber(chosenIndex)];
      return (entry && xmlAttrValue(entry.tag, 'w:val')) ?? '';
    }
    case 'EQ':
      return readEquation(instruction);
    default:
      return '';
  }
}

/** Such as \o\ac(□,√), or without \ac where it was written by hand. */
const FRAMED_CHARACTER = /\\o\s*(?:\\ac\s*)?\(\s*([□○△◇])\s*[,;]([^()\\]*)\)\s*$/i;
/** A word below its pronunciation, such as \o\ad(\s\up 9(zhāng),张) */
const TEXT_WITH_PRONUNCIATION = /\\s\s*\\up[\s\d]*\([^()\\]*\)\s*[,;]([^()\\]*)\)\s*$/i;

/** Word adds this to a field that was edited. */
const MERGE_FORMAT_SWITCH = /\\\*\s*MERGEFORMAT\s*$/i;

function readEquation(wholeInstruction: string): string {
  const instruction = wholeInstruction.replace(MERGE_FORMAT_SWITCH, '');
  const [, frame, framedText = ''] = FRAMED_CHARACTER.exec(instruction) ?? [];
  if (frame === undefined) return TEXT_WITH_PRONUNCIATION.exec(instruction)?.[1] ?? FORMULA_PLACEHOLDER;
  const character = framedText.trim();
  if (character === '') return frame;
  if (frame === '□' && /^[√✓✔]$/.test(character)) return '☑';
  if (frame === '□' && /^[×✕✗✘xX]$/.test(character)) return '☒';
  return frame === '○' && /^\d+$/.test(character)
    ? writeListNumber(Number(character), 'decimalEnclosedCircle')!
    : character;
}
