// Durable markers: lines in a user's message, one for each attached workspace file. A marker contains the name and the
// id of the file, but not its text. The host finds the files of a message by searching for exactly these lines, so the
// form of a marker must not change.
import { DURABLE_MARKER_TAG } from './markerFamilies.ts';
import type { ResourceRef } from './protocol/index.ts';
import { base64UrlDecode, base64UrlEncode, utf8Decode, utf8Encode } from './resourceMarkerCodecs.ts';
import {
  cutText,
  hasOnlyKeys,
  isBlank,
  isRecord,
  isWholeNumber,
  parseJson,
  toOneLine,
  toText,
} from './simpleValues.ts';
import { parseWorkspaceFileRefUri } from './workspaceResourceRef.ts';

export { base64UrlDecode, base64UrlEncode, utf8Decode, utf8Encode } from './resourceMarkerCodecs.ts';

export const DURABLE_RESOURCE_MARKER_TAG = DURABLE_MARKER_TAG;
const TOKEN_START = `[${DURABLE_RESOURCE_MARKER_TAG}`;
export const DURABLE_RESOURCE_MARKER_V2_PREFIX = `${TOKEN_START}:v2 `;
const V1_PREFIX = `${TOKEN_START} `;

const RESOURCE_ID_PATTERN = /^r\d+$/;
const CONTENT_VERSION_PATTERN = /^sha256:[0-9a-f]{64}$/;
const MARKER_NAME_MAX_LENGTH = 128;
/** A marker with the longest possible name is still shorter than this. */
const TOKEN_MAX_LENGTH = 1000;
const PAYLOAD_KEYS = ['resourceId', 'name', 'contentVersion', 'truncated', 'ref'];

/** The content of a marker. The fields may be invalid. */
interface MarkerFields {
  readonly schema: 'v1' | 'v2';
  readonly resourceId: string;
  readonly name: string;
  readonly contentVersion: string;
  readonly truncated: boolean;
  readonly uri: string;
}

export interface DurableResourceMarker extends MarkerFields {
  /** The content version without its "sha256:". */
  readonly version: string;
  readonly valid: boolean;
  /** Missing if the marker isn't valid. */
  readonly ref?: ResourceRef;
}

export interface DurableResourceMarkerInput {
  /** Position among the prompt's files, counted from 1. */
  readonly resourceIndex: unknown;
  readonly displayName: unknown;
  readonly contentVersion: unknown;
  readonly truncated: unknown;
  readonly uri: unknown;
}

/** Returns the marker line, or null if a field is invalid. */
export function encodeDurableResourceMarkerV2(input: DurableResourceMarkerInput): string | null {
  const index = Math.floor(Number(toText(input.resourceIndex)));
  const name = markerDisplayName(input.displayName);
  const contentVersion = toText(input.contentVersion);
  const ref = toText(input.uri);
  const isUsable =
    isWholeNumber(index, 1) &&
    name !== '' &&
    CONTENT_VERSION_PATTERN.test(contentVersion) &&
    parseWorkspaceFileRefUri(ref) !== null;
  if (!isUsable) return null;
  const payload = { resourceId: `r${index}`, name, contentVersion, truncated: input.truncated === true, ref };
  return `${DURABLE_RESOURCE_MARKER_V2_PREFIX}${base64UrlEncode(utf8Encode(JSON.stringify(payload)))}]`;
}

/** Shortens the name and puts it on one line. Lone surrogates, which UTF-8 can't encode, become U+FFFD. */
export function markerDisplayName(name: unknown): string {
  return cutText(toOneLine(toText(name).toWellFormed()), MARKER_NAME_MAX_LENGTH);
}

/** Returns null if the text isn't a marker. If a field of the marker is invalid, `valid` is false. */
export function parseDurableResourceMarkerToken(token: unknown): DurableResourceMarker | null {
  const text = toText(token);
  const fields = text.startsWith(DURABLE_RESOURCE_MARKER_V2_PREFIX) ? readV2(text) : readV1(text);
  return fields === null ? null : buildMarker(fields);
}

function readV2(token: string): MarkerFields | null {
  if (!token.endsWith(']')) return null;
  const bytes = base64UrlDecode(token.slice(DURABLE_RESOURCE_MARKER_V2_PREFIX.length, -1));
  if (bytes === null) return null;
  const payload = parseJson(utf8Decode(bytes));
  if (!isRecord(payload) || !hasOnlyKeys(payload, PAYLOAD_KEYS)) return null;
  const { resourceId, name, contentVersion, truncated, ref: uri } = payload;
  const isComplete =
    typeof resourceId === 'string' &&
    typeof name === 'string' &&
    typeof contentVersion === 'string' &&
    typeof truncated === 'boolean' &&
    typeof uri === 'string';
  return isComplete ? { schema: 'v2', resourceId, name, contentVersion, truncated, uri } : null;
}

const V1_TOKEN =
  /^(?<resourceId>r\d+) name="(?<name>[^"\]]*)" version=(?<contentVersion>\S+) truncated=(?<truncated>true|false) ref=(?<uri>[^\s\]]+)\/\]$/;

function readV1(token: string): MarkerFields | null {
  if (!token.startsWith(V1_PREFIX)) return null;
  const found = V1_TOKEN.exec(token.slice(V1_PREFIX.length))?.groups;
  if (found === undefined) return null;
  const { resourceId = '', name = '', contentVersion = '', truncated, uri = '' } = found;
  return { schema: 'v1', resourceId, name, contentVersion, truncated: truncated === 'true', uri };
}

