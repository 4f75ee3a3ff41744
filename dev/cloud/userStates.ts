// What the stand-in backend keeps for each user: in memory for tests, in a folder where it has to outlast a restart.
// A cloud that forgets looks like one whose user has deleted everything.
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { readJsonDocument, replaceFile } from '../../host/common/smallDocument.ts';
import type { Account } from './accounts.ts';

export interface UserState {
  /** One subject's record of the user: plain JSON, changed in place, and saved after each answer. */
  document<T extends object>(name: string, createEmpty: () => T): T;
  /** Bytes by any name. */
  readonly files: Pick<Map<string, Uint8Array>, 'get' | 'set' | 'delete'>;
}

interface OpenDocument {
  readonly content: object;
  readonly file: string;
  saved: string;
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
          document = { content: (stored as T | null) ?? createEmpty(), file, saved: JSON.stringify(stored) };
          documents.set(file, document);
        }
        return document.content as T;
      },
      files: folder === null ? new Map() : filesIn(path.join(userFolder, 'files')),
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
        if (text === document.saved) continue;
        mkdirSync(path.dirname(document.file), { recursive: true });
        replaceFile(document.file, text);
        document.saved = text;
      }
    },
  };
}

function filesIn(folder: string): UserState['files'] {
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
