// Records which files of shared workspaces have a copy in the cloud, which content was copied last, and which copies
// were deleted in the cloud. File names are encrypted. The page does the copying: nothing here contacts the cloud.
import { createHash } from 'node:crypto';
import { isBlank, isRecord, isWholeNumber, textOrEmpty, toText } from '#shared/simpleValues.ts';
import type { CloudDeletedRecord, FileMirrorMapping } from '#shared/workspaceCopies.ts';
import { USER_FILE_AREAS, type UserFileArea } from '#shared/workspaceRecords.ts';
import type { PageRequest } from '#shared/workspaceRequests.ts';
import { SyncDatabase, type SyncDatabaseOptions } from './cloudSync/syncDatabase.ts';
import { hashIdentity } from './local-agent-crypto.ts';
import type { SealedDatabase } from './sealedDatabase.ts';
import type { OwnerRequest } from './store/records.ts';

/**
 * Counted after trimming: an ID of 200 characters passes, one of 201 is refused.
 */
const MAX_ID_LENGTH = 200;
/**
 * Counts UTF-8 bytes, not characters, so a Chinese name reaches the limit after about 341
 * characters.
 */
const MAX_FILE_NAME_BYTES = 1024;
/**
 * Checked after trimming and lowercasing. The empty string matches too, so a record can be stored
 * without a digest.
 */
const DIGEST_PATTERN = /^[0-9a-f]{0,128}$/;

/**
 * Inserted right after the opening bracket of both tables, so the comma at the end is needed.
 */
const COMMON_COLUMNS = `
  owner_scope_hash TEXT NOT NULL,
  local_workspace_id TEXT NOT NULL,
  local_file_id TEXT NOT NULL,
  conversation_workspace_id TEXT NOT NULL DEFAULT '',`;

/**
 * The primary key allows one row per file in each table, and `#upsertRecord` relies on that
 * conflict to replace a row. File names aren't unique: the name indexes only speed up lookups. `IF
 * NOT EXISTS` leaves an existing table as it is, even if its columns differ from those listed
 * here.
 */
const TABLES = `
CREATE TABLE IF NOT EXISTS workspace_file_mirror_map (${COMMON_COLUMNS}
  workspace_file_id TEXT NOT NULL,
  area TEXT NOT NULL DEFAULT 'my_file',
  file_name_enc BLOB,
  file_name_hmac TEXT NOT NULL DEFAULT '',
  synced_digest TEXT NOT NULL DEFAULT '',
  synced_content_version INTEGER,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, local_workspace_id, local_file_id)
);
CREATE INDEX IF NOT EXISTS idx_wfm_map_server
  ON workspace_file_mirror_map (owner_scope_hash, conversation_workspace_id, workspace_file_id);
CREATE INDEX IF NOT EXISTS idx_wfm_map_name
  ON workspace_file_mirror_map (owner_scope_hash, local_workspace_id, area, file_name_hmac);

CREATE TABLE IF NOT EXISTS workspace_file_cloud_deleted (${COMMON_COLUMNS}
  cloud_workspace_file_id TEXT NOT NULL DEFAULT '',
  area TEXT NOT NULL DEFAULT 'my_file',
  file_name_enc BLOB,
  file_name_hmac TEXT NOT NULL DEFAULT '',
  last_synced_digest TEXT NOT NULL DEFAULT '',
  cloud_deleted_at_ms INTEGER NOT NULL,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (owner_scope_hash, local_workspace_id, local_file_id)
);
CREATE INDEX IF NOT EXISTS idx_wfm_deleted_name
  ON workspace_file_cloud_deleted (owner_scope_hash, local_workspace_id, area, file_name_hmac);
`;

type LocalWorkspaceRequest = OwnerRequest & { readonly localWorkspaceId: string };
type FileRequest = LocalWorkspaceRequest & { readonly localFileId: string };
type FilesRequest = LocalWorkspaceRequest & { readonly localFileIds: readonly string[] };
/**
 * Comes from the page unchecked; `toNameColumns` decides whether it can be used for a search.
 */
