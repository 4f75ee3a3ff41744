// Stores the data of the stand-in backend's users, in memory or in a folder. `npm start` needs the folder: if the data
// were lost at a restart, the host would think that the user had deleted everything in the cloud.
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { readJsonDocument, replaceFile } from '../../host/common/smallDocument.ts';
import type { Account } from './accounts.ts';

export interface UserState {
  /** Returns a stored JSON object. Services can simply change this object: it is saved with the next response. */
  document<T extends object>(name: string, createEmpty: () => T): T;
  /** The contents of files, by name. A name may contain any characters. */
  readonly files: Pick<Map<string, Uint8Array>, 'get' | 'set' | 'delete'>;
}

interface OpenDocument {
  readonly content: object;
  readonly file: string;
  savedText: string;
}

export function createUserStates(folder: string | null) {
  const states = new Map<string, UserState>();
  const documents = new Map<string, OpenDocument>();

  function createState(userId: string): UserState {
    const userFolder = path.join(folder ?? '', userId);
    return {
      document<T extends object>(name: string, createEmpty: () => T): T {
        const file = path.join(userFolder, `${name}.json`);
        let document = documents.get(file);
        if (!document) {
          const stored = folder === null ? null : readJsonDocument(file);
          document = {
            content: (stored as T | null) ?? createEmpty(),
            file,
            savedText: JSON.stringify(stored),
          };
          documents.set(file, document);
        }
        return document.content as T;
      },
      files: folder === null ? new Map() : createDiskMap(path.join(userFolder, 'files')),
    };
  }

  return {
    of({ userId }: Account): UserState {
      const state = states.get(userId) ?? createState(userId);
      states.set(userId, state);
      return state;
    },
    save(): void {
      if (folder === null) return;
      for (const document of documents.values()) {
        const text = JSON.stringify(document.content);
        if (text === document.savedText) continue;
        mkdirSync(path.dirname(document.file), { recursive: true });
        replaceFile(document.file, text);
        document.savedText = text;
      }
    },
  };
}

function createDiskMap(folder: string): UserState['files'] {
  // The letter in front keeps a name such as ".." within the folder.
  const fileOf = (name: string) => path.join(folder, `f${encodeURIComponent(name)}`);
  return {
    get(name) {
      try {
        return readFileSync(fileOf(name));
      } catch {
        return undefined;
      }
    },
    set(name, content) {
      mkdirSync(folder, { recursive: true });
      replaceFile(fileOf(name), content);
      return this as Map<string, Uint8Array>;
    },
    delete(name) {
      const exists = this.get(name) !== undefined;
      rmSync(fileOf(name), { force: true });
      return exists;
    },
  };
}
