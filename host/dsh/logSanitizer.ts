// Removes sensitive data from the host's log lines: the texts and names of documents, marker payloads, credentials,
// `local://` references and the folders of paths. Each step takes linear time, even for a very long text: a pattern
// either fails after a few characters, or the search continues after the characters that were checked.
import { DURABLE_MARKER_TAG, FRAME_TITLES, MARKER_FAMILIES } from '#shared/markerFamilies.ts';
import { toText } from '#shared/simpleValues.ts';
import {
  maskApiKeys,
  maskBearerCredentials,
  maskCredentialHeaders,
  maskCredentialPairs,
  maskJsonWebTokens,
  maskUrlUserInfo,
} from './logSanitizer/credentials.ts';
import {
  collapseFilePaths,
  maskDocumentFolders,
  maskDocumentNames,
  maskLocalReferences,
  stripHomePrefix,
} from './logSanitizer/paths.ts';
import { REDACTED_PLACEHOLDER as REDACTED } from './redaction.ts';

const REDACTED_DOCUMENT = '<正文已脱敏>';

/** The steps run in this order. Each step gets the result of the previous one. */
const LOG_TEXT_STEPS: readonly ((text: string) => string)[] = [
  redactDocumentTexts,
  redactMarkers,
  maskJsonWebTokens,
  maskBearerCredentials,
  maskApiKeys,
  maskCredentialHeaders,
  maskCredentialPairs,
  maskUrlUserInfo,
  maskLocalReferences,
  maskDocumentNames,
  stripHomePrefix,
  collapseFilePaths,
];

/** Returns null and undefined unchanged. Other values are converted to text and sanitized. */
export function sanitizeLogText(raw: string): string;
export function sanitizeLogText(raw: unknown): string | null | undefined;
export function sanitizeLogText(raw: unknown): string | null | undefined {
  if (raw === null || raw === undefined) return raw;
  return LOG_TEXT_STEPS.reduce((text, step) => step(text), toText(raw));
}

const DISPLAY_TEXT_STEPS = LOG_TEXT_STEPS.map((step) =>
  step === maskDocumentNames ? maskDocumentFolders : step,
);

/** Sanitizes a message that the user will see. Unlike `sanitizeLogText`, keeps the names of documents. */
export function sanitizeDisplayText(text: string): string {
  return DISPLAY_TEXT_STEPS.reduce((current, step) => step(current), text);
}

const FRAME_TAG = new RegExp(`【(?:${FRAME_TITLES.join('|')})(开始|结束)】`, 'g');

/**
 * Replaces the text between the opening and the closing tag of each document. If the closing tag is missing, replaces
 * everything after the opening tag.
 */
function redactDocumentTexts(text: string): string {
  let output = '';
  let copiedUpTo = 0;
  let isInsideFrame = false;
  for (const tag of text.matchAll(FRAME_TAG)) {
    const isOpeningTag = tag[1] === '开始';
    if (isOpeningTag === isInsideFrame) continue;
    const end = isOpeningTag ? tag.index + tag[0].length : tag.index;
    output += isOpeningTag ? text.slice(copiedUpTo, end) : REDACTED_DOCUMENT;
    copiedUpTo = end;
    isInsideFrame = isOpeningTag;
  }
  return output + (isInsideFrame ? `${REDACTED_DOCUMENT}…未闭合` : text.slice(copiedUpTo));
}

const MARKER_TAGS = [
  `${DURABLE_MARKER_TAG}:v2`,
  DURABLE_MARKER_TAG,
  ...Object.values(MARKER_FAMILIES).map((family) => family.tag),
].join('|');
const MARKER = new RegExp(`\\[(${MARKER_TAGS})[^\\]]*\\]`, 'g');
const CUT_MARKER = new RegExp(`\\[(${MARKER_TAGS})[^\\n]*`, 'g');

/** Removes the payload of each marker, even if the text was cut off before the marker's closing bracket. */
function redactMarkers(text: string): string {
  const lastBracketEnd = text.lastIndexOf(']') + 1;
  return (
    text.slice(0, lastBracketEnd).replace(MARKER, `[$1 ${REDACTED}]`) +
    text.slice(lastBracketEnd).replace(CUT_MARKER, `[$1 ${REDACTED}`)
  );
}
