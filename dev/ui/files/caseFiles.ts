// The files of one workspace: listing, bringing in, reading and writing them, and their earlier versions.
import { signal } from '@preact/signals';
import {
  type PublicFile as CaseFile,
  type FileBytesContent as FileContent,
  type PublicBackup as FileVersion,
  type WorkspaceTreeLevel as Folder,
  type WorkspaceTreeEntry as FolderEntry,
  MAX_CASE_FILE_BYTES,
  USER_FILE_AREAS,
} from '../../../src/services/dsh/workspaceRecords.ts';
import { cacheKeyOf, cachePlaceOf } from '../conversation/keptPlace.ts';
import { isCausedBy, wordsForWorkspaceFailure } from '../failures.ts';
import { askCache, askWorkspace, hollarvineDesktop } from '../host.ts';
import { pause } from '../pause.ts';
import { hashOf } from './contentHash.ts';
import { type DroppedItem, processDroppedFiles } from './droppedFiles.ts';
import { rememberOwnVersion } from './ownVersions.ts';
import { type Group, OwnWords } from './ownWords.ts';

export type { CaseFile, FileContent, FileVersion, Folder, FolderEntry };

/** Of each area. */
const MAX_LISTED = 500;
const MAX_VERSIONS = 500;
/** What a long scan has found until then is listed after this time, and again after twice, four times as long. */
const FIRST_REFRESH_MS = 1000;

export type CaseFiles = ReturnType<typeof createCaseFiles>;

