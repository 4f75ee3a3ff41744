// Puts a document that was made for the user into his workspace, at the top of its folder. No file that is there is
// touched: a taken name gets a number.
import { hash } from 'node:crypto';
import { type PublicFile, USER_FILE_AREAS } from '../../../src/services/dsh/workspaceRecords.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { LinkedWorkspaceStore } from '../../localWorkspace/linked-workspace-store.ts';
import { isStoreError, storeError } from '../../localWorkspace/store/errors.ts';
import { numberedNames, toValidFileName } from '../../localWorkspace/store/file-names.ts';
import type { WorkspaceRequest } from '../../localWorkspace/store/records.ts';

export interface DocumentToSave {
  readonly ownerScope: string;
  readonly workspaceId: string;
  readonly name: string;
  readonly bytes: Uint8Array;
  /** Whether a file of the same name and content will do. */
  readonly mayReuse?: boolean;
}

export interface SavedDocument {
  readonly fileId: string;
  readonly fileName: string;
  /** True when the file was there already. */
  readonly reused: boolean;
}

/** Fails where the document can't be written. */
export async function saveDocument(document: DocumentToSave): Promise<SavedDocument> {
  const { ownerScope, workspaceId, bytes, mayReuse = false } = document;
  const name = toValidFileName(document.name);
  const store = getLocalWorkspaceAccess()?.store;
  if (!store) throw storeError('WORKSPACE_UNAVAILABLE');
  const workspace = { ownerScope, workspaceId };

  const listedFiles = listFiles(store, workspace);
  const namesakes = listedFiles
    .filter((file) => file.name === name)
    .map(({ id }) => ({ id, contentHash: contentHashOf(store, { ...workspace, fileId: id }) }));
  const contentHash = hash('sha256', bytes);
  const sameFile = namesakes.find((file) => file.contentHash === contentHash);
  if (mayReuse && sameFile) return { fileId: sameFile.id, fileName: name, reused: true };

  const takenNames = new Set(listedFiles.map((file) => file.name));
  // The files of that name are gone, and only the list doesn't know yet.
  if (namesakes.every((file) => file.contentHash === null)) takenNames.delete(name);
  for (const fileName of [name, ...numberedNames(name)]) {
    if (takenNames.has(fileName)) continue;
    try {
      const { file_id: fileId } = await store.createBinaryDocument({
        ...workspace,
        relativePath: fileName,
        bytes,
        expectedAbsent: true,
        area: 'output_file',
      });
      return { fileId, fileName, reused: false };
    } catch (error) {
      // The list holds only the newest files, and none that came a moment ago.
      if (!isStoreError(error, 'VERSION_CONFLICT')) throw error;
    }
  }
  throw storeError('FILE_NAME_CONFLICT');
}

function listFiles(store: LinkedWorkspaceStore, workspace: WorkspaceRequest): PublicFile[] {
  return USER_FILE_AREAS.flatMap((area) => {
    try {
      return store.listFiles({ ...workspace, area });
    } catch {
      return [];
    }
  });
}

/** Read anew, null where there is nothing: the user may have deleted or changed a listed file in another program. */
function contentHashOf(
  store: LinkedWorkspaceStore,
  file: WorkspaceRequest & { readonly fileId: string },
): string | null {
  try {
    return hash('sha256', store.readFileBytesById(file).bytes);
  } catch {
    return null;
  }
}
