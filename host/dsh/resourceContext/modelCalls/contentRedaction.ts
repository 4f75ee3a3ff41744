// Masks what identifies people and their accounts in the texts that go to the model. It fails closed: a fault
// in it raises an error and gives no text at all.
import { maskMobileNumbers, maskNumbers } from '../../../../src/services/dsh/sensitiveShapes.ts';
import { textOrEmpty } from '../../../../src/services/dsh/text.ts';

export const DSH_REDACTION_PLACEHOLDERS = Object.freeze({
  email: '[已脱敏:邮箱]',
  'id-card': '[已脱敏:身份证]',
  'bank-card': '[已脱敏:银行卡]',
  mobile: '[已脱敏:手机号]',
});

export type RedactionKind = keyof typeof DSH_REDACTION_PLACEHOLDERS;

/** Whether it holds what the model reads, and so writes, in place of a person's numbers. */
export function holdsPlaceholder(content: string | Buffer): boolean {
  return Object.values(DSH_REDACTION_PLACEHOLDERS).some((placeholder) => content.includes(placeholder));
}

export interface RedactionResult {
  readonly text: string;
  readonly appliedCounts: Record<RedactionKind, number>;
  readonly applied: boolean;
}

export class MorvelinRedactionError extends Error {
  override readonly name = 'MorvelinRedactionError';
  constructor(reason: string) {
    super(`morvelin redaction failed (fail-closed): ${reason}`);
  }
}

/** Replaces each match by what `mask` gives, which counts it. */
type Detector = (text: string, mask: () => string) => string;

const ID_DIGITS =
  '[1-9] \\d \\d \\d \\d \\d (?:1 9|2 0) \\d \\d (?:0 [1-9]|1 [0-2]) (?:0 [1-9]|[12] \\d|3 [01]) \\d \\d \\d [\\dXx]';
/** People part its digits by blanks, and forms do so with each of them. */
const ID_CARD = new RegExp(`(?<![\\dXx])${ID_DIGITS.replaceAll(' ', ' ?')}(?![\\dXx])`, 'g');
/** The digits with which a province begins: a number, a date and a sum beside each other rarely do. */
const PROVINCE = /^(?:1 ?[1-5]|2 ?[1-3]|3 ?[1-7]|4 ?[1-6]|5 ?[0-4]|6 ?[1-5]|7 ?1|8 ?[1-3])/;
/** Sixteen digits before a date ("… 2024年", "… 2024-05"), whose year would otherwise pass for a fifth group. */
const CARD_BEFORE_DATE = /\d{4}(?:[ -]\d{4}){3}(?=[ -](?:19|20)\d{2}(?: ?年|[-/.](?:0?[1-9]|1[0-2])(?!\d)))/;
const CARD_GROUPS = /\d{4}(?:[ -]\d{4}){2,4}(?:[ -]\d{1,7})?(?!\d)/;
const BANK_CARD = new RegExp(`(?<!\\d)(?:${CARD_BEFORE_DATE.source}|${CARD_GROUPS.source})`, 'g');

/** In the order in which they run, each over what the one before has left. */
const DETECTORS: readonly (readonly [RedactionKind, Detector])[] = [
  ['email', maskEmailAddresses],
  ['id-card', (text, mask) => maskNumbers(text, ID_CARD, (match) => (isIdNumber(match) ? mask() : null))],
  [
    'bank-card',
    (text, mask) => maskNumbers(text, BANK_CARD, (match) => (isCardNumber(match) ? mask() : null)),
  ],
  ['mobile', maskMobileNumbers],
];

const isIdNumber = (digits: string) => !digits.includes(' ') || PROVINCE.test(digits);

/** Bank cards begin with these digits; years and most columns of figures don't. */
function isCardNumber(groups: string): boolean {
  const digits = groups.replace(/\D/g, '').length;
  return digits >= 13 && digits <= 19 && /^[34569]/.test(groups);
}

/** File ids and content hashes: the model hands them back to tools, so no digits inside them may be masked. */
const REFERENCES = /((?:lf|lws)_[\da-fA-F]{32}|sha256[:=][\da-fA-F]{64})/;

export function redactSensitiveContent(content: unknown): RedactionResult {
  const source = textOrEmpty(content);
  const appliedCounts = { 'id-card': 0, 'bank-card': 0, mobile: 0, email: 0 };
  let current: RedactionKind = 'email';
  try {
    // Splitting at a captured group leaves the references at the odd places.
    const pieces = source.split(REFERENCES);
    for (const [kind, detect] of DETECTORS) {
      current = kind;
      const mask = () => {
        appliedCounts[kind] += 1;
        return DSH_REDACTION_PLACEHOLDERS[kind];
      };
      for (let index = 0; index < pieces.length; index += 2) {
        pieces[index] = detect(pieces[index] as string, mask);
      }
    }
    const text = pieces.join('');
    return { text, appliedCounts, applied: text !== source };
  } catch (error) {
    throw new MorvelinRedactionError(
      `detector threw for kind=${current} (${error instanceof Error ? error.name : 'unknown'})`,
    );
  }
}

const LOCAL_PART_CHARACTER = /[A-Za-z0-9._%+-]/;

/** Looks at each "@" and extends to both sides: a pattern would try every start in a long run of letters. */
function maskEmailAddresses(text: string, mask: () => string): string {
  let output = '';
  let copied = 0;
  for (let at = text.indexOf('@'); at !== -1; at = text.indexOf('@', at + 1)) {
    let start = at;
    while (start > copied && LOCAL_PART_CHARACTER.test(text[start - 1] as string)) start -= 1;
    const domain = start < at ? domainLength(text, at + 1) : 0;
    if (domain === 0) continue;
    output += text.slice(copied, start) + mask();
    copied = at + 1 + domain;
  }
  return output + text.slice(copied);
}

/** Length of the longest domain that begins here and ends in a label of letters; 0 where there is none. */
function domainLength(text: string, from: number): number {
  const [run] = /^[A-Za-z0-9.-]*/.exec(text.slice(from)) as RegExpExecArray;
  let read = 0;
  let length = 0;
  for (const label of run.split('.')) {
    const letters = /^[A-Za-z]{2,}/.exec(label);
    if (read > 0 && letters) length = read + letters[0].length;
    if (label === '') break;
    read += label.length + 1;
  }
  return length;
}