interface NameKey {
  readonly area: string;
  readonly fileName: string;
}

/**
 * The values must be passed in the order of the placeholders: the hashed owner, the workspace,
 * then the file ID, or the area and the name's hash.
 */
const WHERE_WORKSPACE = 'WHERE owner_scope_hash = ? AND local_workspace_id = ?';
const WHERE_FILE = `${WHERE_WORKSPACE} AND local_file_id = ?`;
const WHERE_NAME = `${WHERE_WORKSPACE} AND area = ? AND file_name_hmac = ?`;

/**
 * Keeps two tables in one database: mappings, and records of deleted cloud copies. A file can have
 * a row in both. `initialize` must run before the other methods use the database. The two methods
 * that write records check their input and throw error codes; searches and removals by name or by
 * a list of IDs skip unusable entries instead. Rows are tied to a hash of the owner, so one
 * owner's requests don't find another's records.
 */
export class WorkspaceFileMirrorStore {
  readonly #database: SyncDatabase;

  /** Doesn't open or create any files yet: `initialize` does that. */
  constructor(options: SyncDatabaseOptions) {
    const closedMessage = 'workspace file mirror store unavailable';
    this.#database = new SyncDatabase(options, 'workspace-file-mirror.sqlite', closedMessage);
  }

  initialize(): void {
    this.#database.open((database) => database.createMissingTables(TABLES));
  }

  close(): void {
    this.#database.close();
  }

