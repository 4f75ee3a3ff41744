// Gives prompts and tools access to the files in the local workspace. Errors of the store aren't thrown, but returned
// as one of a few reasons.
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import type { PublicFile } from '#shared/workspaceRecords.ts';
import type { WorkspaceFileRef } from '#shared/workspaceResourceRef.ts';
import { errorText } from '../../../common/errorText.ts';
import { getLocalWorkspaceAccess, type LocalWorkspaceAccess } from '../../../localWorkspace/access.ts';
import {
  isStoreError,
  type LocalWorkspaceErrorCode,
  storeError,
} from '../../../localWorkspace/store/errors.ts';
import { extensionOf } from '../../../localWorkspace/store/fileKinds.ts';
import type { WorkspaceRequest } from '../../../localWorkspace/store/records.ts';
import { type createNameDistinguisher, listFilesWithNames, type NamedFile } from '../fileNames.ts';

export interface WorkspaceFileEntry extends WorkspaceFileRef, NamedFile {
  /** In lower case, without the dot. Empty if the name has no extension. */
  readonly extension: string;
  /** SHA-256 in hex. */
  readonly contentHash: string;
  readonly sizeBytes: number;
  readonly mediaType: string;
  readonly canReadText: boolean;
}

/**
 * Each entry has a reason and the store's error code for which it is returned. If a message contains several codes, the
 * first entry counts. For all other errors, see `OTHER_ERROR`.
 */
const STORE_ERRORS = [
  ['workspace-not-found', 'WORKSPACE_NOT_FOUND'],
  ['file-not-found', 'FILE_NOT_FOUND'],
  ['unsupported', 'FORMAT_UNSUPPORTED'],
  ['too-large', 'FILE_TOO_LARGE'],
  ['forbidden', 'PATH_OUTSIDE_WORKSPACE'],
  ['forbidden', 'SYMLINK_BLOCKED'],
] as const satisfies (readonly [string, LocalWorkspaceErrorCode])[];
/** The reason for all other errors, for example if nobody is signed in. */
const OTHER_ERROR = ['store-unavailable'] as const;
/** Errors that mean that a file has changed: it is missing, or another program is writing it. */
const CODES_OF_CHANGED_FILE = ['FILE_NOT_FOUND', 'VERSION_CONFLICT'] as const;

export type WorkspaceStoreFailure = (typeof STORE_ERRORS)[number][0] | (typeof OTHER_ERROR)[0];
type StoreResult<T> = Promise<
  ({ readonly ok: true } & T) | { readonly ok: false; readonly reason: WorkspaceStoreFailure }
>;

interface TextPageRequest extends WorkspaceFileRef {
  /** `offset` and `length` are measured in UTF-16 code units. */
  readonly offset: number;
  readonly length: number;
}

export interface WorkspaceResourceStoreAdapter {
  lookupFile(file: WorkspaceFileRef): StoreResult<{ readonly entry: WorkspaceFileEntry }>;
  readTextPage(page: TextPageRequest): StoreResult<{ readonly content: string; readonly hasMore: boolean }>;
  /** Missing if the store can read only text files. */
  readBinaryFile?(file: WorkspaceFileRef): StoreResult<{ readonly bytes: Uint8Array }>;
  /**
   * Returns true if the file on the disk is missing or has another hash. Returns false if the file can't be read: the
   * reason is returned when its text is requested.
   */
  isChanged(file: WorkspaceFileRef, contentHash: string): Promise<boolean>;
}

/** The adapter for the host's own store, which has all functions. */
type CompleteStoreAdapter = Required<WorkspaceResourceStoreAdapter>;

/** Returns null while the local workspace isn't ready. */
export async function createDefaultWorkspaceResourceStoreAdapter(): Promise<CompleteStoreAdapter | null> {
  const access = getLocalWorkspaceAccess();
  return access && createWorkspaceResourceStoreAdapter(access);
}

