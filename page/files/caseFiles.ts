// The files of one workspace: lists, imports, reads and writes them, and restores earlier versions.
import { signal } from '@preact/signals';
import {
  type PublicFile as CaseFile,
  type FileBytesContent as FileContent,
  type BackupWithPath as FileVersion,
  type WorkspaceTreeLevel as Folder,
  type WorkspaceTreeEntry as FolderEntry,
  MAX_CASE_FILE_BYTES,
  USER_FILE_AREAS,
} from '#shared/workspaceRecords.ts';
import { isCausedBy, wordsForWorkspaceFailure } from '../common/errorTexts.ts';
import { pause } from '../common/pause.ts';
import { cacheKeyOf, cachePlaceOf } from '../conversation/cacheKeys.ts';
import { askCache, askWorkspace, hollarvineDesktop } from '../host.ts';
import { hashOf } from './contentHash.ts';
import { type DroppedItem, processDroppedFiles } from './droppedFiles.ts';
import { type CountedTrigram, OwnWords } from './ownWords.ts';
import { rememberUserVersion } from './userVersions.ts';

export type { CaseFile, FileContent, FileVersion, Folder, FolderEntry };

/** At most this many files of each area are listed. */
const MAX_LISTED = 500;
const MAX_VERSIONS = 500;
/** During a long scan, the files found so far are listed after this time. Each following interval is twice as long. */
const FIRST_REFRESH_MS = 1000;

export type CaseFiles = ReturnType<typeof createCaseFiles>;