  /**
   * Records which copy in the cloud belongs to a file, and which content was copied last. Throws if the page has sent
   * an invalid value.
   */
  upsertMapping(mapping: OwnerRequest & PageRequest<'workspaceFileMirrorUpsert'>): true {
    // The checks come before the write, so a refused request leaves the earlier record untouched.
    const file = validateFile(mapping, { needsCloudFile: true });
    const digest = validateDigest(mapping.syncedDigest);
    // Accepts numbers sent as text: '3' becomes 3. A version that fails the check below, such as
    // NaN from a missing value, is stored as null and not refused.
    const version = Number(mapping.syncedContentVersion);
    this.#upsertRecord('workspace_file_mirror_map', file, {
      workspace_file_id: textOrEmpty(mapping.workspaceFileId).trim(),
      synced_digest: digest,
      synced_content_version: isWholeNumber(version, 1) ? version : null,
    });
    return true;
  }

  /**
   * IDs are stored trimmed and compared here as given, so the caller must pass them without spaces
   * around them.
   */
  getMapping({ ownerScope, localWorkspaceId, localFileId }: FileRequest): FileMirrorMapping | null {
    const [mapping] = this.#readMappings(WHERE_FILE, hashIdentity(ownerScope), localWorkspaceId, localFileId);
    return mapping ?? null;
  }

  listMappingsByWorkspace({ ownerScope, localWorkspaceId }: LocalWorkspaceRequest): FileMirrorMapping[] {
    return this.#readMappings(WHERE_WORKSPACE, hashIdentity(ownerScope), localWorkspaceId);
  }

  /**
   * Searches by the workspace ID in the cloud, so the result can contain files from several local
   * workspaces of this owner.
   */
  listMappingsByServerWorkspace(
    request: OwnerRequest & { readonly conversationWorkspaceId: string },
  ): FileMirrorMapping[] {
    const where = 'WHERE owner_scope_hash = ? AND conversation_workspace_id = ?';
    return this.#readMappings(where, hashIdentity(request.ownerScope), request.conversationWorkspaceId);
  }

  /** Removes all records of files with these names. Returns the number of removed mappings. */
  removeMappingsByName(request: LocalWorkspaceRequest & { readonly keys: readonly NameKey[] }): number {
    if (!Array.isArray(request.keys)) return 0;
    const database = this.#database.current;
    // One transaction covers all keys and both tables, so that a failure halfway doesn't leave a
    // file's mapping gone and its other record in place.
    return database.transaction(() => {
      let removed = 0;
      for (const key of request.keys) {
        const name = toNameColumns(key);
        if (!name) continue;
        const values = [hashIdentity(request.ownerScope), request.localWorkspaceId, ...name];
        // One key can remove several rows, because different files may have the same name. A key
        // that appears twice finds nothing the second time, so the count stays right.
        removed += database.run(`DELETE FROM workspace_file_mirror_map ${WHERE_NAME}`, ...values);
        database.run(`DELETE FROM workspace_file_cloud_deleted ${WHERE_NAME}`, ...values);
      }
      return removed;
    });
  }

  /**
   * Records that a file's copy was deleted in the cloud. The file's mapping stays. Throws if the page has sent an
   * invalid value.
   */
  recordCloudDeleted(record: OwnerRequest & PageRequest<'workspaceFileMirrorRecordCloudDeleted'>): true {
    // The cloud file's ID is optional here: if it is missing, the record is stored with an empty
    // one.
    const file = validateFile(record, { needsCloudFile: false });
    // The deletion time is when the record is written, not a time sent by the page. Recording the
    // same file again moves it forward, which makes that record the latest for its name.
    this.#upsertRecord('workspace_file_cloud_deleted', file, {
      cloud_workspace_file_id: textOrEmpty(record.cloudWorkspaceFileId).trim(),
      last_synced_digest: validateDigest(record.lastSyncedDigest),
      cloud_deleted_at_ms: Date.now(),
    });
    return true;
  }

  listCloudDeletedByWorkspace({ ownerScope, localWorkspaceId }: LocalWorkspaceRequest): CloudDeletedRecord[] {
    return this.#readCloudDeleted(WHERE_WORKSPACE, hashIdentity(ownerScope), localWorkspaceId);
  }

  /**
   * Several deleted copies can have the same name; the one recorded last is returned. An unknown
   * area or a blank name gives null instead of an error.
   */
  findCloudDeletedByName({
    ownerScope,
    localWorkspaceId,
    ...key
  }: LocalWorkspaceRequest & NameKey): CloudDeletedRecord | null {
    const name = toNameColumns(key);
    if (!name) return null;
    const [latest] = this.#readCloudDeleted(WHERE_NAME, hashIdentity(ownerScope), localWorkspaceId, ...name);
    return latest ?? null;
  }

  /**
   * Leaves the files' mappings in place. Returns the number of removed records.
   */
  clearCloudDeleted(request: FilesRequest): number {
    return this.#removeRecords('workspace_file_cloud_deleted', request);
  }

  /** Removes all records of these files. Returns the number of removed mappings. */
  removeFiles(request: FilesRequest): number {
    const removed = this.#removeRecords('workspace_file_mirror_map', request);
    this.clearCloudDeleted(request);
    return removed;
  }

  /** Removes all records of the workspace's files. The files themselves stay. */
  removeWorkspace({ ownerScope, localWorkspaceId }: LocalWorkspaceRequest): {
    removedMappings: number;
    removedDeleted: number;
  } {
    const database = this.#database.current;
    const remove = (table: string) =>
      database.run(`DELETE FROM ${table} ${WHERE_WORKSPACE}`, hashIdentity(ownerScope), localWorkspaceId);
    return database.transaction(() => ({
      removedMappings: remove('workspace_file_mirror_map'),
      removedDeleted: remove('workspace_file_cloud_deleted'),
    }));
  }

  /** Creates or replaces the record of a file. A replaced record keeps its creation time. */
  #upsertRecord(
    table: 'workspace_file_mirror_map' | 'workspace_file_cloud_deleted',
    file: CheckedFile,
    otherColumns: Readonly<Record<string, string | number | null>>,
  ): void {
    const database = this.#database.current;
    // Takes the readable name out of the row, so that it is stored only in encrypted form and as a
    // hash. The other keys of `CheckedFile` are already column names.
    const { fileName, ...columns } = file;
    const now = Date.now();
    // The keys of this object become SQL text, so they must be fixed column names and never come
    // from a request. The values are passed separately through placeholders.
    const row = {
      ...columns,
      ...otherColumns,
      file_name_enc: database.seal(fileName),
      file_name_hmac: fileNameHmac(file.area, fileName),
      created_at_ms: now,
      updated_at_ms: now,
    };
    const names = Object.keys(row);
    // `excluded` is the row that couldn't be inserted. Each column except the creation time is
    // taken from it, so a value left empty in the new record also clears the old one.
    const updatedColumns = names
      .filter((name) => name !== 'created_at_ms')
      .map((name) => `${name} = excluded.${name}`);
    // `Object.values` returns the values in the same order as `Object.keys` returned the names, so
    // each value meets its own column.
    database.run(
      `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})
       ON CONFLICT DO UPDATE SET ${updatedColumns.join(', ')}`,
      ...Object.values(row),
    );
  }

  #removeRecords(table: string, { ownerScope, localWorkspaceId, localFileIds }: FilesRequest): number {
    // Turns ['', ' lf_1 '] into ['lf_1']. Anything that isn't an array counts as an empty list.
    const ids = (Array.isArray(localFileIds) ? localFileIds : [])
      .map((id) => toText(id).trim())
      .filter(Boolean);
    // Returns before the database is accessed, so an empty request also works after closing.
    if (ids.length === 0) return 0;
    const owner = hashIdentity(ownerScope);
    const database = this.#database.current;
    const remove = (id: string) =>
      database.run(`DELETE FROM ${table} ${WHERE_FILE}`, owner, localWorkspaceId, id);
    // Adds up the rows removed for each ID. An ID given twice adds 0 the second time.
    return database.transaction(() => ids.reduce((removed, id) => removed + remove(id), 0));
  }

  /**
   * The newest record comes first. Within the same millisecond, the row inserted later comes
   * first; replacing a row keeps its `rowid`.
   */
  #readMappings(where: string, ...values: string[]): FileMirrorMapping[] {
    return this.#readRecords<FileMirrorMapping>(
      `SELECT local_file_id AS localFileId, conversation_workspace_id AS conversationWorkspaceId,
         workspace_file_id AS workspaceFileId, area, file_name_enc AS fileName, synced_digest AS syncedDigest,
         synced_content_version AS syncedContentVersion, updated_at_ms AS updatedAtMs
       FROM workspace_file_mirror_map ${where} ORDER BY updated_at_ms DESC, rowid DESC`,
      values,
    );
  }

  /**
   * `findCloudDeletedByName` takes the first row as the latest, so it depends on this order.
   */
  #readCloudDeleted(where: string, ...values: string[]): CloudDeletedRecord[] {
    return this.#readRecords<CloudDeletedRecord>(
      `SELECT local_file_id AS localFileId, conversation_workspace_id AS conversationWorkspaceId,
         cloud_workspace_file_id AS cloudWorkspaceFileId, area, file_name_enc AS fileName,
         last_synced_digest AS lastSyncedDigest, cloud_deleted_at_ms AS cloudDeletedAtMs, updated_at_ms AS updatedAtMs
       FROM workspace_file_cloud_deleted ${where} ORDER BY cloud_deleted_at_ms DESC, rowid DESC`,
      values,
    );
  }

  /**
   * The column aliases in the SQL already give each row its public field names, so only the file
   * name must be converted. Until then, `fileName` holds the encrypted bytes. The condition is put
   * into the SQL as text, so callers pass only constant conditions, with the values separate.
   */
  #readRecords<Public extends { readonly fileName: string }>(sql: string, values: string[]): Public[] {
    const database = this.#database.current;
    const rows = database.all<Public & { readonly fileName: Uint8Array }>(sql, ...values);
    return rows.map((row) => ({ ...row, fileName: unsealName(row.fileName, database) }));
  }
}

