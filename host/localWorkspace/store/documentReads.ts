// Reads files of a workspace: as text, one page at a time, or as bytes.
import type { DocumentBinaryContent, DocumentTextPage, FileBytesContent } from '#shared/workspaceRecords.ts';
import { audited } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { versionAt } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { type FileContent, hashContent, readContent } from './fileContent.ts';
import {
  capabilityForName,
  extensionOf,
  maxBytesFor,
  mimeForExtension,
  SUPPORTED_EXTENSIONS,
} from './fileKinds.ts';
import {
  type FileLocation,
  type FileRequest,
  locateFile,
  locatePath,
  type PathRequest,
} from './fileLocation.ts';
import { clampLimit } from './inputChecks.ts';
import { runInSlices } from './longWork.ts';
import { requireWorkspace, type WorkspaceRequest } from './records.ts';

/**
 * Used if the caller names no length. A caller who asks for more than the maximum gets a shorter
 * page, not an error, and must go by `has_more`.
 */
const DEFAULT_PAGE_LENGTH = 16_384;
const MAX_PAGE_LENGTH = 32_768;

interface TextRange {
  /** `offset` and `length` count UTF-16 code units, as JavaScript strings do. */
  readonly offset?: number;
  readonly length?: number;
}

/**
 * The file is located inside the callback, so that a missing file or workspace also fails within
 * the audited call.
 */
export function readDocument(context: StoreContext, request: PathRequest & TextRange): DocumentTextPage {
  return auditedRead(context, request, () =>
    readTextPage(context, locatePath(context, request, { mustExist: true }), request),
  );
}

export function readDocumentById(context: StoreContext, request: FileRequest & TextRange): DocumentTextPage {
  return auditedRead(context, request, () => readTextPage(context, locateFile(context, request), request));
}

/** Reads a file that the page displays from its bytes, such as a PDF. Throws for text files and unsupported formats. */
export function readBinaryDocument(context: StoreContext, request: PathRequest): DocumentBinaryContent {
  return auditedRead(context, request, () =>
    readForPreview(context, locatePath(context, request, { mustExist: true })),
  );
}

export function readBinaryDocumentById(context: StoreContext, request: FileRequest): DocumentBinaryContent {
  return auditedRead(context, request, () => readForPreview(context, locateFile(context, request)));
}

/** Reads a file of any supported format, even if the page can't display it. */
export function readFileBytesById(context: StoreContext, request: FileRequest): FileBytesContent {
  return auditedRead(context, request, () => {
    // The format is judged by the path that the index has for this id now, not by anything the
    // caller sends.
    const { workspace, target, relative } = locateFile(context, request);
    const extension = extensionOf(relative);
    if (!SUPPORTED_EXTENSIONS.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
    // The general file limit applies here even to text files, so a text that is too long for
    // `readDocument` may still be readable as bytes.
    const { bytes, size, version } = readContent(target, context.limits.maxFileBytes);
    return {
      success: true,
      code: 'OK',
      workspace_id: workspace.id,
      bytes,
      mime_type: mimeForExtension(extension),
      size,
      version,
    };
  });
}

/**
 * Returns whether the file on disk has this content hash. If its index record is up to date and has the hash, the file
 * isn't read.
 */
export async function matchesContentHash(
  context: StoreContext,
  { contentHash, ...request }: FileRequest & { readonly contentHash: string },
): Promise<boolean> {
  // A missing record or workspace makes this throw. `false` only means that the content differs.
  const { row, target, relative } = locateFile(context, request);
  // Both comparisons are needed. The hash in the record describes the file only as long as the
  // version on disk is the one that was indexed.
  if (row.content_hash === contentHash && versionAt(target) === row.version) return true;
  // A different hash in the record proves nothing if the record is outdated, so the file itself is
  // hashed. The size limit depends on its format.
  const hashing = hashContent(target, maxBytesFor(extensionOf(relative), context.limits), false);
  const { hash } = await runInSlices(hashing, () => requireWorkspace(context, request));
  return hash === contentHash;
}

/**
 * The request is known before the read, so the audit entry doesn't depend on the result. `read`
 * must be synchronous, since its result is returned as it is.
 */
function auditedRead<T>(context: StoreContext, request: WorkspaceRequest, read: () => T): T {
  return audited(context, 'document_read', () => request, read);
}

/**
 * Each call reads and decodes the whole file and then cuts out one page, so the cost of a page
 * grows with the file and not with the page. `maxTextBytes` bounds it.
 */
function readTextPage(context: StoreContext, location: FileLocation, range: TextRange): DocumentTextPage {
  const { resultFields, capability, content } = readSupportedFile(
    location,
    'can_read_text',
    context.limits.maxTextBytes,
  );
  const text = content.bytes.toString();
  // A missing or non-numeric offset becomes 0, as does a negative one, and 2.7 becomes 2. The
  // corrected value is returned, so the next page starts at `offset + content.length`.
  const offset = Math.floor(Math.max(0, Number(range.offset) || 0));
  // `end` may lie behind the text. With 50,001 code units and an offset of 49,152 it is 65,536:
  // `slice` returns the remaining 849 units and `has_more` is false.
  const end = offset + clampLimit(range.length, DEFAULT_PAGE_LENGTH, MAX_PAGE_LENGTH);
  return {
    ...resultFields,
    content: text.slice(offset, end),
    offset,
    has_more: end < text.length,
    version: content.version,
    capability,
  };
}

function readForPreview(context: StoreContext, location: FileLocation): DocumentBinaryContent {
  const { resultFields, capability, content } = readSupportedFile(
    location,
    'can_read_binary',
    context.limits.maxFileBytes,
  );
  return {
    ...resultFields,
    bytes: content.bytes,
    mime_type: capability.mime_type,
    version: content.version,
    capability,
  };
}

/**
 * Shared by the text and preview reads, which differ in the capability they require and in their
 * size limit. The format is checked before the disk is read, so an unsupported file costs no
 * reading and reports its format even if it is too large as well.
 */
function readSupportedFile(
  { workspace, target, relative }: FileLocation,
  requiredCapability: 'can_read_text' | 'can_read_binary',
  maxBytes: number,
) {
  const capability = capabilityForName(relative);
  if (!capability[requiredCapability]) throw storeError('FORMAT_UNSUPPORTED');
  const content: FileContent = readContent(target, maxBytes);
  const resultFields = {
    success: true,
    code: 'OK',
    workspace_id: workspace.id,
    relative_path: relative,
  } as const;
  // The version comes with the content from the same read. A caller can send it back as the
  // expected version when saving.
  return { resultFields, capability, content };
}
