// What the operations of the workspace store share: the open database and its keys, limits, locks and the clock. Each
// operation is a function with this context as its first parameter.
import { createSecretKey, type KeyObject } from 'node:crypto';
import path from 'node:path';
import { MAX_CASE_FILE_BYTES } from '#shared/workspaceRecords.ts';
import { makePrivateFolder } from '../../common/privateFolder.ts';
import { deriveIndexKey, type KeyProtector } from '../local-agent-crypto.ts';
import { openSealedDatabase, type SealedDatabase } from '../sealedDatabase.ts';
import type { RunningWrite } from './runningWrite.ts';
import { createSchema } from './schema.ts';

const MIB = 1024 * 1024;
const DAY_MS = 24 * 60 * 60 * 1000;

const DEFAULT_LIMITS = {
  /** Largest size of a text file. For files of all other formats, the limit is `maxFileBytes`. */
  maxTextBytes: 5 * MIB,
  maxFileBytes: MAX_CASE_FILE_BYTES,
  maxArtifactFileBytes: 20 * MIB,
  /** Limits for backups. Their total size and number are limited for all users together. */
  maxBackupSingleBytes: 100 * MIB,
  maxBackupTotalBytes: 512 * MIB,
  maxBackupCount: 200,
  backupRetentionMs: 7 * DAY_MS,
  /** Limits for the audit events of all users together. */
  maxAuditEvents: 5000,
  auditRetentionMs: 90 * DAY_MS,
  /** Largest total size of the attachments of all sessions and users. */
  maxSessionAttachmentTotalBytes: 512 * MIB,
};

export type StoreLimits = Readonly<typeof DEFAULT_LIMITS>;

export interface StoreOptions extends Partial<StoreLimits> {
  readonly baseDir: string;
  readonly keyProtector: KeyProtector | null;
  /** Returns the current time in milliseconds. By default, this is Date.now. */
  readonly now?: () => number;
}

interface OpenStore {
  readonly database: SealedDatabase;
  /** `data` encrypts backups; for columns, use `database.seal`. `index` turns words into search tokens. */
  readonly keys: { readonly data: KeyObject; readonly index: KeyObject };
}

/** The names of unfinished backups begin with this. */
export const UNFINISHED_BACKUP_PREFIX = '.tmp-';

export class StoreContext {
  readonly limits: StoreLimits;
  readonly backupDir: string;
  readonly now: () => number;
  /** By path: a promise that ends with the last requested write. The next write to this path waits for it. */
  readonly targetLocks = new Map<string, Promise<unknown>>();
  readonly runningWrites = new Set<RunningWrite>();
  /** The write whose last step is running. */
  currentWrite: RunningWrite | null = null;
  auditWriteCount = 0;
  /**
   * One set for each running scan. When `removeIndexedFile` removes a file's record, it adds the file's id to every
   * set, even if a new record follows.
   */
  readonly changedFileIdSets = new Set<Set<string>>();
  readonly #baseDir: string;
  readonly #keyProtector: KeyProtector | null;
  #openStore: OpenStore | null = null;

  constructor({ baseDir, keyProtector, now = Date.now, ...limits }: StoreOptions) {
    this.#baseDir = path.resolve(baseDir);
    this.#keyProtector = keyProtector;
    this.backupDir = path.join(this.#baseDir, 'backups');
    this.limits = { ...DEFAULT_LIMITS, ...limits };
    this.now = now;
  }

  open(): void {
    this.close();
    const database = openSealedDatabase({
      baseDir: this.#baseDir,
      databasePath: path.join(this.#baseDir, 'state.sqlite'),
      keyProtector: this.#keyProtector,
      createSchema: (database) => {
        createSchema(database);
        makePrivateFolder(this.backupDir);
      },
    });
    this.#openStore = {
      database,
      keys: { data: database.key, index: createSecretKey(deriveIndexKey(database.key)) },
    };
  }

  close(): void {
    this.#openStore?.database.close();
    this.#openStore = null;
  }

  get isOpen(): boolean {
    return this.#openStore !== null;
  }

  get database(): SealedDatabase {
    return this.#requireOpen().database;
  }

  get keys(): OpenStore['keys'] {
    return this.#requireOpen().keys;
  }

  backupPath(backupId: string): string {
    return path.join(this.backupDir, `${backupId}.enc`);
  }

  /** Returns the current time, or an earlier one, as an ISO string. These strings sort by time. */
  timestamp(msAgo = 0): string {
    return new Date(Math.max(0, this.now() - msAgo)).toISOString();
  }

  #requireOpen(): OpenStore {
    if (!this.#openStore) throw new Error('local workspace store unavailable');
    return this.#openStore;
  }
}
