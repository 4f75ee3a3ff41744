// Imports files into a workspace, either from the disk or from bytes that were pasted or downloaded. Each file is
// checked before anything is written.
import { existsSync, lstatSync, realpathSync, statSync } from 'node:fs';
import path from 'node:path';
import { toText } from '#shared/simpleValues.ts';
import type { UserFileArea, WrittenFile } from '#shared/workspaceRecords.ts';
import { audited } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { assertSize, readContent } from './fileContent.ts';
import { extensionOf, MIME_IMPORT_EXTENSIONS, maxBytesFor, SUPPORTED_EXTENSIONS } from './fileKinds.ts';
import { locatePath } from './fileLocation.ts';
import { isBareName, toValidFileName } from './fileNames.ts';
import { writeNewFile } from './fileWrites.ts';
import { binaryBuffer } from './inputChecks.ts';
import { availableImportName, resolve, type WorkspaceRoot } from './paths.ts';
import {
  assertUserFileArea,
  publicFileFromIndexed,
  requireWorkspace,
  type WorkspaceRequest,
} from './records.ts';
import { writeUnderLock } from './runningWrite.ts';

/** A file that has passed the checks. It is saved under `name` if this name is free. */
export interface IncomingFile {
  readonly name: string;
  readonly size: number;
  /** The content, or the path of a file with the content. */
  readonly source: Uint8Array | string;
}

export interface BytesSource {
  readonly fileName: string;
  readonly bytes: Uint8Array;
  /** Determines the extension if the name has no supported extension. */
  readonly mimeType?: string;
}

interface ImportRequest extends WorkspaceRequest {
  /** What to do if the name is taken: "rename" adds a number to the name, and anything else throws. */
  readonly conflictAction?: 'cancel' | 'rename';
  readonly area?: UserFileArea;
}

export function importFileFromPath(
  context: StoreContext,
  { sourcePath, ...request }: ImportRequest & { readonly sourcePath: string },
): Promise<WrittenFile> {
  return importFile(context, request, () => findSourceFile(context, sourcePath));
}

export function importFileFromBytes(
  context: StoreContext,
  { fileName, bytes, mimeType, ...request }: ImportRequest & BytesSource,
): Promise<WrittenFile> {
  return importFile(context, request, () => toIncomingFile(context, { fileName, bytes, mimeType }));
}

function importFile(
  context: StoreContext,
  { conflictAction, area = 'my_file', ...request }: ImportRequest,
  readIncoming: () => IncomingFile,
): Promise<WrittenFile> {
  return audited(
    context,
    'document_import',
    (file) => ({ ...request, fileId: file?.id }),
    async () => {
      requireWorkspace(context, request);
      assertUserFileArea(area);
      const { name, source } = readIncoming();
      const locate = () => {
        const workspace = requireWorkspace(context, request);
        const relativePath = conflictAction === 'rename' ? findFreeName(workspace, name) : name;
        const location = locatePath(context, { ...request, relativePath });
        if (existsSync(location.target)) throw storeError('FILE_EXISTS');
        return location;
      };
      const file = await writeUnderLock(
        context,
        locate,
        (location, content) =>
          writeNewFile(context, location, content ?? readSource(context, source), { area }),
        { prepare: ({ workspace }, running) => running.copyContent(source, workspace.root) },
      );
      return publicFileFromIndexed(file);
    },
  );
}

/** Returns the path itself if nothing exists there. Otherwise adds a number to the name: "name (2).ext". */
export function findFreeName(workspace: WorkspaceRoot, relativePath: string): string {
  const isTaken = existsSync(resolve(workspace, relativePath).target);
  return isTaken ? availableImportName(workspace, relativePath) : relativePath;
}

/** Finds a file anywhere on the disk. Throws if the file itself is a symbolic link, or too large. */
export function findSourceFile(context: StoreContext, sourcePath: string | undefined): IncomingFile {
  const givenPath = path.resolve(toText(sourcePath));
  if (lstatSync(givenPath).isSymbolicLink()) throw storeError('SYMLINK_BLOCKED');
  const realPath = realpathSync(givenPath);
  const stat = statSync(realPath);
  if (!stat.isFile()) throw storeError('FILE_NOT_FOUND');
  const extension = extensionOf(realPath);
  if (!SUPPORTED_EXTENSIONS.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
  assertSize(context, extension, stat.size);
  return { name: path.basename(realPath), size: stat.size, source: realPath };
}

/** Returns the bytes of an incoming file that wasn't copied in advance. */
export function readSource({ limits }: StoreContext, source: IncomingFile['source']): Uint8Array {
  if (typeof source !== 'string') return source;
  return readContent(source, maxBytesFor(extensionOf(source), limits)).bytes;
}

export function toIncomingFile(
  context: StoreContext,
  { fileName, bytes, mimeType }: BytesSource,
): IncomingFile {
  const name = cleanImportName(fileName);
  const addedExtension = SUPPORTED_EXTENSIONS.has(extensionOf(name)) ? '' : extensionForMimeType(mimeType);
  const content = binaryBuffer(bytes);
  assertSize(context, extensionOf(name + addedExtension), content.length);
  return { name: name + addedExtension, size: content.length, source: content };
}

export function cleanImportName(fileName: unknown): string {
  const name = toText(fileName).trim();
  if (!isBareName(name)) throw storeError('FILE_NAME_INVALID');
  return toValidFileName(name);
}

function extensionForMimeType(mimeType: unknown): string {
  const type = toText(mimeType).split(';')[0].trim().toLowerCase();
  const extension = MIME_IMPORT_EXTENSIONS.get(type);
  if (!extension) throw storeError('FORMAT_UNSUPPORTED');
  return extension;
}
