// The reader through which prompts and tools get at the user's files in the local workspace. Whatever its store
// throws becomes one of a few reasons, so no operation ever fails by exception.
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import type { PublicFile } from '../../../../src/services/dsh/workspaceRecords.ts';
import type { WorkspaceFileRef } from '../../../../src/services/dsh/workspaceResourceRef.ts';
import { errorText } from '../../../common/errorText.ts';
import { getLocalWorkspaceAccess, type LocalWorkspaceAccess } from '../../../localWorkspace/access.ts';
import {
  isStoreError,
  type LocalWorkspaceErrorCode,
  storeError,
} from '../../../localWorkspace/store/errors.ts';
import { extensionOf } from '../../../localWorkspace/store/file-kinds.ts';
import type { WorkspaceRequest } from '../../../localWorkspace/store/records.ts';
import { type createNameDistinguisher, listFilesWithNames, type NamedFile } from '../fileNames.ts';

export interface WorkspaceFileEntry extends WorkspaceFileRef, NamedFile {
  /** In lower case, without the dot; empty when the name has none. */
  readonly extension: string;
  /** SHA-256 in hex. */
  readonly contentHash: string;
  readonly sizeBytes: number;
  readonly mediaType: string;
  readonly canReadText: boolean;
}

/** Each reason with what the store's error says; the first that fits counts. */
const STORE_ERRORS = [
  ['workspace-not-found', 'WORKSPACE_NOT_FOUND'],
  ['file-not-found', 'FILE_NOT_FOUND'],
  ['unsupported', 'FORMAT_UNSUPPORTED'],
  ['too-large', 'FILE_TOO_LARGE'],
  ['forbidden', 'PATH_OUTSIDE_WORKSPACE'],
  ['forbidden', 'SYMLINK_BLOCKED'],
] as const satisfies (readonly [string, LocalWorkspaceErrorCode])[];
/** Any other error, as when nobody is signed in. */
const OTHER_ERROR = ['store-unavailable'] as const;
/** What a look at a changed file may fail with: it is gone, or is being written. */
const CODES_OF_CHANGED_FILE = ['FILE_NOT_FOUND', 'VERSION_CONFLICT'] as const;

export type WorkspaceStoreFailure = (typeof STORE_ERRORS)[number][0] | (typeof OTHER_ERROR)[0];
type StoreResult<T> = Promise<
  ({ readonly ok: true } & T) | { readonly ok: false; readonly reason: WorkspaceStoreFailure }
>;

interface TextPageRequest extends WorkspaceFileRef {
  /** In UTF-16 code units, like the length. */
  readonly offset: number;
  readonly length: number;
}

export interface WorkspaceResourceStoreAdapter {
  lookupFile(file: WorkspaceFileRef): StoreResult<{ readonly entry: WorkspaceFileEntry }>;
  readTextPage(page: TextPageRequest): StoreResult<{ readonly content: string; readonly hasMore: boolean }>;
  /** Absent where the store hands out texts only. */
  readBinaryFile?(file: WorkspaceFileRef): StoreResult<{ readonly bytes: Uint8Array }>;
  /** Whether the file on the disk is gone or has another hash. False where it can't be read: reading it tells why. */
  isChanged(file: WorkspaceFileRef, contentHash: string): Promise<boolean>;
}

/** The adapter over the host's own store. */
type WorkspaceStoreAdapter = Required<WorkspaceResourceStoreAdapter>;

/** Null while the local workspace is not ready. */
export async function createDefaultWorkspaceResourceStoreAdapter(): Promise<WorkspaceStoreAdapter | null> {
  const access = getLocalWorkspaceAccess();
  return access && createWorkspaceResourceStoreAdapter(access);
}

/**
 * Each operation is done for whoever is signed in at that moment. Made anew for each call: all files that are looked up in
 * it are compared with one list of their namesakes.
 */
export function createWorkspaceResourceStoreAdapter({
  store,
  ownerScope,
}: Pick<LocalWorkspaceAccess, 'store' | 'ownerScope'>): WorkspaceStoreAdapter {
  const namesByWorkspace = new Map<string, ReturnType<typeof createNameDistinguisher>>();

  /** Fails for a foreign workspace. */
  function namesOfWorkspace(workspace: WorkspaceRequest): ReturnType<typeof createNameDistinguisher> {
    const key = `${workspace.workspaceId} ${workspace.ownerScope}`;
    const names = namesByWorkspace.get(key) ?? listFilesWithNames(store, workspace).namesOf;
    namesByWorkspace.set(key, names);
    return names;
  }

  return {
    lookupFile: ({ workspaceId, fileId }) =>
      runStoreOperation(() => {
        const workspace = { ownerScope: ownerScope(), workspaceId };
        const namesOf = namesOfWorkspace(workspace);
        const file = store.findFileRowById({ ...workspace, fileId });
        if (file === null) throw storeError('FILE_NOT_FOUND');
        return { entry: { ...createEntry(file, workspaceId), ...namesOf(file) } };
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
      // Before and not after: what is read next is what was looked at.
      await nextTurnOfLoop();
      try {
        return !(await store.hasContent({ ownerScope: ownerScope(), workspaceId, fileId, contentHash }));
      } catch (error) {
        return CODES_OF_CHANGED_FILE.some((code) => isStoreError(error, code));
      }
    },
  };
}

/** For what is read for the model. */
export const useNameForModel = (entry: WorkspaceFileEntry): WorkspaceFileEntry => ({
  ...entry,
  name: entry.nameForModel ?? entry.name,
});

/** The store reads a whole file at once, even for a page of it. After that everything else takes its turn. */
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

/** A store may leave out what it doesn't know of a file. */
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
