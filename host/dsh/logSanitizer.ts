// The last filter between any text and a log: takes out document texts, marker payloads, credentials, local
// references, the names of users' documents and the directories of paths. It runs on every line the host logs,
// so each step takes linear time whatever the text: a pattern either fails within a few characters or consumes
// what it has looked at.
import { DURABLE_MARKER_TAG, FRAME_TITLES, MARKER_FAMILIES } from '../../src/services/dsh/markerFamilies.ts';
import { toText } from '../../src/services/dsh/text.ts';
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

const REDACTED_BODY = '<正文已脱敏>';

/** Each step works on what the one before has left. */
const STEPS: readonly ((text: string) => string)[] = [
  redactBodyBlocks,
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

/** An absent value stays absent; any other is sanitized in its text form. */
export function sanitizeLogText(raw: string): string;
export function sanitizeLogText(raw: unknown): string | null | undefined;
export function sanitizeLogText(raw: unknown): string | null | undefined {
  if (raw === null || raw === undefined) return raw;
  return STEPS.reduce((text, step) => step(text), toText(raw));
}

const USER_TEXT_STEPS = STEPS.map((step) => (step === maskDocumentNames ? maskDocumentFolders : step));

/** For what the user reads: he may know which of his documents is meant. */
export function sanitizeUserText(text: string): string {
  return USER_TEXT_STEPS.reduce((current, step) => step(current), text);
}

const FRAME_TAG = new RegExp(`【(?:${FRAME_TITLES.join('|')})(开始|结束)】`, 'g');

/** Empties each framed document. Where the frame is not closed, the text ends with its opening tag. */
function redactBodyBlocks(text: string): string {
  let output = '';
  let copiedUpTo = 0;
  let isInsideFrame = false;
  for (const tag of text.matchAll(FRAME_TAG)) {
    const isOpeningTag = tag[1] === '开始';
    if (isOpeningTag === isInsideFrame) continue;
    const end = isOpeningTag ? tag.index + tag[0].length : tag.index;
    output += isOpeningTag ? text.slice(copiedUpTo, end) : REDACTED_BODY;
    copiedUpTo = end;
    isInsideFrame = isOpeningTag;
  }
  return output + (isInsideFrame ? `${REDACTED_BODY}…未闭合` : text.slice(copiedUpTo));
}

const MARKER_TAGS = [
  `${DURABLE_MARKER_TAG}:v2`,
  DURABLE_MARKER_TAG,
  ...Object.values(MARKER_FAMILIES).map((family) => family.tag),
].join('|');
const MARKER = new RegExp(`\\[(${MARKER_TAGS})[^\\]]*\\]`, 'g');
const CUT_MARKER = new RegExp(`\\[(${MARKER_TAGS})[^\\n]*`, 'g');

/** A marker that was cut before its bracket, as in a shortened object, loses its payload too. */
function redactMarkers(text: string): string {
  const lastEnd = text.lastIndexOf(']') + 1;
  return (
    text.slice(0, lastEnd).replace(MARKER, `[$1 ${REDACTED}]`) +
    text.slice(lastEnd).replace(CUT_MARKER, `[$1 ${REDACTED}`)
  );
}
