// Checks whether the text that this computer has read from a PDF is so poor that the cloud should read the file.
import { isBlank } from '#shared/simpleValues.ts';
import type { ExtractedText } from './documentExtraction.ts';

export type CloudOcrTriggerReason =
  'low-char-density' | 'low-confidence' | 'fragmented' | 'amount-degradation';

const MIN_CHARS_PER_PAGE = 20;
/** If at least this share of the lines has only one or two characters, the text counts as fragmented. */
const MIN_FRAGMENT_LINE_RATIO_TO_TRIGGER = 0.5;
const AMOUNT_DEGRADATION_MIN_HITS = 2;
/** The local recognition may add this notice to texts that may be wrong. */
const OCR_LOW_CONFIDENCE_MARKER = '清晰度较低，本地识别结果可能不准';
/** Matches amounts in which the commas were read as dots, such as 1.234.567.89. */
const DEGRADED_AMOUNT = /\d\.\d{3}\./g;

/** Returns the reason why the cloud should read the file. Null if the local text is good enough. */
export function needsCloudOcrFallback({ text, pageCount }: ExtractedText): CloudOcrTriggerReason | null {
  if (isBlank(text)) return 'low-char-density';
  if (text.includes(OCR_LOW_CONFIDENCE_MARKER)) return 'low-confidence';
  if (pageCount > 0 && text.length / pageCount < MIN_CHARS_PER_PAGE) return 'low-char-density';
  const lineLengths = text
    .split('\n')
    .map((line) => line.trim().length)
    .filter((length) => length > 0);
  const fragments = lineLengths.filter((length) => length <= 2);
  if (fragments.length >= MIN_FRAGMENT_LINE_RATIO_TO_TRIGGER * lineLengths.length) return 'fragmented';
  const degradedAmounts = text.match(DEGRADED_AMOUNT) ?? [];
  return degradedAmounts.length >= AMOUNT_DEGRADATION_MIN_HITS ? 'amount-degradation' : null;
}