/** The signal tells that the user has left the case: it isn't scanned any more then. */
export function createCaseFiles(workspaceId: string, leftCase?: AbortSignal) {
  const listVersions = (fileId?: string) =>
    askWorkspace('listDocumentBackups', { workspaceId, fileId, limit: MAX_VERSIONS });
  /** One level, folders first. */
  const listFolder = (relativePath: string) => askWorkspace('treeList', { workspaceId, relativePath });
  /** Those that came or changed last stand first. */
  const listed = signal<readonly CaseFile[]>([]);
  /** Empty where every file is listed, else the time since which every changed one is. */
  const listedSince = signal('');
  /** How many files the folder holds. 0 where it can't be told. */
  const count = signal(0);
  /** The folder is being scanned for the first time, which takes long. */
  const isCounting = signal(false);
  let wasScanned = false;
  let scanning: Promise<void> | null = null;
  let isOutdated = false;

  async function refresh(): Promise<void> {
    const lists = await Promise.all(
      USER_FILE_AREAS.map((area) => askWorkspace('listFiles', { workspaceId, area, limit: MAX_LISTED })),
    );
    const full = lists.filter(({ length }) => length === MAX_LISTED);
    listedSince.value =
      full
        .map((files) => files.at(-1)!.updated_at)
        .sort()
        .at(-1) ?? '';
    listed.value = lists.flat().sort((a, b) => b.updated_at.localeCompare(a.updated_at));
  }

  async function scanUntilCurrent(): Promise<void> {
    try {
      while (isOutdated && !leftCase?.aborted) {
        isOutdated = false;
        await scan();
      }
    } finally {
      scanning = null;
      isCounting.value = false;
    }
  }

  async function scan(): Promise<void> {
    // A file that can't be read keeps no other from being listed, only from being counted.
    const scannedCount = askWorkspace('scan', { workspaceId }).then(
      ({ scanned }) => scanned,
      () => 0,
    );
    for (let ms = FIRST_REFRESH_MS; (await Promise.race([scannedCount, pause(ms)])) === undefined; ms *= 2) {
      if (leftCase?.aborted) return;
      isCounting.value = !wasScanned;
      await refresh();
      // If the host only waits for a file to be fetched, a new request makes it look for other files first.
      if (isOutdated) return;
    }
    if (leftCase?.aborted) return;
    wasScanned = true;
    count.value = await scannedCount;
    await refresh();
  }

  async function importFile(file: File): Promise<void> {
    const path = hollarvineDesktop.localWorkspace.getPathForFile(file);
    if (path) await askWorkspace('importFiles', { workspaceId, sourcePaths: [path] });
    else await askWorkspace('importFileBytes', { workspaceId, ...(await bytesOf(file)) });
  }

  /** What the last save from here has brought in, also before a restart. */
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
    rememberOwnVersion(restoring);
    return restoring.finally(refresh);
  }
  /** Under its name of that time, or one like it. */
  const restoreAsCopy = (fileId: string, backupId: string) =>
    restore(fileId, backupId, { conflict: 'auto_rename' });

  return {
    workspaceId,
    listed,
    listedSince,
    count,
    isCounting,
    refresh,
    /** As it is called by now. One that was away for a moment comes back to its place as another one. */
    find: ({ id, relative_path: path }: { readonly id: string; readonly relative_path?: string }) =>
      listed.value.find((file) => file.id === id) ??
      listed.value.find(({ relative_path }) => relative_path === path),
    /** Takes up what has changed in the folder. */
    rescan(): Promise<void> {
      isOutdated = true;
      scanning ??= scanUntilCurrent();
      return scanning;
    },
    /** Until then a file that was moved may be missing in the list, and one that is gone stand there. */
    waitForScan: (): Promise<void> => scanning ?? Promise.resolve(),
    listFolder,

    /** Lets the user choose the files. The host stops at the first that it refuses, and doesn't say which. */
    async importChosenFiles(): Promise<void> {
      try {
        await askWorkspace('importFiles', { workspaceId });
      } catch (error) {
        throw new Error(`${(error as Error).message}。它和排在后面的都没有导入，拖进列表可以逐份导入`);
      } finally {
        await refresh();
      }
    },
    /** Dropped files. One that doesn't lie on the disk comes as bytes. */
    importDroppedFiles: (files: readonly DroppedItem[]) =>
      processDroppedFiles(workspaceId, files, importFile).finally(refresh),
    /** At the path, or beside what is there. Where the folder has gone, at the top. */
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
          // The list of a large folder isn't whole.
          if (!isCausedBy(error, 'VERSION_CONFLICT')) throw error;
          taken.add(free);
        });
        if (created) return refresh().then(() => listed.value.find(({ id }) => id === created.file_id)!);
      }
    },

    /** A file dropped into a conversation belongs to that alone. */
    async attachToSession(sessionId: string, file: File) {
      const sourcePath = hollarvineDesktop.localWorkspace.getPathForFile(file);
      const source = sourcePath ? { name: file.name, sourcePath } : await bytesOf(file);
      return askWorkspace('importSessionAttachment', { workspaceId, sessionId, ...source });
    },
    listAttachments: (sessionId: string) =>
      askWorkspace('listSessionAttachments', { workspaceId, sessionId }),
    removeAttachment: (sessionId: string, fileId: string) =>
      askWorkspace('removeSessionAttachment', { workspaceId, sessionId, fileId }),
    moveAttachmentToWorkspace: (sessionId: string, fileId: string) =>
      askWorkspace('moveSessionAttachmentToMyFile', { workspaceId, sessionId, fileId }).finally(refresh),

    read: (fileId: string) => askWorkspace('readFileBytesById', { workspaceId, fileId }),
    /** Gives the new version. */
    async write(fileId: string, content: string, expectedVersion: string): Promise<string> {
      const writing = askWorkspace('updateDocumentById', { workspaceId, fileId, content, expectedVersion });
      const hashing = writing.then(() => hashOf(new TextEncoder().encode(content)));
      rememberOwnVersion(
        hashing.then((content_hash) => ({ id: fileId, workspace_id: workspaceId, content_hash })),
      );
      const { version } = await writing;
      await refresh();
      return version;
    },
    async readOwnWords(fileId: string): Promise<OwnWords> {
      const kept = await askCache('read', ownWordsEntry(fileId)).catch(() => null);
      return new OwnWords((kept as readonly Group[] | null) ?? []);
    },
    keepOwnWords: (fileId: string, words: OwnWords) =>
      void askCache('write', { ...ownWordsEntry(fileId), payload: words.toStored() }).catch(() => {}),
    rename: (fileId: string, name: string) =>
      askWorkspace('renameDocument', { workspaceId, fileId, name }).finally(refresh),
    openInSystem: (fileId: string) => askWorkspace('openDocument', { workspaceId, fileId }),
    showInFolder: (fileId: string) => askWorkspace('showItemInFolder', { workspaceId, fileId }),
    /** For one that isn't listed. */
    openPathInSystem: (relativePath: string) =>
      askWorkspace('openPathInSystem', { workspaceId, relativePath }),
    /** False when the user has chosen no place for it. */
    saveCopy: (fileId: string) => askWorkspace('exportDocument', { workspaceId, fileId }),

    listVersions,
    restore: (fileId: string, backupId: string, expectedVersion?: string) =>
      restore(fileId, backupId, { expectedVersion }),
    restoreAsCopy,
    removeVersion,

    remove: (fileId: string) => askWorkspace('deleteDocument', { workspaceId, fileId }).finally(refresh),
    /** The last state of each, the last deleted first. */
    async listDeleted(): Promise<FileVersion[]> {
      const listedIds = new Set(listed.value.map(({ id }) => id));
      const lastVersionByFile = new Map<string, FileVersion>();
      for (const version of await listVersions())
        if (!lastVersionByFile.has(version.file_id)) lastVersionByFile.set(version.file_id, version);
      return [...lastVersionByFile.values()].filter(
        ({ file_id, area, created_at }) =>
          // Whatever was replaced before that may be there, only not listed.
          !listedIds.has(file_id) && area !== 'session_attachment' && created_at >= listedSince.value,
      );
    },
    /** Gives its name, which is another one where its own is taken by now. */
    async restoreDeletedFile(fileId: string): Promise<string> {
      const [latest] = await listVersions(fileId);
      if (!latest) throw new Error('这份文件的副本已不在了，无法恢复');
      return (await restoreAsCopy(fileId, latest.id)).name;
    },
    async removeForGood(fileId: string): Promise<void> {
      for (const { id } of await listVersions(fileId)) await removeVersion(id);
      await askCache('delete', ownWordsEntry(fileId));
    },
    /** Of all files, deleted or not. */
    removeAllVersions: () => askWorkspace('cleanupDocumentBackups', { workspaceId, maxAgeMs: 0 }),
  };
}