/** `abortSignal` is aborted when the user leaves the case. After that, no more scans of the folder are started. */
export function createCaseFiles(workspaceId: string, abortSignal?: AbortSignal) {
  const listVersions = (fileId?: string) =>
    askWorkspace('listDocumentBackups', { workspaceId, fileId, limit: MAX_VERSIONS });
  /** Lists the entries of one folder, with subfolders first. */
  const listFolder = (relativePath: string) => askWorkspace('treeList', { workspaceId, relativePath });
  /** The file that was added or changed last comes first. */
  const listed = signal<readonly CaseFile[]>([]);
  /** Empty if all files are listed. Otherwise, files that haven't changed since this time may be missing. */
  const listedSince = signal('');
  /** How many files the last scan has found, or 0 if this isn't known. */
  const count = signal(0);
  /** True while the first scan of the folder is running, if it takes long. */
  const isCounting = signal(false);
  let wasScanned = false;
  let scanning: Promise<void> | null = null;
  let isOutdated = false;

  async function refresh(): Promise<void> {
    const lists = await Promise.all(
      USER_FILE_AREAS.map((area) => askWorkspace('listFiles', { workspaceId, area, limit: MAX_LISTED })),
    );
    const fullLists = lists.filter(({ length }) => length === MAX_LISTED);
    listedSince.value =
      fullLists
        .map((files) => files.at(-1)!.updated_at)
        .sort()
        .at(-1) ?? '';
    listed.value = lists.flat().sort((a, b) => b.updated_at.localeCompare(a.updated_at));
  }

  async function scanUntilCurrent(): Promise<void> {
    try {
      while (isOutdated && !abortSignal?.aborted) {
        isOutdated = false;
        await scan();
      }
    } finally {
      scanning = null;
      isCounting.value = false;
    }
  }

  async function scan(): Promise<void> {
    // The scan fails if a file can't be read. The other files are still listed, but their number isn't known.
    const scannedCount = askWorkspace('scan', { workspaceId }).then(
      ({ scanned }) => scanned,
      () => 0,
    );
    for (let ms = FIRST_REFRESH_MS; (await Promise.race([scannedCount, pause(ms)])) === undefined; ms *= 2) {
      if (abortSignal?.aborted) return;
      isCounting.value = !wasScanned;
      await refresh();
      // Stop waiting if something has changed meanwhile. If the host is only waiting for a download of a file, a new
      // request makes it look at the other files first.
      if (isOutdated) return;
    }
    if (abortSignal?.aborted) return;
    wasScanned = true;
    count.value = await scannedCount;
    await refresh();
  }

  async function importFile(file: File): Promise<void> {
    // A dropped file that isn't on the disk has no path, so its content is passed instead.
    const path = hollarvineDesktop.localWorkspace.getPathForFile(file);
    if (path) await askWorkspace('importFiles', { workspaceId, sourcePaths: [path] });
    else await askWorkspace('importFileBytes', { workspaceId, ...(await readDroppedFile(file)) });
  }

  /** The cache entry for the words that the user has added to the file with his last save (see `OwnWords`). */
  const ownWordsEntry = (fileId: string) => ({
    ...cachePlaceOf(workspaceId),
    cacheKey: cacheKeyOf('words', fileId),
  });

  const removeVersion = (backupId: string) => askWorkspace('deleteDocumentBackup', { workspaceId, backupId });
  function restore(
    fileId: string,
    backupId: string,
    options: { expectedVersion?: string; conflict?: string },
  ) {
    const restoring = askWorkspace('restoreDocumentBackup', { workspaceId, fileId, backupId, ...options });
    rememberUserVersion(restoring);
    return restoring.finally(refresh);
  }
  /** Restores a version as a new file. It gets the name that the file had then, or a similar one if that is taken. */
  const restoreAsCopy = (fileId: string, backupId: string) =>
    restore(fileId, backupId, { conflict: 'auto_rename' });

  return {
    workspaceId,
    listed,
    listedSince,
    count,
    isCounting,
    refresh,
    /** Finds a file by its id, or else by its path: a file that was missing for a moment may get a new id. */
    find: ({ id, relative_path: path }: { readonly id: string; readonly relative_path?: string }) =>
      listed.value.find((file) => file.id === id) ??
      listed.value.find(({ relative_path }) => relative_path === path),
    /** Looks for changes in the folder, and updates the list. */
    rescan(): Promise<void> {
      isOutdated = true;
      scanning ??= scanUntilCurrent();
      return scanning;
    },
    /** Waits for the running scan. Before its end, the list may lack a moved file, or still contain a deleted one. */
    waitForScan: (): Promise<void> => scanning ?? Promise.resolve(),
    listFolder,

    /** Lets the user choose files to import. The host stops at the first file that it refuses, without naming it. */
    async importChosenFiles(): Promise<void> {
      try {
        await askWorkspace('importFiles', { workspaceId });
      } catch (error) {
        throw new Error(`${(error as Error).message}。它和排在后面的都没有导入，拖进列表可以逐份导入`);
      } finally {
        await refresh();
      }
    },
    importDroppedFiles: (files: readonly DroppedItem[]) =>
      processDroppedFiles(workspaceId, files, importFile).finally(refresh),
    /**
     * Creates a text file at the path. If the name is taken, the new file gets a number. If the folder no longer
     * exists, the file is created in the workspace's main folder.
     */
    async create(path: string, content: string): Promise<CaseFile> {
      const name = path.slice(path.lastIndexOf('/') + 1);
      const wantedFolder = path.slice(0, -name.length - 1);
      const { relative_path: folder, entries } = await listFolder(wantedFolder).catch(() => listFolder(''));
      const taken = new Set(entries.map((entry) => entry.name));
      for (;;) {
        const free = freeName(name, taken);
        const relativePath = folder ? `${folder}/${free}` : free;
        const request = { workspaceId, relativePath, content, area: 'my_file' } as const;
        const created = await askWorkspace('createDocument', request).catch((error) => {
          // The host doesn't list all files of a large folder, so the name may be taken although it seemed free.
          if (!isCausedBy(error, 'VERSION_CONFLICT')) throw error;
          taken.add(free);
        });
        if (created) return refresh().then(() => listed.value.find(({ id }) => id === created.file_id)!);
      }
    },

    /** Imports a file that was dropped into a conversation. It belongs only to this conversation. */
    async attachToSession(sessionId: string, file: File) {
      const sourcePath = hollarvineDesktop.localWorkspace.getPathForFile(file);
      const source = sourcePath ? { name: file.name, sourcePath } : await readDroppedFile(file);
      return askWorkspace('importSessionAttachment', { workspaceId, sessionId, ...source });
    },
    listAttachments: (sessionId: string) =>
      askWorkspace('listSessionAttachments', { workspaceId, sessionId }),
    deleteAttachment: (sessionId: string, fileId: string) =>
      askWorkspace('removeSessionAttachment', { workspaceId, sessionId, fileId }),
    moveAttachmentToWorkspace: (sessionId: string, fileId: string) =>
      askWorkspace('moveSessionAttachmentToMyFile', { workspaceId, sessionId, fileId }).finally(refresh),

    read: (fileId: string) => askWorkspace('readFileBytesById', { workspaceId, fileId }),
    /** Writes the text, and returns the new version of the file. */
    async write(fileId: string, content: string, expectedVersion: string): Promise<string> {
      const writing = askWorkspace('updateDocumentById', { workspaceId, fileId, content, expectedVersion });
      const hashing = writing.then(() => hashOf(new TextEncoder().encode(content)));
      rememberUserVersion(
        hashing.then((content_hash) => ({ id: fileId, workspace_id: workspaceId, content_hash })),
      );
      const { version } = await writing;
      await refresh();
      return version;
    },
    async readOwnWords(fileId: string): Promise<OwnWords> {
      const storedGroups = await askCache('read', ownWordsEntry(fileId)).catch(() => null);
      return new OwnWords((storedGroups as readonly CountedTrigram[] | null) ?? []);
    },
    keepOwnWords: (fileId: string, words: OwnWords) =>
      void askCache('write', { ...ownWordsEntry(fileId), payload: words.toStored() }).catch(() => {}),
    rename: (fileId: string, name: string) =>
      askWorkspace('renameDocument', { workspaceId, fileId, name }).finally(refresh),
    openInSystem: (fileId: string) => askWorkspace('openDocument', { workspaceId, fileId }),
    showInFolder: (fileId: string) => askWorkspace('showItemInFolder', { workspaceId, fileId }),
    /** Opens a file by its path, because the ids of files that aren't listed are unknown. */
    openPathInSystem: (relativePath: string) =>
      askWorkspace('openPathInSystem', { workspaceId, relativePath }),
    /** Lets the user choose where to save a copy. Returns false if he cancels. */
    saveCopy: (fileId: string) => askWorkspace('exportDocument', { workspaceId, fileId }),

    listVersions,
    restore: (fileId: string, backupId: string, expectedVersion?: string) =>
      restore(fileId, backupId, { expectedVersion }),
    restoreAsCopy,
    removeVersion,

    remove: (fileId: string) => askWorkspace('deleteDocument', { workspaceId, fileId }).finally(refresh),
    /** Returns the last stored version of each deleted file, the newest version first. */
    async listDeleted(): Promise<FileVersion[]> {
      const listedIds = new Set(listed.value.map(({ id }) => id));
      const lastVersionByFile = new Map<string, FileVersion>();
      for (const version of await listVersions())
        if (!lastVersionByFile.has(version.file_id)) lastVersionByFile.set(version.file_id, version);
      return [...lastVersionByFile.values()].filter(
        ({ file_id, area, created_at }) =>
          // Versions from before `listedSince` may belong to existing files that aren't listed.
          !listedIds.has(file_id) && area !== 'session_attachment' && created_at >= listedSince.value,
      );
    },
    /** Returns the name of the restored file. This is a new name if another file has taken the old one. */
    async restoreDeletedFile(fileId: string): Promise<string> {
      const [latest] = await listVersions(fileId);
      if (!latest) throw new Error('这份文件的副本已不在了，无法恢复');
      return (await restoreAsCopy(fileId, latest.id)).name;
    },
    async removeForGood(fileId: string): Promise<void> {
      for (const { id } of await listVersions(fileId)) await removeVersion(id);
      await askCache('delete', ownWordsEntry(fileId));
    },
    /** Deletes the earlier versions of all files, including deleted files. */
    removeAllVersions: () => askWorkspace('cleanupDocumentBackups', { workspaceId, maxAgeMs: 0 }),
  };
}

