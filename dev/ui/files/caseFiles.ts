// The files of one workspace: listing, bringing in, reading and writing them, and their earlier versions.
import { signal } from '@preact/signals';
import { askWorkspace, hollarvineDesktop } from '../host.ts';

/** What the page reads of the host's record. */
export interface CaseFile {
  readonly id: string;
  readonly workspace_id: string;
  readonly name: string;
  readonly summary: string;
  readonly relative_path: string;
  readonly version: string;
  readonly content_hash: string;
  /** In bytes. */
  readonly size: number;
  readonly area: 'my_file' | 'output_file' | 'session_attachment';
  readonly updated_at: string;
  readonly capability: {
    readonly mime_type: string;
    readonly preview_kind: string;
    readonly can_read_text: boolean;
    readonly can_edit_directly: boolean;
  };
}

export interface FileVersion {
  readonly id: string;
  readonly created_at: string;
}

export interface FileContent {
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** To be given back when the file is written, so that nobody else's change is lost. */
  readonly version: string;
}

const AREAS = ['my_file', 'output_file'];
/** Of each area. */
export const MAX_LISTED = 500;

export type CaseFiles = ReturnType<typeof caseFilesOf>;

export function caseFilesOf(workspaceId: string) {
  const ask = <Value>(request: Parameters<typeof askWorkspace>[0], payload: object = {}) =>
    askWorkspace<Value>(request, { workspaceId, ...payload });
  const listVersions = (fileId: string) => ask<FileVersion[]>('listDocumentBackups', { fileId });
  /** The last changed first. */
  const listed = signal<readonly CaseFile[]>([]);

  async function refresh(): Promise<void> {
    const lists = await Promise.all(
      AREAS.map((area) => ask<CaseFile[]>('listFiles', { area, limit: MAX_LISTED })),
    );
    listed.value = lists.flat().sort((a, b) => b.updated_at.localeCompare(a.updated_at));
  }

  async function bringIn(files: readonly File[]): Promise<void> {
    for (const file of files) {
      const path = hollarvineDesktop.localWorkspace.getPathForFile(file);
      if (path) await ask('importFiles', { sourcePaths: [path] });
      else await ask('importFileBytes', await bytesOf(file));
    }
  }

  return {
    listed,
    refresh,
    /** Takes up what has changed in the folder. A file that can't be read keeps no other from being listed. */
    rescan: () =>
      ask('scan')
        .catch(() => {})
        .then(refresh),

    /** Lets the user choose the files. */
    choose: () => ask('importFiles').finally(refresh),
    /** Dropped files. One that doesn't lie on the disk comes as bytes. */
    bringIn: (files: readonly File[]) => bringIn(files).finally(refresh),

    /** A file dropped into a conversation belongs to that alone. */
    async attachTo(sessionId: string, file: File): Promise<CaseFile> {
      const sourcePath = hollarvineDesktop.localWorkspace.getPathForFile(file);
      const source = sourcePath ? { name: file.name, sourcePath } : await bytesOf(file);
      return ask('importSessionAttachment', { sessionId, ...source });
    },

    read: (fileId: string) => ask<FileContent>('readFileBytesById', { fileId }),
    /** Gives the new version. */
    async write(fileId: string, content: string, expectedVersion: string): Promise<string> {
      const written = await ask<FileContent>('updateDocumentById', { fileId, content, expectedVersion });
      await refresh();
      return written.version;
    },
    openInSystem: (fileId: string) => ask('openDocument', { fileId }),
    /** False when the user has chosen no place for it. */
    saveCopy: (fileId: string) => ask<boolean>('exportDocument', { fileId }),

    listVersions,
    restore: (fileId: string, backupId: string, expectedVersion?: string) =>
      ask('restoreDocumentBackup', { fileId, backupId, expectedVersion }).finally(refresh),
    remove: (fileId: string) => ask('deleteDocument', { fileId }).finally(refresh),
    async takeBackRemoval(fileId: string): Promise<void> {
      const [latest] = await listVersions(fileId);
      if (latest) await ask('restoreDocumentBackup', { fileId, backupId: latest.id });
      await refresh();
    },
  };
}

async function bytesOf(file: File) {
  return { name: file.name, bytes: new Uint8Array(await file.arrayBuffer()), mimeType: file.type };
}
