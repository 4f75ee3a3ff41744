// Masks phone numbers, email addresses, ID numbers and bank card numbers in texts for the model. If an error occurs,
// throws instead of returning a text that may not be fully masked.
import { MOBILE_NUMBER_SHAPES, maskNumbers, type NumberShape } from '#shared/sensitiveShapes.ts';
import { textOrEmpty } from '#shared/simpleValues.ts';
import { CARD_NUMBER_SHAPES, ID_NUMBER_SHAPES } from './cardNumbers.ts';

export const DSH_REDACTION_PLACEHOLDERS = Object.freeze({
  email: '[已脱敏:邮箱]',
  'id-card': '[已脱敏:身份证]',
  'bank-card': '[已脱敏:银行卡]',
  mobile: '[已脱敏:手机号]',
});

export type RedactionKind = keyof typeof DSH_REDACTION_PLACEHOLDERS;

/**
 * True if the content contains a placeholder for masked data. The model sees only the placeholders, so it may copy them
 * into the texts that it writes.
 */
export function hasPlaceholder(content: string | Buffer): boolean {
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

/** The kinds are masked in this order. Digits that are masked as one kind can't match a later kind. */
const SHAPES_BY_KIND: readonly (readonly [RedactionKind, readonly NumberShape[]])[] = [
  ['id-card', ID_NUMBER_SHAPES],
  ['mobile', MOBILE_NUMBER_SHAPES],
  ['bank-card', CARD_NUMBER_SHAPES],
];

/** File ids and content hashes: the model hands them back to tools, so no digits inside them may be masked. */
const FILE_REFERENCE = /((?:lf|lws)_[\da-fA-F]{32}|sha256[:=][\da-fA-F]{64})/;

export function redactSensitiveContent(content: unknown): RedactionResult {
  const source = textOrEmpty(content);
  const appliedCounts = { 'id-card': 0, 'bank-card': 0, mobile: 0, email: 0 };
  let currentKind: RedactionKind = 'email';
  const mask = () => {
    appliedCounts[currentKind] += 1;
    return DSH_REDACTION_PLACEHOLDERS[currentKind];
  };
  function* shapesInOrder() {
    for (const [kind, shapes] of SHAPES_BY_KIND) {
      currentKind = kind;
      yield* shapes;
    }
  }
  try {
    // The pattern has a capture group, so `split` also returns the file references, at odd indexes.
    const pieces = source.split(FILE_REFERENCE);
    for (let index = 0; index < pieces.length; index += 2) {
      currentKind = 'email';
      const withoutAddresses = maskEmailAddresses(pieces[index] as string, mask);
      pieces[index] = maskNumbers(withoutAddresses, mask, shapesInOrder());
    }
    const text = pieces.join('');
    return { text, appliedCounts, applied: text !== source };
  } catch (error) {
    throw new MorvelinRedactionError(
      `detector threw for kind=${currentKind} (${error instanceof Error ? error.name : 'unknown'})`,
    );
  }
}

const MASKED_NUMBERS_NOTICE =
  '（以上文件中的号码和邮箱已脱敏。占位符相同，不表示原号码相同：请勿据此认定两处号码一致。）';

/** Masks the texts of files. If something was masked, a notice tells the model that the numbers may differ. */
export function maskFileTexts(texts: string): Pick<RedactionResult, 'text' | 'appliedCounts'> {
  const { text, applied, appliedCounts } = redactSensitiveContent(texts);
  return { text: applied ? `${text}\n${MASKED_NUMBERS_NOTICE}` : text, appliedCounts };
}

const LOCAL_PART_CHARACTER = /[A-Za-z0-9._%+-]/;

/**
 * Finds each "@" and then the address around it. A regular expression would be slow on a long row of letters, because
 * it would try to start at each of them.
 */
function maskEmailAddresses(text: string, mask: () => string): string {
  let output = '';
  let copiedUpTo = 0;
  for (let at = text.indexOf('@'); at !== -1; at = text.indexOf('@', at + 1)) {
    let start = at;
    while (start > copiedUpTo && LOCAL_PART_CHARACTER.test(text[start - 1] as string)) start -= 1;
    const domain = start < at ? measureDomain(text, at + 1) : 0;
    if (domain === 0) continue;
    output += text.slice(copiedUpTo, start) + mask();
    copiedUpTo = at + 1 + domain;
  }
  return output + text.slice(copiedUpTo);
}

/**
 * Returns the length of the domain that begins at `from`, or 0 if there is none. A domain ends with at least two
 * letters after a dot.
 */
function measureDomain(text: string, from: number): number {
  const [candidate] = /^[A-Za-z0-9.-]*/.exec(text.slice(from)) as RegExpExecArray;
  let readLength = 0;
  let length = 0;
  for (const label of candidate.split('.')) {
    const letters = /^[A-Za-z]{2,}/.exec(label);
    if (readLength > 0 && letters) length = readLength + letters[0].length;
    if (label === '') break;
    readLength += label.length + 1;
  }
  return length;
}
