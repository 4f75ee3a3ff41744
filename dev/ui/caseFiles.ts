// The files of one workspace: listing, bringing in, reading and writing them, and their earlier versions.
import { askWorkspace, hollarvineDesktop } from './host.ts';

/** What the page reads of the host's record. */
export interface CaseFile {
  readonly id: string;
  readonly workspace_id: string;
  readonly name: string;
  readonly summary: string;
  readonly content_hash: string;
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
const MAX_LISTED = 500;

export type CaseFiles = ReturnType<typeof caseFilesOf>;

export function caseFilesOf(workspaceId: string) {
  const ask = <Value>(request: Parameters<typeof askWorkspace>[0], payload: object = {}) =>
    askWorkspace<Value>(request, { workspaceId, ...payload });
  const listVersions = (fileId: string) => ask<FileVersion[]>('listDocumentBackups', { fileId });

  return {
    /** Takes up what has changed in the folder. A file that can't be read keeps no other from being listed. */
    rescan: () => ask('scan').catch(() => {}),

    /** The last changed first. */
    async list(): Promise<CaseFile[]> {
      const lists = await Promise.all(
        AREAS.map((area) => ask<CaseFile[]>('listFiles', { area, limit: MAX_LISTED })),
      );
      return lists.flat().sort((a, b) => b.updated_at.localeCompare(a.updated_at));
    },

    /** Lets the user choose the files. */
    choose: () => ask('importFiles'),

    /** Dropped files. One that doesn't lie on the disk comes as bytes. */
    async bringIn(files: readonly File[]): Promise<void> {
      for (const file of files) {
        const path = hollarvineDesktop.localWorkspace.getPathForFile(file);
        if (path) await ask('importFiles', { sourcePaths: [path] });
        else await ask('importFileBytes', await bytesOf(file));
      }
    },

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
      return written.version;
    },
    openInSystem: (fileId: string) => ask('openDocument', { fileId }),
    /** False when the user has chosen no place for it. */
    saveCopy: (fileId: string) => ask<boolean>('exportDocument', { fileId }),

    listVersions,
    restore: (fileId: string, backupId: string, expectedVersion?: string) =>
      ask('restoreDocumentBackup', { fileId, backupId, expectedVersion }),
    remove: (fileId: string) => ask('deleteDocument', { fileId }),
    async takeBackRemoval(fileId: string): Promise<void> {
      const [latest] = await listVersions(fileId);
      if (latest) await ask('restoreDocumentBackup', { fileId, backupId: latest.id });
    },
  };
}

async function bytesOf(file: File) {
  return { name: file.name, bytes: new Uint8Array(await file.arrayBuffer()), mimeType: file.type };
}
