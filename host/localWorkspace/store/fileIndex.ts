// The index of a workspace's files. It records their paths, versions and hashes, the beginning of each text, and the
// words by which a search finds them. The ids of the files must not change: other records refer to them.
import path from 'node:path';
import { cutText } from '#shared/simpleValues.ts';
import type { FileArea } from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { createLocalId, hmacToken, normalizeSearchTokens } from '../local-agent-crypto.ts';
import type { SealedDatabase } from '../sealedDatabase.ts';
import type { StoreContext } from './context.ts';
import { comparableName, isOtherSpelling } from './diskIdentity.ts';
import { type HashedContent, hashContent } from './fileContent.ts';
import { capabilityForName, extensionOf, maxBytesFor } from './fileKinds.ts';
import { runWithoutPauses, type Steps } from './longWork.ts';
import { resolve, toRelative, type WorkspaceRoot } from './paths.ts';
import {
  type DecodedWorkspace,
  type FileRow,
  findFileRow,
  type IndexedFile,
  removeIndexedFile,
} from './records.ts';

const MAX_SUMMARY_LENGTH = 800;
/** How much a file's score rises for each search word that is found in the field. */
const FIELD_WEIGHTS = { filename: 12, document_type: 4, summary: 2 };

/** The part of a file's record that shows whether the file has changed or moved. */
export interface KnownFile
  extends Pick<FileRow, 'id' | 'content_hash' | 'version' | 'area' | 'updated_at' | 'session_id'> {
  readonly path: string;
}

const KNOWN_FILE_COLUMNS =
  'file.id, relative_path_enc, content_hash, version, area, file.updated_at, session_id';

export function listKnownFiles(context: StoreContext, workspaceId: string): KnownFile[] {
  return [...iterateKnownFiles(context, workspaceId)];
}

/**
 * Yields the recorded files of the workspace, or of one area of it. Decrypting their paths takes most of the time, so
 * each path is decrypted only when the caller asks for the next file.
 */
export function* iterateKnownFiles(
  { database }: StoreContext,
  workspaceId: string,
  area: FileArea | null = null,
): Generator<KnownFile> {
  const sql = `SELECT ${KNOWN_FILE_COLUMNS} FROM linked_files AS file
WHERE workspace_id = ? AND area = IFNULL(?, area) ORDER BY rowid`;
  for (const row of database.all<FileRow>(sql, workspaceId, area)) yield toKnownFile(database, row);
}

const toKnownFile = (database: SealedDatabase, row: FileRow): KnownFile =>
  Object.assign(row, { path: database.unseal(row.relative_path_enc) });

/**
 * Finds the files whose names contain the rarest of the given words. CROSS JOIN makes SQLite start with this word
 * instead of going through all files.
 */
const SIMILAR_NAMES_SQL = `
SELECT ${KNOWN_FILE_COLUMNS} FROM linked_index_tokens AS hit CROSS JOIN linked_files AS file ON file.id = hit.file_id
WHERE hit.field_type = 'filename' AND file.workspace_id = ? AND hit.token = (
  SELECT word.value FROM json_each(?) AS word LEFT JOIN linked_index_tokens AS other ON other.token = word.value
  GROUP BY word.key ORDER BY COUNT(other.token) LIMIT 1
) ORDER BY file.rowid`;

/**
 * Returns all recorded files that may lie at the path, however it is spelled, and some others with similar names. This
 * avoids decrypting the paths of all files.
 */
export function listSimilarlyNamedFiles(
  context: StoreContext,
  workspaceId: string,
  relativePath: string,
): KnownFile[] {
  const { database, keys } = context;
  const { base, ext } = path.posix.parse(relativePath);
  // Takes the words from the whole name, as the index does. Without the extension, a Greek Σ at the end of the name
  // would get another lower-case letter.
  const extensionWords = normalizeSearchTokens(ext);
  const words = normalizeSearchTokens(base).filter((word) => !extensionWords.includes(word));
  if (words.length === 0) return listKnownFiles(context, workspaceId);
  const tokens = words.map((word) => hmacToken(keys.index, word));
  return database
    .all<FileRow>(SIMILAR_NAMES_SQL, workspaceId, JSON.stringify(tokens))
    .map((row) => toKnownFile(database, row));
}

