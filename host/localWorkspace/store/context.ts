// What the operations of the workspace store share: its open database and keys, its limits, its locks and its
// clock. Every operation is a function that takes this context first.
import { createSecretKey, type KeyObject } from 'node:crypto';
import path from 'node:path';
import { MAX_CASE_FILE_BYTES } from '../../../src/services/dsh/workspaceRecords.ts';
import { makePrivateFolder } from '../../common/privateFolder.ts';
import { deriveIndexKey, type KeyProtector } from '../local-agent-crypto.ts';
import { openSealedDatabase, type SealedDatabase } from '../sealed-database.ts';
import { createSchema } from './schema.ts';

const MIB = 1024 * 1024;
const DAY_MS = 24 * 60 * 60 * 1000;

const DEFAULT_LIMITS = {
  /** Text files, and files of any other kind. */
  maxTextBytes: 5 * MIB,
  maxFileBytes: MAX_CASE_FILE_BYTES,
  maxArtifactFileBytes: 20 * MIB,
  /** Backups of all owners together. */
  maxBackupSingleBytes: 100 * MIB,
  maxBackupTotalBytes: 512 * MIB,
  maxBackupCount: 200,
  backupRetentionMs: 7 * DAY_MS,
  /** Audit events of all owners together. */
  maxAuditEvents: 5000,
  auditRetentionMs: 90 * DAY_MS,
  /** Attachments of all sessions and owners together. */
  maxSessionAttachmentTotalBytes: 512 * MIB,
};

export type StoreLimits = Readonly<typeof DEFAULT_LIMITS>;

export interface StoreOptions extends Partial<StoreLimits> {
  readonly baseDir: string;
  readonly keyProtector: KeyProtector | null;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
}

interface OpenStore {
  readonly database: SealedDatabase;
  /** `data` seals whole files; the database seals its columns itself. `index` makes the search tokens. */
  readonly keys: { readonly data: KeyObject; readonly index: KeyObject };
}

export class StoreContext {
  readonly limits: StoreLimits;
  readonly backupDir: string;
  readonly now: () => number;
  /** The last waiting write of each path that is being written. */
  readonly targetLocks = new Map<string, Promise<unknown>>();
  auditWriteCount = 0;
  /** Whoever works with the index in several turns puts a set here; it gets the ids of files whose records change. */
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

  /** The current time, or one that long ago, as the tables hold it; such texts sort like the instants they name. */
  timestamp(msAgo = 0): string {
    return new Date(Math.max(0, this.now() - msAgo)).toISOString();
  }

  #requireOpen(): OpenStore {
    if (!this.#openStore) throw new Error('local workspace store unavailable');
    return this.#openStore;
  }
}
