// Whether a file that the agent hands over is of the type that its name claims, and under which name it may be saved.
import path from 'node:path';
import { toText } from '../../../src/services/dsh/text.ts';
import { extensionOf } from '../../localWorkspace/store/file-kinds.ts';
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

/** The name to save a file of that type under, or null where the proposed one can't serve. */
export function sanitizeArtifactDisplayName(proposed: unknown, extension: string): string | null {
  const name = bareFileName(toText(proposed));
  return name !== null && extensionOf(name) === extension.toLowerCase() ? name : null;
}

/** The name without its folders, or null where it can't be a file's. Nothing is cut or pieced together. */
export function bareFileName(name: string): string | null {
  const bare = path
    .basename(name)
    .replace(/[\0\r\n]/g, '')
    .trim();
  return ['', '.', '..'].includes(bare) || bare.length > MAX_NAME_LENGTH ? null : bare;
}
