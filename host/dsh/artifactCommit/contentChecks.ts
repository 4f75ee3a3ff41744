// Checks whether a file from the agent has the type that its extension claims, and whether its name can be used.
import path from 'node:path';
import { toText } from '#shared/simpleValues.ts';
import { extensionOf } from '../../localWorkspace/store/fileKinds.ts';
import {
  type ArtifactExtension,
  type ContentFault,
  findContentFault,
  isArtifactExtension,
  MEDIA_TYPE_BY_EXTENSION,
} from './fileTypes.ts';

const MAX_NAME_LENGTH = 200;

const CODE_BY_FAULT = {
  'not-text': 'TEXT_DECODE_FAILED',
  'no-pdf-signature': 'MAGIC_MISMATCH',
  'no-zip-signature': 'MAGIC_MISMATCH',
  'no-content-types': 'ZIP_STRUCTURE_INVALID',
  'no-office-folder': 'OFFICE_CONTENT_MISSING',
} as const satisfies Record<ContentFault, string>;

export type ArtifactContentVerdict =
  | { readonly ok: true; readonly extension: ArtifactExtension; readonly mediaType: string }
  | {
      readonly ok: false;
      readonly code: 'EXTENSION_UNSUPPORTED' | 'EMPTY_CONTENT' | (typeof CODE_BY_FAULT)[ContentFault];
    };

export function verifyArtifactContent(claimedExtension: string, bytes: Uint8Array): ArtifactContentVerdict {
  const extension = claimedExtension.toLowerCase();
  if (!isArtifactExtension(extension)) return { ok: false, code: 'EXTENSION_UNSUPPORTED' };
  if (bytes.length === 0) return { ok: false, code: 'EMPTY_CONTENT' };
  const fault = findContentFault(extension, bytes);
  if (fault !== null) return { ok: false, code: CODE_BY_FAULT[fault] };
  return { ok: true, extension, mediaType: MEDIA_TYPE_BY_EXTENSION[extension] };
}

/** Returns the proposed name without folders. Returns null if the name can't be used or has another extension. */
export function sanitizeArtifactDisplayName(proposed: unknown, extension: string): string | null {
  const name = bareFileName(toText(proposed));
  return name !== null && extensionOf(name) === extension.toLowerCase() ? name : null;
}

/** Returns the name without folders and line breaks. Returns null if nothing usable is left or the name is too long. */
export function bareFileName(name: string): string | null {
  const bare = path
    .basename(name)
    .replace(/[\0\r\n]/g, '')
    .trim();
  return ['', '.', '..'].includes(bare) || bare.length > MAX_NAME_LENGTH ? null : bare;
}