/** The name itself or the next with a number: after 笔录 2.txt comes 笔录 3.txt. 判决 2023.txt is no such copy. */
function freeName(wanted: string, taken: ReadonlySet<string>): string {
  const [stem, extension] = splitName(wanted);
  const namesFrom = (first: string): readonly string[] => {
    const names = [first + extension];
    while (taken.has(names.at(-1)!)) names.push(`${first} ${names.length + 1}${extension}`);
    return names;
  };
  const copies = namesFrom(withoutNumber(stem));
  return (copies.includes(wanted) ? copies : namesFrom(stem)).at(-1)!;
}

const withoutNumber = (stem: string) => stem.replace(/ \d+$/, '');

/** By their names. */
export function areCopies(path: string, other: string): boolean {
  const [one, another] = [path, other]
    .map(splitName)
    .map(([stem, extension]) => withoutNumber(stem) + extension);
  return one === another && path !== other;
}

/** Before its extension, and that with the dot. */
export function splitName(name: string): [string, string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

/** A file above the host's limit isn't read at all: the page has no room for many of them. */
async function bytesOf(file: File) {
  if (file.size > MAX_CASE_FILE_BYTES) throw new Error(wordsForWorkspaceFailure('FILE_TOO_LARGE'));
  return { name: file.name, bytes: new Uint8Array(await file.arrayBuffer()), mimeType: file.type };
}
