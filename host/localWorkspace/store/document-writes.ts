// Creates documents in a workspace and replaces their content.
import { statSync } from 'node:fs';
import { textForm } from '../../../src/services/dsh/text.ts';
import type {
  CreatedDocument,
  UpdatedDocument,
  UserFileArea,
  WrittenDocument,
  WrittenFile,
} from '../../../src/services/dsh/workspaceRecords.ts';
import { audited } from './audit-log.ts';
import type { StoreContext } from './context.ts';
import { assertVersion, versionAt } from './disk-identity.ts';
import { storeError } from './errors.ts';
import { assertSize } from './file-content.ts';
import { listNamesakes } from './file-index.ts';
import { DERIVED_BINARY_CREATE_EXTENSIONS, EDITABLE_TEXT_EXTENSIONS, extensionOf } from './file-kinds.ts';
import {
  type FileLocation,
  type FileRequest,
  findRecordedFile,
  locateFile,
  locatePath,
  type PathRequest,
} from './file-location.ts';
import { replaceContent, writeNewFile } from './file-writes.ts';
import { binaryBuffer, textBuffer } from './input.ts';
import { safeRelativePath, withSlashes } from './paths.ts';
import {
  assertUserFileArea,
  type FileRow,
  type IndexedFile,
  publicFileFromIndexed,
  requireWorkspace,
} from './records.ts';
import { writeInTurn } from './target-lock.ts';

interface CreateRequest extends PathRequest {
  /** False, and nothing else, lets a file that is there be replaced. */
  readonly expectedAbsent?: boolean;
  /**
   * Defaults to `output_file`.
   */
  readonly area?: UserFileArea;
}

/**
 * Creates a text document. The text is turned into bytes in a callback, so that a failure there
 * happens inside the audited action.
 */
export function createDocument(
  context: StoreContext,
  { content, ...request }: CreateRequest & { readonly content: string },
): Promise<CreatedDocument> {
  return create(context, request, EDITABLE_TEXT_EXTENSIONS, () => textBuffer(content));
}

/** For what the application and the agent have made. */
export function createBinaryDocument(
  context: StoreContext,
  { bytes, ...request }: CreateRequest & { readonly bytes: Uint8Array },
): Promise<CreatedDocument> {
  return create(context, request, DERIVED_BINARY_CREATE_EXTENSIONS, () => binaryBuffer(bytes));
}

/**
 * Shared by both kinds of creation, which differ in the extensions they allow and in how they get
 * their bytes. Workspace, extension, area and size are checked before waiting for a turn to write,
 * so a bad request fails without touching the target.
 */
