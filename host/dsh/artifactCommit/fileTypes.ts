// The types of files that the agent may hand over, and the check whether a file's content fits its type.
import { extensionOf, mimeForExtension } from '../../localWorkspace/store/fileKinds.ts';

export const ARTIFACT_EXTENSIONS = ['.txt', '.md', '.docx', '.pdf', '.xlsx', '.pptx'] as const;
export type ArtifactExtension = (typeof ARTIFACT_EXTENSIONS)[number];

export const MEDIA_TYPE_BY_EXTENSION = Object.fromEntries(
  ARTIFACT_EXTENSIONS.map((extension) => [extension, mimeForExtension(extension)]),
) as Readonly<Record<ArtifactExtension, string>>;

/**
 * How many bytes at the beginning of an Office file are searched for the names of the files inside. Office files are
 * ZIP archives.
 */
export const SNIFF_HEAD_BYTES = 65_536;

/** The folder inside an Office file that contains the document. */
export const OFFICE_FOLDER_BY_EXTENSION: Partial<Record<ArtifactExtension, string>> = {
  '.docx': 'word/',
  '.xlsx': 'xl/',
  '.pptx': 'ppt/',
};

export function isArtifactExtension(extension: string): extension is ArtifactExtension {
  return (ARTIFACT_EXTENSIONS as readonly string[]).includes(extension);
}

/** Returns the extension of the file name, or null if the agent may not hand over files of this type. */
export function artifactExtensionOf(name: string): ArtifactExtension | null {
  const extension = extensionOf(name);
  return isArtifactExtension(extension) ? extension : null;
}

export type ContentFault =
  'not-text' | 'no-pdf-signature' | 'no-zip-signature' | 'no-content-types' | 'no-office-folder';

/** Returns null if the content fits the file type, or else the first fault. Doesn't unpack archives. */
export function findContentFault(extension: ArtifactExtension, content: Uint8Array): ContentFault | null {
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  if (extension === '.pdf') return startsWith(bytes, '%PDF-') ? null : 'no-pdf-signature';
  const officeFolder = OFFICE_FOLDER_BY_EXTENSION[extension];
  if (officeFolder === undefined) return isPlainText(bytes) ? null : 'not-text';
  if (!startsWith(bytes, 'PK\x03\x04')) return 'no-zip-signature';
  const searchedSections = [bytes.subarray(0, SNIFF_HEAD_BYTES), centralDirectoryOf(bytes)];
  const isPartListed = (part: string) =>
    searchedSections.some((section) => section.includes(part, 0, 'latin1'));
  if (!isPartListed('[Content_Types].xml')) return 'no-content-types';
  return isPartListed(officeFolder) ? null : 'no-office-folder';
}

function startsWith(bytes: Buffer, signature: string): boolean {
  return bytes.toString('latin1', 0, signature.length) === signature;
}

function isPlainText(bytes: Buffer): boolean {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return text !== '' && !text.includes('\0');
  } catch {
    return false;
  }
}

const DIRECTORY_END_SIGNATURE = Buffer.from('PK\x05\x06', 'latin1');
const DIRECTORY_END_BYTES = 22;
const MAX_COMMENT_BYTES = 65_535;

/**
 * Returns the list of files that is stored at the end of a ZIP archive. Some programs put the files that show the
 * document's type last, so the beginning of a large archive may not name them.
 */
function centralDirectoryOf(bytes: Buffer): Buffer {
  const tail = bytes.subarray(-(DIRECTORY_END_BYTES + MAX_COMMENT_BYTES));
  const end = tail.lastIndexOf(DIRECTORY_END_SIGNATURE);
  if (end === -1 || end + DIRECTORY_END_BYTES > tail.length) return Buffer.alloc(0);
  const offset = tail.readUInt32LE(end + 16);
  return bytes.subarray(offset, offset + tail.readUInt32LE(end + 12));
}
