// Creates documents in a workspace and replaces their content.
import { statSync } from 'node:fs';
import { toText } from '#shared/simpleValues.ts';
import type {
  CreatedDocument,
  UpdatedDocument,
  UserFileArea,
  WrittenDocument,
  WrittenFile,
} from '#shared/workspaceRecords.ts';
import type { PreparedFile } from '../atomicWrite.ts';
import { audited } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { assertVersion, versionAt } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { assertSize } from './fileContent.ts';
import { listSimilarlyNamedFiles } from './fileIndex.ts';
import { DERIVED_BINARY_CREATE_EXTENSIONS, EDITABLE_TEXT_EXTENSIONS, extensionOf } from './fileKinds.ts';
import {
  type FileLocation,
  type FileRequest,
  locateFile,
  locatePath,
  type PathRequest,
  readFileRecord,
} from './fileLocation.ts';
import { prepareReplacement, replaceContent, writeNewFile } from './fileWrites.ts';
import { binaryBuffer, textBuffer } from './inputChecks.ts';
import { safeRelativePath, toPosixPath } from './paths.ts';
import {
  assertUserFileArea,
  type FileRow,
  type IndexedFile,
  publicFileFromIndexed,
  requireWorkspace,
} from './records.ts';
import { writeUnderLock } from './runningWrite.ts';

/**
 * Only an explicit `false` allows replacing. A missing value, `true` or `null` makes an existing
 * file a version conflict.
 */
interface CreateRequest extends PathRequest {
  /** An existing file is replaced only if this is `false`. */
  readonly expectedAbsent?: boolean;
  readonly area?: UserFileArea;
}

export function createDocument(
  context: StoreContext,
  { content, ...request }: CreateRequest & { readonly content: string },
): Promise<CreatedDocument> {
  // The content is converted in a callback, so that the workspace and the format are checked first
  // and a failed conversion is audited as well.
  return createFile(context, request, EDITABLE_TEXT_EXTENSIONS, () => textBuffer(content));
}

/** Creates a file that the application or the agent has made, such as a Word document. */
export function createBinaryDocument(
  context: StoreContext,
  { bytes, ...request }: CreateRequest & { readonly bytes: Uint8Array },
): Promise<CreatedDocument> {
  return createFile(context, request, DERIVED_BINARY_CREATE_EXTENSIONS, () => binaryBuffer(bytes));
}

/**
 * Checks the request first and then writes under the lock. Whatever depends on the disk, such as
 * the location and the current version, is looked up only when the lock is held, because an
 * earlier write may have changed it.
 */