/**
 * The column allows NULL, which is read as an empty name.
 */
function unsealName(sealed: Uint8Array | null, database: SealedDatabase): string {
  return sealed === null ? '' : database.unseal(sealed);
}

/**
 * Except for `fileName`, the fields are named like the table columns, because `#upsertRecord` uses
 * them as such.
 */
interface CheckedFile {
  readonly owner_scope_hash: string;
  readonly local_workspace_id: string;
  readonly local_file_id: string;
  readonly conversation_workspace_id: string;
  readonly area: UserFileArea;
  readonly fileName: string;
}

/**
 * Throws at the first invalid field, so the order of the checks decides which error code the page
 * gets if several are wrong.
 */
function validateFile(
  given: OwnerRequest & PageRequest<'workspaceFileMirrorUpsert'>,
  { needsCloudFile }: { needsCloudFile: boolean },
): CheckedFile {
  const ownerScope = validateId(given.ownerScope, 'MIRROR_OWNER_SCOPE_INVALID');
  const localWorkspaceId = validateId(given.localWorkspaceId, 'MIRROR_LOCAL_WORKSPACE_INVALID');
  const localFileId = validateId(given.localFileId, 'MIRROR_LOCAL_FILE_INVALID');
  // Only checks the ID; `upsertMapping` trims and stores it itself.
  if (needsCloudFile) validateId(given.workspaceFileId, 'MIRROR_SERVER_FILE_INVALID');
  const area = toFileArea(given.area);
  if (!area) throw new Error('MIRROR_AREA_INVALID');
  // The name keeps its surrounding spaces, so the page gets back exactly what it sent. Only the
  // hash ignores them.
  const fileName = toText(given.fileName);
  if (isBlank(fileName) || Buffer.byteLength(fileName) > MAX_FILE_NAME_BYTES)
    throw new Error('MIRROR_FILE_NAME_INVALID');
  return {
    owner_scope_hash: hashIdentity(ownerScope),
    local_workspace_id: localWorkspaceId,
    local_file_id: localFileId,
    conversation_workspace_id: textOrEmpty(given.conversationWorkspaceId).trim(),
    area,
    fileName,
  };
}