export function findFileByPath(
  context: StoreContext,
  workspace: DecodedWorkspace,
  relativePath: string,
): KnownFile | undefined {
  return filesAtPath(
    workspace,
    listSimilarlyNamedFiles(context, workspace.id, relativePath),
    relativePath,
  )[0];
}

/**
 * Returns the files that are recorded at this path. If there are none, returns the files whose recorded path is spelled
 * differently but leads to the same file on the disk.
 */
export function filesAtPath(
  { root }: WorkspaceRoot,
  files: readonly KnownFile[],
  relativePath: string,
): KnownFile[] {
  const exactMatches = files.filter((file) => file.path === relativePath);
  if (exactMatches.length > 0) return exactMatches;
  const comparablePath = comparableName(relativePath);
  const target = path.join(root, relativePath);
  return files.filter(
    (file) =>
      comparableName(file.path) === comparablePath && isOtherSpelling(path.join(root, file.path), target),
  );
}

export interface IndexOptions {
  /** If absent, a known file keeps its area, and a new file gets `my_file`. */
  readonly area?: FileArea;
  /** The id that the file had before it was renamed, replaced or restored. The file keeps this id. */
  readonly preferredFileId?: string;
  /** The chat session to which the file is attached, or null for none. If absent, a known file keeps its session. */
  readonly sessionId?: string | null;
  /**
   * True if an existing file was replaced. This can't be undone, so indexFile doesn't throw if the record can't be
   * saved.
   */
  readonly hasReplacedFile?: boolean;
}

/** Records the current state of the file. Must be called after every write. */
export function indexFile(
  context: StoreContext,
  workspace: DecodedWorkspace,
  target: string,
  options: IndexOptions = {},
): IndexedFile {
  const relativePath = toRelative(workspace, target);
  const preferredRow = options.preferredFileId && findFileRow(context, workspace.id, options.preferredFileId);
  const knownHashes = new Map(context.currentWrite?.knownHashes);
  // If the file was only moved, its version and hash are still the same.
  if (preferredRow) knownHashes.set(preferredRow.version, preferredRow.content_hash);
  const content = runWithoutPauses(readForIndex(context, workspace, relativePath, knownHashes));
  const atPath = filesAtPath(
    workspace,
    listSimilarlyNamedFiles(context, workspace.id, relativePath),
    relativePath,
  );
  const existing = preferredRow ? toKnownFile(context.database, preferredRow) : atPath[0];
  const record = { workspaceId: workspace.id, relativePath, content, atPath, existing };
  const save = () => context.database.transaction(() => recordFile(context, record, options));
  if (!options.hasReplacedFile) return save();
  return saveOrLeaveToNextScan(save) ?? { ...describeFile(record, options), unchanged: false };
}

/**
 * Removes the record of a file that was just deleted from the disk. If that fails, the next scan removes the record.
 */
export function forgetRemovedFile(context: StoreContext, fileId: string): void {
  saveOrLeaveToNextScan(() => context.database.transaction(() => removeIndexedFile(context, fileId)));
}

/**
 * Saves the record of a file change that can't be undone. If that fails (full disk), prints a warning and returns
 * undefined: the next scan updates the record.
 */
function saveOrLeaveToNextScan<Result>(save: () => Result): Result | undefined {
  try {
    return save();
  } catch (error) {
    console.warn(`[local-workspace] index write left to the next scan: ${errorText(error)}`);
    return undefined;
  }
}

export function* readForIndex(
  { limits }: StoreContext,
  workspace: WorkspaceRoot,
  relativePath: string,
  knownHashes?: ReadonlyMap<string, string>,
): Steps<HashedContent> {
  const { target } = resolve(workspace, relativePath, { mustExist: true });
  const maxBytes = maxBytesFor(extensionOf(relativePath), limits);
  return yield* hashContent(target, maxBytes, capabilityForName(relativePath).can_read_text, knownHashes);
}

