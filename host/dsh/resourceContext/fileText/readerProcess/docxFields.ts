// Adds texts that Word shows for fields but doesn't store, such as checkboxes, the chosen entry of a drop-down list,
// and characters in a frame, which often serve as checkboxes. Hides texts that are stored but that Word doesn't show.
import { buildTextElement, elementValue, isSwitchedOn, parseWholeNumber } from './docxElements.ts';
import { FORMULA_PLACEHOLDER } from './docxMarkup.ts';
import { writeListNumber } from './docxNumbering/numberFormats.ts';
import { xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';

interface Field {
  /** XML with the settings, if the field is a form field. */
  readonly formSettings: string;
  instruction: string;
  hasText: boolean;
  /** The position where the field's stored result begins. */
  resultStart?: number;
}

/** SET and ASK fields store a text for other fields. Word doesn't show this text. */
const HIDDEN_TEXT_FIELD = /^\s*(?:SET|ASK)\s/i;
const TEXT_TAGS = /(<\/?w:)t(?=[\s>])/g;

/**
 * Returns the document's XML. Adds the texts that Word shows for fields but doesn't store, each at the end of its
 * field.
 */
export function insertFieldTexts(document: string): string {
  const pieces: string[] = [];
  let copiedUpTo = 0;
  // The fields around the current position, the innermost last.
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

/** Matches a character in a frame, such as \o\ac(□,√). The \ac may be missing if the instruction was typed by hand. */
const FRAMED_CHARACTER = /\\o\s*(?:\\ac\s*)?\(\s*([□○△◇])\s*[,;]([^()\\]*)\)\s*$/i;
/** Matches a word with its pronunciation above it, such as \o\ad(\s\up 9(zhāng),张) */
const TEXT_WITH_PRONUNCIATION = /\\s\s*\\up[\s\d]*\([^()\\]*\)\s*[,;]([^()\\]*)\)\s*$/i;

/** Word often adds this switch to the end of a field's instruction. */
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