/**
 * A value that isn't text, such as the number 5, is treated as empty and therefore refused.
 */
function validateId(value: unknown, code: string): string {
  const id = textOrEmpty(value).trim();
  if (id.length < 1 || id.length > MAX_ID_LENGTH) throw new Error(code);
  return id;
}

/**
 * Turns 'AB12' into 'ab12', so the same digest is always stored in the same form. Checks only the
 * characters and the maximum length, not whether the length fits a certain hash.
 */
function validateDigest(value: unknown): string {
  const digest = toText(value).trim().toLowerCase();
  if (!DIGEST_PATTERN.test(digest)) throw new Error('MIRROR_DIGEST_INVALID');
  return digest;
}

/**
 * Returns undefined for an unknown area and leaves the reaction to the caller: `validateFile`
 * throws, `toNameColumns` returns null.
 */
function toFileArea(value: unknown): UserFileArea | undefined {
  return USER_FILE_AREAS.find((area) => area === textOrEmpty(value).trim());
}

/** Returns the area and the hashed file name, by which records are found. Null if the area or the name is invalid. */
function toNameColumns(key: unknown): [UserFileArea, string] | null {
  if (!isRecord(key)) return null;
  const area = toFileArea(key.area);
  const fileName = toText(key.fileName);
  return area && !isBlank(fileName) ? [area, fileNameHmac(area, fileName)] : null;
}

/** Returns a hash by which a record is found without decrypting all names. Ignores spaces around the name. */
export function fileNameHmac(area: string, fileName: string): string {
  // The area is part of the hashed text, so the same name has a different hash in each area. Upper
  // and lower case also count as different. If this text changes, records stored earlier can no
  // longer be found by name.
  return createHash('sha256').update(`workspace-file-name:${area}:${fileName.trim()}`).digest('hex');
}