export interface FileToRecord {
  readonly workspaceId: string;
  readonly relativePath: string;
  readonly content: HashedContent;
  /** The index record to update. Undefined for a new file. */
  readonly existing: KnownFile | undefined;
  /** All index records at this path. `recordFile` removes all of them except `existing`. */
  readonly atPath: readonly KnownFile[];
}

/** Saves the index record of a file. Call this within a transaction. */
export function recordFile(
  context: StoreContext,
  record: FileToRecord,
  options: IndexOptions = {},
): IndexedFile {
  const { content, existing, atPath } = record;
  for (const { id } of atPath) if (id !== existing?.id) removeIndexedFile(context, id);
  const file = describeFile(record, options);
  const unchanged =
    existing?.path === file.relative_path &&
    existing.content_hash === file.content_hash &&
    existing.area === file.area &&
    existing.session_id === file.session_id;
  if (!unchanged) saveIndexRow(context, file, content);
  else if (existing.version !== file.version) refreshVersion(context, file, content);
  return { ...file, unchanged };
}

type FileDescription = Omit<IndexedFile, 'unchanged'>;

function describeFile(
  { workspaceId, relativePath, content, existing }: FileToRecord,
  { area, preferredFileId, sessionId }: IndexOptions,
): FileDescription {
  return {
    id: existing?.id ?? preferredFileId ?? createLocalId('lf'),
    workspace_id: workspaceId,
    relative_path: relativePath,
    version: content.version,
    content_hash: content.hash,
    size: content.size,
    area: area ?? (existing?.area || 'my_file'),
    session_id: sessionId === undefined ? (existing?.session_id ?? null) : sessionId,
  };
}

/** Updates the record of a file that has a new version but the same content. `updated_at` stays as it is. */
function refreshVersion(
  { database }: StoreContext,
  { id, version, size }: FileDescription,
  { mtimeNs }: HashedContent,
): void {
  database.run(
    'UPDATE linked_files SET version = ?, size = ?, mtime_ns = ? WHERE id = ?',
    version,
    size,
    String(mtimeNs),
    id,
  );
}

function saveIndexRow(context: StoreContext, file: FileDescription, { text, mtimeNs }: HashedContent): void {
  const { database, keys } = context;
  const name = path.posix.basename(file.relative_path);
  const isText = capabilityForName(name).can_read_text;
  const summary = summaryOf(text);
  removeIndexedFile(context, file.id);
  database.run(
    `INSERT INTO linked_files (id, workspace_id, relative_path_enc, name_enc, summary_enc, content_hash, version,
       size, mtime_ns, summary_provider, area, updated_at, session_id)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    file.id,
    file.workspace_id,
    database.seal(file.relative_path),
    database.seal(name),
    database.seal(summary),
    file.content_hash,
    file.version,
    file.size,
    String(mtimeNs),
    isText ? 'rule' : 'metadata',
    file.area,
    context.timestamp(),
    file.session_id ?? null,
  );
  const textByField = { filename: name, summary, document_type: path.extname(name).slice(1) };
  for (const field of ['filename', 'summary', 'document_type'] as const) {
    for (const word of normalizeSearchTokens(textByField[field])) {
      database.run(
        'INSERT INTO linked_index_tokens (token, file_id, field_type, weight) VALUES (?, ?, ?, ?)',
        hmacToken(keys.index, word),
        file.id,
        field,
        FIELD_WEIGHTS[field],
      );
    }
  }
}

/** Returns the beginning of the text, with a single space in place of each run of white space. */
function summaryOf(text: string): string {
  let summary = '';
  for (const [word] of text.matchAll(/\S+/g)) {
    summary += summary === '' ? word : ` ${word}`;
    if (summary.length >= MAX_SUMMARY_LENGTH) break;
  }
  return cutText(summary, MAX_SUMMARY_LENGTH);
}
