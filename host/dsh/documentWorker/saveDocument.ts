// Saves a new document at the top of the workspace's folder. Never replaces an existing file: if the name is taken, a
// number is added.
import { hash } from 'node:crypto';
import { type PublicFile, USER_FILE_AREAS } from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import type { LinkedWorkspaceStore } from '../../localWorkspace/linked-workspace-store.ts';
import { isStoreError, storeError } from '../../localWorkspace/store/errors.ts';
import { numberedNames, toValidFileName } from '../../localWorkspace/store/fileNames.ts';
import type { WorkspaceRequest } from '../../localWorkspace/store/records.ts';
import { askingSessionOf } from '../tools/toolServices.ts';

export interface DocumentToSave {
  readonly ownerScope: string;
  readonly workspaceId: string;
  /** The session whose agent has written the document. Absent if the document is only the user's file in another format. */
  readonly sessionId?: string;
  readonly name: string;
  readonly bytes: Uint8Array;
  /** If true, an existing file with the same name and content is used instead of saving another. */
  readonly mayReuse?: boolean;
}

export interface SavedDocument {
  readonly fileId: string;
  readonly fileName: string;
  /** True if an existing file was used and nothing was written. */
  readonly reused: boolean;
}

/** Throws if the document can't be saved. */
export async function saveAsNewFile(document: DocumentToSave): Promise<SavedDocument> {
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
  const recordAuthor = (fileId: string) => {
    if (document.sessionId === undefined) return;
    const sessionId = askingSessionOf(document.sessionId);
    try {
      store.recordFileByAgent({ ...workspace, sessionId, fileId, nameByAgent: name });
    } catch (error) {
      // The document is already saved, so this isn't a failure.
      console.warn(`[local-workspace] author of a document not recorded: ${errorText(error)}`);
    }
  };
  if (mayReuse && sameFile) {
    recordAuthor(sameFile.id);
    return { fileId: sameFile.id, fileName: name, reused: true };
  }

  const takenNames = new Set(listedFiles.map((file) => file.name));
  // If none of the listed files with this name can be read, they were probably deleted. So try the name: if it is taken
  // after all, the next name is tried.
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
      recordAuthor(fileId);
      return { fileId, fileName, reused: false };
    } catch (error) {
      // The name is taken by a file that isn't listed. The list contains only the newest files, and may lack a file
      // that was just created.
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

/**
 * Returns the hash of the file's current content, or null if the file can't be read. The list may be outdated, because
 * the user can change or delete files in other programs.
 */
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
