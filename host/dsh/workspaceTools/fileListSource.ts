// Where the agent's lists of files come from: the local workspace, for whoever is signed in at that moment.
import { getLocalWorkspaceAccess } from '../../localWorkspace/access.ts';
import { isStoreError } from '../../localWorkspace/store/errors.ts';
import { ATTACHMENT_SESSION_ID_PATTERN } from '../../localWorkspace/store/input.ts';
import { type PublicFile, USER_FILE_AREAS } from '../../localWorkspace/store/records.ts';
import { tellApart } from '../resourceContext/index.ts';

/** For each area. */
const LIST_ENUMERATE_LIMIT = 500;

export interface WorkspaceFileListRow {
  readonly fileId: string;
  readonly name: string;
  /** The name by which the model knows the file, where that is another one. */
  readonly toldName?: string;
  readonly extension: string;
  readonly sizeBytes: number;
  readonly updatedAtRaw: string;
}

export interface WorkspaceFileListSource {
  /** With a session, its attachments come last. Where a name is looked for, every file that holds it is among them. */
  listFiles(request: {
    readonly workspaceId: string;
    readonly sessionId?: string;
    readonly name?: string;
  }): Promise<
    | {
        readonly ok: true;
        readonly rows: readonly WorkspaceFileListRow[];
        /** Whether there may be more files than these. */
        readonly truncated: boolean;
      }
    | { readonly ok: false; readonly reason: 'workspace-not-found' | 'forbidden' | 'store-unavailable' }
  >;
}

/** Null while the local workspace is not ready. */
export async function createDefaultWorkspaceFileListSource(): Promise<WorkspaceFileListSource | null> {
  const access = getLocalWorkspaceAccess();
  if (access === null) return null;
  const { store } = access;
  return {
    async listFiles({ workspaceId, sessionId = '', name }) {
      try {
        const workspace = { ownerScope: access.ownerScope(), workspaceId };
        const areas = USER_FILE_AREAS.map((area) =>
          store.listFiles({ ...workspace, area, limit: LIST_ENUMERATE_LIMIT }),
        );
        const newest = areas.flat();
        const isWhole = areas.every((files) => files.length < LIST_ENUMERATE_LIMIT);
        const looksFurther = name !== undefined && !isWhole;
        const named = looksFurther
          ? await store.findFilesByName({ ...workspace, text: name, limit: LIST_ENUMERATE_LIMIT })
          : [];
        // Somebody else may have signed in meanwhile.
        if (access.ownerScope() !== workspace.ownerScope) return { ok: false, reason: 'forbidden' };
        const listed = new Set(newest.map(({ id }) => id));
        const files = [...newest, ...named.filter(({ id }) => !listed.has(id))];
        const attachments = ATTACHMENT_SESSION_ID_PATTERN.test(sessionId.trim())
          ? store.listSessionAttachments({ ...workspace, sessionId: sessionId.trim() })
          : [];
        const namesOf = tellApart(files);
        return {
          ok: true,
          rows: [...files, ...attachments].map((file) => ({
            ...listRow(file),
            ...namesOf(file),
          })),
          truncated: looksFurther ? named.length === LIST_ENUMERATE_LIMIT : !isWhole,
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

function listRow({ id, name, size, capability, updated_at }: PublicFile): WorkspaceFileListRow {
  return { fileId: id, name, extension: capability.file_ext, sizeBytes: size, updatedAtRaw: updated_at };
}