/**
 * Create a new adapter for each prompt or tool call. An adapter loads the list of file names only once, to distinguish
 * files with the same name. Each operation runs for the user who is signed in at that moment.
 */
export function createWorkspaceResourceStoreAdapter({
  store,
  ownerScope,
}: Pick<LocalWorkspaceAccess, 'store' | 'ownerScope'>): CompleteStoreAdapter {
  const distinguisherByWorkspace = new Map<string, ReturnType<typeof createNameDistinguisher>>();

  /** Throws if the workspace belongs to another user. */
  function loadNameDistinguisher(workspace: WorkspaceRequest): ReturnType<typeof createNameDistinguisher> {
    const key = `${workspace.workspaceId} ${workspace.ownerScope}`;
    const distinguisher =
      distinguisherByWorkspace.get(key) ?? listFilesWithNames(store, workspace).nameForModelOf;
    distinguisherByWorkspace.set(key, distinguisher);
    return distinguisher;
  }

  return {
    lookupFile: ({ workspaceId, fileId }) =>
      runStoreOperation(() => {
        const workspace = { ownerScope: ownerScope(), workspaceId };
        const nameForModelOf = loadNameDistinguisher(workspace);
        const file = store.findFileRowById({ ...workspace, fileId });
        if (file === null) throw storeError('FILE_NOT_FOUND');
        return { entry: { ...createEntry(file, workspaceId), ...nameForModelOf(file) } };
      }),
    readTextPage: ({ workspaceId, fileId, offset, length }) =>
      runStoreOperation(() => {
        const page = { ownerScope: ownerScope(), workspaceId, fileId, offset, length };
        const { content = '', has_more } = store.readDocumentById(page);
        return { content, hasMore: has_more === true };
      }),
    readBinaryFile: ({ workspaceId, fileId }) =>
      runStoreOperation(() => {
        const { bytes } = store.readBinaryDocumentById({ ownerScope: ownerScope(), workspaceId, fileId });
        if (!(bytes instanceof Uint8Array)) throw new Error('no bytes');
        return { bytes };
      }),
    async isChanged({ workspaceId, fileId }, contentHash) {
      // Lets other work run before the check, not after it. So the file that is read next is the one that was checked.
      await nextTurnOfLoop();
      try {
        return !(await store.matchesContentHash({
          ownerScope: ownerScope(),
          workspaceId,
          fileId,
          contentHash,
        }));
      } catch (error) {
        return CODES_OF_CHANGED_FILE.some((code) => isStoreError(error, code));
      }
    },
  };
}

/** Returns the entry with the name by which the model knows the file. */
export const withNameForModel = (entry: WorkspaceFileEntry): WorkspaceFileEntry => ({
  ...entry,
  name: entry.nameForModel ?? entry.name,
});

/**
 * Runs an operation of the store, and returns a reason if it throws. The store blocks the process while it reads a
 * file, so other work gets its turn afterwards.
 */
async function runStoreOperation<T>(operation: () => T): StoreResult<T> {
  try {
    return { ok: true, ...operation() };
  } catch (error) {
    const message = errorText(error);
    const [reason] = STORE_ERRORS.find(([, code]) => message.includes(code)) ?? OTHER_ERROR;
    return { ok: false, reason };
  } finally {
    await nextTurnOfLoop();
  }
}

/** Fills in default values for fields that the store has left out. */
function createEntry(row: Partial<PublicFile>, workspaceId: string): WorkspaceFileEntry {
  const { id = '', workspace_id = workspaceId, name = '', relative_path = name, capability } = row;
  return {
    fileId: id,
    workspaceId: workspace_id,
    name,
    extension: extensionOf(relative_path).slice(1),
    contentHash: row.content_hash ?? '',
    sizeBytes: row.size ?? 0,
    mediaType: capability?.mime_type ?? 'text/plain;charset=utf-8',
    canReadText: capability?.can_read_text === true,
  };
}
