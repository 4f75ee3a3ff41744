// Lists the files of a local workspace for the agent. Only workspaces of the user who is signed in can be listed.
import { isFilled } from '#shared/simpleValues.ts';
import type { PublicFile } from '#shared/workspaceRecords.ts';
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import { isStoreError } from '../../localWorkspace/store/errors.ts';
import { extensionOf } from '../../localWorkspace/store/fileKinds.ts';
import { ATTACHMENT_SESSION_ID_PATTERN } from '../../localWorkspace/store/inputChecks.ts';
import { MAX_LISTED_FILES } from '../../localWorkspace/store/listings.ts';
import {
  createNameSearch,
  createOwnNameSearch,
  listFilesWithNames,
  type NamedFile,
} from '../resourceContext/index.ts';

export interface WorkspaceFileListRow extends NamedFile {
  readonly fileId: string;
  readonly extension: string;
  readonly sizeBytes: number;
  readonly updatedAtRaw: string;
  /**
   * The name that the agent gave the file in the asking session. Null if the agent has written the file in another
   * session. Undefined if the file isn't the agent's.
   */
  readonly nameByAgent?: string | null;
}

export interface WorkspaceFileListSource {
  /**
   * Lists the files of the workspace. With `sessionId`, adds the files that are attached to this session. With `name`,
   * returns only files whose names match. With `askingSessionId`, adds `nameByAgent` to the rows and also
   * searches these names. `updatedAtRaw` is then the time at which the file was changed, and not when the host noticed it.
   */
  listFiles(request: {
    readonly workspaceId: string;
    readonly sessionId?: string;
    readonly askingSessionId?: string;
    readonly name?: string;
  }): Promise<
    | {
        readonly ok: true;
        readonly rows: readonly WorkspaceFileListRow[];
        /** True if there may be more files to list than `rows` contains. */
        readonly truncated: boolean;
      }
    | { readonly ok: false; readonly reason: 'workspace-not-found' | 'forbidden' | 'store-unavailable' }
  >;
}

/** Returns null while the local workspace isn't ready. */
export async function createDefaultWorkspaceFileListSource(): Promise<WorkspaceFileListSource | null> {
  const access = getLocalWorkspaceAccess();
  if (access === null) return null;
  const { store } = access;
  return {
    async listFiles({ workspaceId, sessionId = '', askingSessionId, name }) {
      try {
        const workspace = { ownerScope: access.ownerScope(), workspaceId };
        const listing = listFilesWithNames(store, workspace);
        const { nameForModelOf } = listing;
        const namesByAgent = askingSessionId
          ? store.listNamesByAgent({ ...workspace, sessionId: askingSessionId })
          : new Map<string, null>();
        const matchesName = name === undefined ? () => true : createNameSearch(name, nameForModelOf);
        const isWanted: typeof matchesName = (file) => {
          const nameByAgent = namesByAgent.get(file.id);
          return matchesName(file) || (isFilled(nameByAgent) && matchesName({ ...file, name: nameByAgent }));
        };
        const shouldSearchStore = name !== undefined && listing.hasMoreFiles;
        const files = shouldSearchStore
          ? await store.findFilesByName({
              ...workspace,
              isWanted,
              isPreferred: createOwnNameSearch(name),
              limit: MAX_LISTED_FILES,
            })
          : listing.files.filter(isWanted);
        // Another user may have signed in during the search.
        if (access.ownerScope() !== workspace.ownerScope) return { ok: false, reason: 'forbidden' };
        const attachments = ATTACHMENT_SESSION_ID_PATTERN.test(sessionId.trim())
          ? store.listSessionAttachments({ ...workspace, sessionId: sessionId.trim() })
          : [];
        const listedFiles = [...files, ...attachments.filter(isWanted)];
        const changeTimes = askingSessionId
          ? store.listChangeTimes({ ...workspace, fileIds: listedFiles.map(({ id }) => id) })
          : new Map<string, string>();
        return {
          ok: true,
          rows: listedFiles.map((file) => ({
            ...toListRow(file),
            updatedAtRaw: changeTimes.get(file.id) ?? file.updated_at,
            ...nameForModelOf(file),
            nameByAgent: namesByAgent.get(file.id),
          })),
          truncated: shouldSearchStore ? files.length === MAX_LISTED_FILES : listing.hasMoreFiles,
        };
      } catch (error) {
        if (isStoreError(error, 'WORKSPACE_NOT_FOUND')) return { ok: false, reason: 'workspace-not-found' };
        const isForbidden =
          isStoreError(error, 'PATH_OUTSIDE_WORKSPACE') || isStoreError(error, 'SYMLINK_BLOCKED');
        return { ok: false, reason: isForbidden ? 'forbidden' : 'store-unavailable' };
      }
    },
  };
}

function toListRow({ id, name, relative_path, size }: PublicFile) {
  const extension = extensionOf(relative_path).slice(1);
  return { fileId: id, name, extension, sizeBytes: size };
}
