// Renames, deletes and exports documents, and returns their paths so that other programs can open them.
import { existsSync, readFileSync, statSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { toText } from '#shared/simpleValues.ts';
import type { WrittenFile } from '#shared/workspaceRecords.ts';
import { fsyncDirectory, writeFileAtomically } from '../atomicWrite.ts';
import { audited } from './auditLog.ts';
import { withBackup } from './backups.ts';
import type { StoreContext } from './context.ts';
import { assertVersion, isOtherSpelling, versionAt } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import { assertSize } from './fileContent.ts';
import { forgetRemovedFile } from './fileIndex.ts';
import { extensionOf, SUPPORTED_EXTENSIONS } from './fileKinds.ts';
import {
  type FileLocation,
  type FileRequest,
  locateFile,
  locatePath,
  type PathRequest,
  readFileRecord,
} from './fileLocation.ts';
import { isBareName } from './fileNames.ts';
import { moveFile } from './fileWrites.ts';
import { resolve } from './paths.ts';
import { publicFileFromIndexed, requireWorkspace, type WorkspaceRequest } from './records.ts';
import { writeUnderLock } from './runningWrite.ts';

interface ChangeRequest extends FileRequest {
  /** The version that the caller saw. If absent, the file may have any version. */
  readonly expectedVersion?: string;
}

/** Changes the name of the file. The file stays in its folder and keeps its id. */
export function renameDocument(
  context: StoreContext,
  { name, ...request }: ChangeRequest & { readonly name: string },
): Promise<WrittenFile> {
  return audited(
    context,
    'document_rename',
    () => request,
    async () => {
      readFileRecord(context, request);
      const newName = toText(name).trim();
      const extension = extensionOf(newName);
      if (!isBareName(newName)) throw storeError('FILE_NAME_INVALID');
      if (!SUPPORTED_EXTENSIONS.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
      const locate = () => {
        const location = locateFile(context, request);
        const newPath = path.posix.join(path.posix.dirname(location.relative), newName);
        return { ...location, newTarget: resolve(location.workspace, newPath).target };
      };
      const file = await writeUnderLock(context, locate, ({ workspace, row, target, newTarget }) => {
        if (request.expectedVersion) assertVersion(target, request.expectedVersion);
        if (existsSync(newTarget) && !isOtherSpelling(target, newTarget)) throw storeError('FILE_EXISTS');
        assertSize(context, extension, statSync(target).size);
        return moveFile(context, workspace, [target, newTarget], { preferredFileId: row.id });
      });
      return publicFileFromIndexed(file);
    },
  );
}

/** Deletes the document after making a backup, from which it can be restored. */
export function deleteDocument(context: StoreContext, request: ChangeRequest): Promise<true> {
  return audited(
    context,
    'document_delete',
    () => request,
    () => {
      let seenVersion = request.expectedVersion || null;
      return writeUnderLock(
        context,
        () => locateFile(context, request),
        ({ row, ...location }) => {
          const { target } = location;
          assertVersion(target, seenVersion);
          withBackup(context, location, row, () => {
            // Don't delete the file if it has changed since it was backed up.
            assertVersion(target, seenVersion);
            unlinkSync(target);
          });
          fsyncDirectory(path.dirname(target));
          forgetRemovedFile(context, row.id);
          return true;
        },
        {
          prepare({ target }, running) {
            seenVersion ??= versionAt(target);
            return running.copyForBackup(target);
          },
        },
      );
    },
  );
}

/** Copies the document to a place that the user chose, replacing what is there. */
export function exportDocumentToPath(
  context: StoreContext,
  { destinationPath, ...request }: FileRequest & { readonly destinationPath: string },
): true {
  return audited(
    context,
    'document_export',
    () => request,
    () => {
      const { target } = locateFile(context, request);
      const destination = path.resolve(destinationPath);
      // If the user chose the document itself, don't write it again: the page would no longer know its version.
      if (versionAt(destination) !== versionAt(target)) {
        writeFileAtomically(destination, readFileSync(target), { mode: statSync(target).mode });
      }
      return true;
    },
  );
}

/** Returns the absolute path of an indexed file, to be opened or shown by other programs. */
export function resolveDocumentPathForSystemOpen(context: StoreContext, request: FileRequest): string {
  return resolveForSystemOpen(context, request, () => locateFile(context, request));
}

/** Returns the absolute path of any file in the workspace's folder, indexed or not. */
export function resolveWorkspacePathForSystemOpen(context: StoreContext, request: PathRequest): string {
  return resolveForSystemOpen(context, request, () => locatePath(context, request, { mustExist: true }));
}

function resolveForSystemOpen(
  context: StoreContext,
  request: WorkspaceRequest,
  locate: () => FileLocation,
): string {
  return audited(
    context,
    'document_open_system',
    () => request,
    () => {
      const { target } = locate();
      if (!statSync(target).isFile()) throw storeError('FILE_NOT_FOUND');
      return target;
    },
  );
}

export function resolveWorkspaceRootForSystemOpen(context: StoreContext, request: WorkspaceRequest): string {
  return audited(
    context,
    'workspace_open_system',
    () => request,
    () => requireWorkspace(context, request).root,
  );
}
