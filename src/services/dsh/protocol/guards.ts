// Type guards for the records that host and page exchange. They can be called with any value, and return false if it
// isn't valid.
import { hasWhiteSpace, isBlank, isIdentifier, isListOf, isRecord, isWholeNumber } from '../simpleValues.ts';
import {
  RESOURCE_BINDING_ACCESS_MODES,
  RESOURCE_BINDING_KINDS,
  RESOURCE_REF_KINDS,
  RESOURCE_REF_ORIGINS,
  RESOURCE_REF_PERMISSIONS,
  SUPPORTED_PROTOCOL_VERSIONS,
} from './vocabulary.ts';

/** Refers to a resource, but contains none of its content. */
export interface ResourceRef {
  readonly uri: string;
  readonly kind: (typeof RESOURCE_REF_KINDS)[number];
  readonly origin: (typeof RESOURCE_REF_ORIGINS)[number];
  readonly displayName: string;
  readonly mimeType?: string;
  readonly version?: string;
  readonly permissions: readonly (typeof RESOURCE_REF_PERMISSIONS)[number][];
}

export interface ResourceBinding {
  readonly bindingId: string;
  readonly kind: (typeof RESOURCE_BINDING_KINDS)[number];
  readonly resourceId: string;
  readonly version?: string;
  readonly accessMode: (typeof RESOURCE_BINDING_ACCESS_MODES)[number];
}

export interface ArtifactRef {
  readonly artifactId: string;
  readonly uri: string;
  readonly displayName?: string;
  readonly mimeType?: string;
  readonly version?: string;
}

/** A record is refused if one of its keys contains one of these words: it may hold content or credentials. */
export const RESOURCE_REF_FORBIDDEN_FIELD_STEMS: readonly string[] = Object.freeze([
  'content',
  'body',
  'text',
  'plaintext',
  'base64',
  'bytes',
  'blob',
  'buffer',
  'excerpt',
  'snippet',
  'preview',
  'credential',
  'secret',
  'token',
  'password',
  'apikey',
  'privatekey',
  'accesstoken',
  'refreshtoken',
  'cookie',
  'authorization',
]);
/** These keys are refused only as whole names: "metadata" is allowed, although it contains "data". */
export const RESOURCE_REF_FORBIDDEN_FIELD_EXACT: readonly string[] = Object.freeze([
  'data',
  'rawdata',
  'filedata',
]);

export function isId(value: unknown): value is string {
  return isIdentifier(value, Number.POSITIVE_INFINITY);
}

export function isNonEmptyString(value: unknown): value is string {
  return typeof value === 'string' && !isBlank(value);
}

export function isOneOf<T extends string>(value: unknown, allowed: readonly T[]): value is T {
  return typeof value === 'string' && (allowed as readonly string[]).includes(value);
}

export function isSupportedProtocolVersion(value: unknown): value is number {
  return isWholeNumber(value) && SUPPORTED_PROTOCOL_VERSIONS.includes(value);
}

const LOCAL_PATH = /^(?:\/|\\\\|[a-z]:|file:\/\/)/i;
const ABSOLUTE_URI = /^[a-z][a-z0-9+.-]*:\/\/./i;

/** True for a URI that doesn't reveal a path on this computer. */
export function isSafeOpaqueUri(uri: unknown): uri is string {
  return typeof uri === 'string' && !LOCAL_PATH.test(uri) && ABSOLUTE_URI.test(uri) && !hasWhiteSpace(uri);
}

/** Returns the same text for different spellings of a name: "access_token", "Access-Token" and "accessToken". */
export function normalizeFieldName(name: string): string {
  return name.toLowerCase().replace(/[_\-\s]/g, '');
}

/**
 * True if one of the record's own keys looks as if it held content or credentials. Keys of nested objects aren't
 * checked.
 */
export function hasForbiddenContentField(record: unknown): boolean {
  return (
    isRecord(record) &&
    Object.keys(record)
      .map(normalizeFieldName)
      .some(
        (name) =>
          RESOURCE_REF_FORBIDDEN_FIELD_EXACT.includes(name) ||
          RESOURCE_REF_FORBIDDEN_FIELD_STEMS.some((stem) => name.includes(stem)),
      )
  );
}

function isOptionalText(value: unknown): boolean {
  return value === undefined || typeof value === 'string';
}

export function isResourceRef(value: unknown): value is ResourceRef {
  return (
    isRecord(value) &&
    isSafeOpaqueUri(value.uri) &&
    isOneOf(value.kind, RESOURCE_REF_KINDS) &&
    isOneOf(value.origin, RESOURCE_REF_ORIGINS) &&
    isNonEmptyString(value.displayName) &&
    isOptionalText(value.mimeType) &&
    isOptionalText(value.version) &&
    isListOf(value.permissions, (entry) => isOneOf(entry, RESOURCE_REF_PERMISSIONS)) &&
    !hasForbiddenContentField(value)
  );
}

export function isResourceBinding(value: unknown): value is ResourceBinding {
  return (
    isRecord(value) &&
    isId(value.bindingId) &&
    isOneOf(value.kind, RESOURCE_BINDING_KINDS) &&
    isId(value.resourceId) &&
    isOptionalText(value.version) &&
    isOneOf(value.accessMode, RESOURCE_BINDING_ACCESS_MODES)
  );
}

export function isArtifactRef(value: unknown): value is ArtifactRef {
  return (
    isRecord(value) &&
    isId(value.artifactId) &&
    isSafeOpaqueUri(value.uri) &&
    isOptionalText(value.displayName) &&
    isOptionalText(value.mimeType) &&
    isOptionalText(value.version) &&
    !hasForbiddenContentField(value)
  );
}

/**
 * Returns a unique key for a file. The artifact's id alone isn't unique: two cloud tasks may use the same id for
 * different files.
 */
export function artifactKeyOf({ artifactId, uri }: Pick<ArtifactRef, 'artifactId' | 'uri'>): string {
  return `${artifactId} ${uri}`;
}