function buildMarker(fields: MarkerFields): DurableResourceMarker {
  const { resourceId, name, contentVersion, uri } = fields;
  const version = contentVersion.startsWith('sha256:') ? contentVersion.slice('sha256:'.length) : '';
  const valid =
    RESOURCE_ID_PATTERN.test(resourceId) &&
    !isBlank(name) &&
    CONTENT_VERSION_PATTERN.test(contentVersion) &&
    parseWorkspaceFileRefUri(uri) !== null;
  if (!valid) return { ...fields, version, valid };
  const ref = {
    uri,
    kind: 'workspace-file',
    origin: 'local',
    displayName: name,
    version,
    permissions: ['read'],
  } as const;
  return { ...fields, version, ref, valid };
}

export interface ExtractedMarkers {
  /** The text without its marker lines. */
  readonly text: string;
  readonly markers: readonly DurableResourceMarker[];
  /** How many markers with invalid fields were removed. */
  readonly invalidCount: number;
}

/** Removes markers that have a line of their own and returns them. Markers in code blocks (```) stay in the text. */
export function extractDurableResourceMarkers(text: unknown): ExtractedMarkers {
  const keptLines: string[] = [];
  const found: DurableResourceMarker[] = [];
  let isInsideFence = false;
  for (const line of toText(text).split('\n')) {
    const isFence = isFenceLine(line);
    if (isFence) isInsideFence = !isInsideFence;
    const marker = isFence || isInsideFence ? null : parseDurableResourceMarkerToken(line.trim());
    if (marker === null) keptLines.push(line);
    else found.push(marker);
  }
  const markers = found.filter((marker) => marker.valid);
  return {
    text: collapseBlankLines(keptLines.join('\n')),
    markers,
    invalidCount: found.length - markers.length,
  };
}

function isFenceLine(line: string): boolean {
  return /^ {0,3}```/.test(line);
}

/** Removes all markers from the text, even inside a sentence or with invalid content. */
export function stripDurableResourceMarkerTokens(text: unknown): string {
  return replaceMarkers(text, () => '');
}

/** Replaces each marker in the text with a description of its file. Removes markers with invalid content. */
export function describeMarkedFiles(
  text: string,
  describe: (marker: DurableResourceMarker) => string,
): string {
  return replaceMarkers(text, (token) => {
    const marker = parseDurableResourceMarkerToken(token);
    return marker?.valid ? describe(marker) : '';
  });
}

function replaceMarkers(text: unknown, replacementOf: (token: string) => string): string {
  const source = toText(text);
  let output = '';
  let copiedTo = 0;
  let tokenEnd = -1;
  let tokenStart = source.indexOf(TOKEN_START);
  while (tokenStart !== -1) {
    let next = tokenStart + TOKEN_START.length;
    // Search for the next end only after passing the last one. A new search for each marker would take quadratic time.
    if (tokenEnd < next) tokenEnd = indexOfTokenEnd(source, next);
    if (isRestOfToken(source, next, tokenEnd)) {
      next = tokenEnd + 1;
      output += source.slice(copiedTo, tokenStart) + replacementOf(source.slice(tokenStart, next));
      copiedTo = next;
    }
    tokenStart = source.indexOf(TOKEN_START, next);
  }
  return collapseBlankLines(output + source.slice(copiedTo));
}

/** Returns the index at which a marker must end: at the next "]" or line break, or at the end of the text. */
function indexOfTokenEnd(source: string, from: number): number {
  const end = /[\]\n]/g;
  end.lastIndex = from;
  return end.exec(source)?.index ?? source.length;
}

const REST_OF_V2_TOKEN = /:v2 [A-Za-z0-9_-]+\]/y;

function isRestOfToken(source: string, from: number, tokenEnd: number): boolean {
  REST_OF_V2_TOKEN.lastIndex = from;
  if (REST_OF_V2_TOKEN.test(source)) return true;
  return source[from] === ' ' && tokenEnd > from + 2 && source.startsWith('/]', tokenEnd - 1);
}

/** A marker of version 1 or 2 in a text from a model. Models may forget the final "]" of version 2. */
const COPIED_TOKEN = new RegExp(`\\${TOKEN_START}(?::v2 ([\\w-]+)\\]?| [^[\\]\\n]+\\])`, 'g');
const UNFINISHED_TOKEN = new RegExp(`^\\${TOKEN_START}(?::v2 [\\w-]+| [^\\]\\n]*)$`);

/** Replaces markers with the names of their files, so that people can read the text. */
export function replaceMarkersByNames(text: string): string {
  return text.replace(COPIED_TOKEN, (token, code?: string) => {
    const name = code === undefined ? readV1(token)?.name : decodeName(code);
    return name || token;
  });
}

/**
 * Returns the file name, or an empty string if it can't be read. Ignores the rest of the marker: models may make
 * mistakes when they copy the long numbers after the name.
 */
function decodeName(code: string): string {
  const length = Math.min(code.length - (code.length % 4), TOKEN_MAX_LENGTH);
  const bytes = base64UrlDecode(code.slice(0, length));
  const [, name = ''] = /"name":("(?:[^"\\]|\\.)*")/.exec(bytes ? utf8Decode(bytes) : '') ?? [];
  return toText(parseJson(name));
}

/** Returns how much of a growing text can be shown already. The rest may be the beginning of a marker. */
export function lengthBeforeUnfinishedMarker(text: string): number {
  const start = text.lastIndexOf('[');
  const lastPart = text.slice(start);
  const isUnfinished =
    DURABLE_RESOURCE_MARKER_V2_PREFIX.startsWith(lastPart) || UNFINISHED_TOKEN.test(lastPart);
  return start !== -1 && lastPart.length <= TOKEN_MAX_LENGTH && isUnfinished ? start : text.length;
}

export function containsDurableResourceMarkerToken(text: unknown): boolean {
  return toText(text).includes(TOKEN_START);
}

function collapseBlankLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n').trimEnd();
}