function createFile(
  context: StoreContext,
  { expectedAbsent, area = 'output_file', ...request }: CreateRequest,
  allowedExtensions: ReadonlySet<string>,
  readBytes: () => Buffer,
): Promise<CreatedDocument> {
  // The id exists only after a successful creation. For a failed one, the audit entry has just the
  // path.
  return audited(
    context,
    'document_create',
    (created) => ({ ...request, fileId: created?.file_id }),
    async (): Promise<CreatedDocument> => {
      requireWorkspace(context, request);
      const extension = extensionOf(safeRelativePath(request.relativePath));
      if (!allowedExtensions.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
      assertUserFileArea(area);
      const bytes = readBytes();
      // The limit depends on the format: a `.csv` made from bytes has to keep to the text limit.
      assertSize(context, extension, bytes.length);
      const file = await writeUnderLock(
        context,
        () => locatePath(context, request),
        (location, prepared) => {
          // Read under the lock, so two creations of the same path can't both find it free. `null`
          // means that there is no file.
          const currentVersion = versionAt(location.target);
          if (expectedAbsent !== false || currentVersion === null) {
            // If another program creates the file after the check above, this reports the same
            // conflict as a file that was there from the start.
            return writeNewFile(context, location, prepared ?? bytes, { area }, 'VERSION_CONFLICT');
          }
          // The lock doesn't stop other programs. Comparing with the version seen a moment ago
          // keeps a replacement from hiding their changes.
          const lastCheck = () => assertVersion(location.target, currentVersion);
          return replaceContent(context, location, prepared ?? bytes, { area, lastCheck });
        },
        { prepare: prepareReplacement(bytes) },
      );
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

interface TextUpdate {
  readonly content: string;
  /** The version that the caller saw. If the file has another version now, nothing is written. */
  readonly expectedVersion: string;
}

/**
 * Works by path, so the caller needs no file id. The path has to lead to an existing file.
 */
export function updateDocument(
  context: StoreContext,
  request: PathRequest & TextUpdate,
): Promise<UpdatedDocument> {
  return audited(
    context,
    'document_replace',
    () => {
      // Index records use `/` in paths, so the path is converted before it is compared.
      const relativePath = toPosixPath(safeRelativePath(request.relativePath));
      const files = listSimilarlyNamedFiles(context, request.workspaceId, relativePath);
      // The list holds files with merely similar names, too, so the exact path decides. If the
      // index doesn't know the file, the entry has no id.
      return { ...request, fileId: files.find((file) => file.path === relativePath)?.id };
    },
    async () => {
      requireWorkspace(context, request);
      // Passed on as a function, because the file has to be located when the lock is held and not
      // now.
      const locate = () => locatePath(context, request, { mustExist: true });
      return replaceText(context, request, safeRelativePath(request.relativePath), locate);
    },
  );
}

export function updateDocumentById(
  context: StoreContext,
  request: FileRequest & TextUpdate,
): Promise<UpdatedDocument> {
  return audited(
    context,
    'document_replace',
    () => request,
    async () => {
      // This path serves only the early format check. Under the lock the file is located again by
      // its id, which follows a renaming.
      const { relativePath } = readFileRecord(context, request);
      return replaceText(context, request, relativePath, () => locateFile(context, request));
    },
  );
}

/**
 * Format and size are checked twice: before the lock, so that a hopeless request doesn't wait, and
 * again under it for the name that the file has by then.
 */
async function replaceText(
  context: StoreContext,
  { content, expectedVersion }: TextUpdate,
  relativePath: string,
  locate: () => FileLocation & { readonly row?: FileRow },
): Promise<UpdatedDocument> {
  // Content that isn't a string is refused here, before anything is prepared or written.
  const bytes = textBuffer(content);
  const assertCanHoldText = (filePath: string) => {
    const extension = extensionOf(filePath);
    if (!EDITABLE_TEXT_EXTENSIONS.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
    assertSize(context, extension, bytes.length);
  };
  assertCanHoldText(relativePath);
  const prepare = prepareReplacement(bytes);
  const writeText = (location: FileLocation & { readonly row?: FileRow }, prepared?: PreparedFile) => {
    // The file may have been renamed while this write waited, and may have another format now.
    assertCanHoldText(location.relative);
    const assertUnchanged = () => assertVersion(location.target, expectedVersion);
    // The version is compared at once, and the same check goes to `replaceContent` for a change
    // that another program makes in the meantime. An empty expected version is a conflict, too,
    // not a way to skip the check.
    assertUnchanged();
    return replaceContent(context, location, prepared ?? bytes, { lastCheck: assertUnchanged });
  };
  const file = await writeUnderLock(context, locate, writeText, { prepare });
  return { ...writtenDocument(file), changes: { updated: true } };
}

/**
 * Replaces the file with its copy from the cloud, even if the local file has changed. The copy must have the same
 * format.
 */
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
      // 'TXT' and '.TXT' both become 'txt'. If the caller gives no extension, the formats aren't
      // compared.
      const cloudExtension = toText(cloudFileExt).toLowerCase().replace(/^\./, '');
      const checkContentFor = (filePath: string): Buffer => {
        const extension = extensionOf(filePath);
        if (cloudExtension !== '' && `.${cloudExtension}` !== extension)
          throw storeError('FORMAT_UNSUPPORTED');
        const content = binaryBuffer(bytes);
        // An empty copy is refused with the same code as one that is too large, so it can't wipe
        // out the document.
        if (content.length === 0) throw storeError('FILE_TOO_LARGE');
        assertSize(context, extension, content.length);
        return content;
      };
      // Checked once with the indexed name, before waiting for the lock.
      const content = checkContentFor(readFileRecord(context, request).relativePath);
      const file = await writeUnderLock(
        context,
        () => locateFile(context, request),
        (location, prepared) => {
          // A folder may have taken the file's place by now.
          if (!statSync(location.target).isFile()) throw storeError('FILE_NOT_FOUND');
          // The name may have changed during the wait, and with it the format and the limit. Only
          // the check matters here, as the bytes are the same.
          checkContentFor(location.relative);
          // No `lastCheck` is passed, as local changes are meant to be overwritten. The replaced
          // content can be restored from its backup.
          return replaceContent(context, location, prepared ?? content);
        },
        { prepare: prepareReplacement(content) },
      );
      return publicFileFromIndexed(file);
    },
  );
}