/**
 * Returns the name, with a number if it is taken. 笔录 2.txt becomes 笔录 3.txt if it is a copy of 笔录.txt. But the number
 * of 判决 2023.txt belongs to the name, so the next free name is 判决 2023 2.txt.
 */
function freeName(wanted: string, taken: ReadonlySet<string>): string {
  const [stem, extension] = splitName(wanted);
  const numberedNames = (first: string): readonly string[] => {
    const names = [first + extension];
    while (taken.has(names.at(-1)!)) names.push(`${first} ${names.length + 1}${extension}`);
    return names;
  };
  const copies = numberedNames(withoutNumber(stem));
  return (copies.includes(wanted) ? copies : numberedNames(stem)).at(-1)!;
}

const withoutNumber = (stem: string) => stem.replace(/ \d+$/, '');

/** True if one file seems to be a copy of the other, judging by their names: 笔录.txt and 笔录 2.txt. */
export function areCopies(path: string, other: string): boolean {
  const [one, another] = [path, other]
    .map(splitName)
    .map(([stem, extension]) => withoutNumber(stem) + extension);
  return one === another && path !== other;
}

/** Splits a file name into the part before the extension, and the extension with its dot. */
export function splitName(name: string): [string, string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

/** Reads a file into memory. If it is too large for the host, throws before reading it. */
async function readDroppedFile(file: File) {
  if (file.size > MAX_CASE_FILE_BYTES) throw new Error(wordsForWorkspaceFailure('FILE_TOO_LARGE'));
  return { name: file.name, bytes: new Uint8Array(await file.arrayBuffer()), mimeType: file.type };
}