function create(
  context: StoreContext,
  { expectedAbsent, area = 'output_file', ...request }: CreateRequest,
  extensions: ReadonlySet<string>,
  readBytes: () => Buffer,
): Promise<CreatedDocument> {
  return audited(
    context,
    'document_create',
    (created) => ({ ...request, fileId: created?.file_id }),
    async (): Promise<CreatedDocument> => {
      requireWorkspace(context, request);
      const extension = extensionOf(safeRelativePath(request.relativePath));
      if (!extensions.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
      assertUserFileArea(area);
      const bytes = readBytes();
      assertSize(context, extension, bytes.length);
      // The path is resolved by a callback, not beforehand, so that the write uses the location
      // found for its turn.
      const file = await writeInTurn(
        context,
        () => locatePath(context, request),
        (location) => {
          const seen = versionAt(location.target);
          // With `expectedAbsent` undefined or true, the file is written as a new one even if
          // something is already there, and `VERSION_CONFLICT` is the error passed along for that.
          // With false, a missing file is still created, and only an existing one goes on to be
          // replaced.
          if (expectedAbsent !== false || seen === null) {
            return writeNewFile(context, location, bytes, { area }, 'VERSION_CONFLICT');
          }
          // The caller named no version here, so the one read at the start of this turn stands in
          // for it. A change by another program between that read and this check ends in
          // `VERSION_CONFLICT`.
          const lastCheck = () => assertVersion(location.target, seen);
          return replaceContent(context, location, bytes, { area, lastCheck });
        },
      );
      // `created` is reported in both cases, also when an existing file was replaced.
      return { ...writtenDocument(file), file_id: file.id, changes: { created: true } };
    },
  );
}

function writtenDocument(file: IndexedFile): WrittenDocument {
  return {
    success: true,
    code: 'OK',
    workspace_id: file.workspace_id,
    relative_path: file.relative_path,
    version: file.version,
  };
}

interface NewText {
  readonly content: string;
  /** The version that the caller saw; without it nothing is written. */
  readonly expectedVersion: string;
}

/**
 * Replaces the text of the file at a path, which must exist. The file needn't be indexed
 * beforehand.
 */
export function updateDocument(
  context: StoreContext,
  request: PathRequest & NewText,
): Promise<UpdatedDocument> {
  return audited(
    context,
    'document_replace',
    () => {
      // Finds the file's id for the audit entry only. Of the files listed for this path, just the
      // one with exactly the same spelling counts; if there is none, the id stays undefined and
      // the update goes on.
      const relativePath = withSlashes(safeRelativePath(request.relativePath));
      const files = listNamesakes(context, request.workspaceId, relativePath);
      return { ...request, fileId: files.find((file) => file.path === relativePath)?.id };
    },
    async () => {
      requireWorkspace(context, request);
      const find = () => locatePath(context, request, { mustExist: true });
      return replaceText(context, request, safeRelativePath(request.relativePath), find);
    },
  );
}

/**
 * Like `updateDocument`, but the file is named by its id. The recorded path serves only for the
 * early check; the file to write is located again when its turn comes.
 */
export function updateDocumentById(
  context: StoreContext,
  request: FileRequest & NewText,
): Promise<UpdatedDocument> {
  return audited(
    context,
    'document_replace',
    () => request,
    async () => {
      const { relativePath } = findRecordedFile(context, request);
      return replaceText(context, request, relativePath, () => locateFile(context, request));
    },
  );
}

/**
 * Does the work of both updates. The format and size are checked before waiting, and again on the
 * path found afterwards, because both depend on the extension.
 */
async function replaceText(
  context: StoreContext,
  { content, expectedVersion }: NewText,
  relativePath: string,
  find: () => FileLocation & { readonly row?: FileRow },
): Promise<UpdatedDocument> {
  const bytes = textBuffer(content);
  const assertTakesText = (filePath: string) => {
    const extension = extensionOf(filePath);
    if (!EDITABLE_TEXT_EXTENSIONS.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
    assertSize(context, extension, bytes.length);
  };
  assertTakesText(relativePath);
  const file = await writeInTurn(context, find, (location) => {
    // By now the file may have been renamed to one of another kind.
    assertTakesText(location.relative);
    // Run twice: at once, to fail before any work is done, and again as the `lastCheck` of the
    // replacement, to catch a change made in between. A file that has vanished has the version
    // null, which equals no version string, so it fails too.
    const assertAsSeen = () => assertVersion(location.target, expectedVersion);
    assertAsSeen();
    return replaceContent(context, location, bytes, { lastCheck: assertAsSeen });
  });
  return { ...writtenDocument(file), changes: { updated: true } };
}

/** Takes over the copy of the cloud, whatever has changed here; it must be of the same format. */
export function overwriteDocumentBytesById(
  context: StoreContext,
  {
    bytes,
    cloudFileExt,
    ...request
  }: FileRequest & { readonly bytes: Uint8Array; readonly cloudFileExt?: string },
): Promise<WrittenFile> {
  return audited(
    context,
    'document_cloud_overwrite',
    () => request,
    async () => {
      // Brings the extension to one form: `.MD` and `md` both become `md`, which is then compared
      // as `.md`. If it is empty, the comparison is skipped.
      const cloudExtension = textForm(cloudFileExt).toLowerCase().replace(/^\./, '');
      const contentFor = (filePath: string): Buffer => {
        const extension = extensionOf(filePath);
        if (cloudExtension !== '' && `.${cloudExtension}` !== extension)
          throw storeError('FORMAT_UNSUPPORTED');
        const content = binaryBuffer(bytes);
        if (content.length === 0) throw storeError('FILE_TOO_LARGE');
        assertSize(context, extension, content.length);
        return content;
      };
      // Called for its checks alone, so that a wrong format or size fails before waiting. The
      // returned bytes are dropped.
      contentFor(findRecordedFile(context, request).relativePath);
      const file = await writeInTurn(
        context,
        () => locateFile(context, request),
        (location) => {
          // The id may lead to something that is no longer a regular file, such as a folder put in
          // its place.
          if (!statSync(location.target).isFile()) throw storeError('FILE_NOT_FOUND');
          // The checks run again on the current path, as the file may have been renamed meanwhile.
          // No `lastCheck` is passed, unlike in the other replacements: local changes are meant to
          // be overwritten.
          return replaceContent(context, location, contentFor(location.relative));
        },
      );
      return publicFileFromIndexed(file);
    },
  );
}
