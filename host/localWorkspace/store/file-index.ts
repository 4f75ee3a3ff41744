// What is recorded about the files of a workspace: their paths, versions and hashes, a short summary of texts, and
// the keyed words by which they are found. Everything here can be made again from the files, except their ids,
// which other records name.
import path from 'node:path';
import { cutText } from '../../../src/services/dsh/text.ts';
import type { FileArea } from '../../../src/services/dsh/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { createLocalId, hmacToken, normalizeSearchTokens } from '../local-agent-crypto.ts';
import type { SealedDatabase } from '../sealed-database.ts';
import type { StoreContext } from './context.ts';
import { comparableName, isOtherSpelling } from './disk-identity.ts';
import { type HashedContent, hashContent } from './file-content.ts';
import { capabilityForName, extensionOf, maxBytesFor } from './file-kinds.ts';
import { resolve, toRelative, type WorkspaceRoot } from './paths.ts';
import {
  type DecodedWorkspace,
  type FileRow,
  findFileRow,
  type IndexedFile,
  removeIndexedFile,
} from './records.ts';
import { runWithoutPauses, type Steps } from './slices.ts';

const MAX_SUMMARY_LENGTH = 800;
/** What a hit in each field adds to a file's score. */
const FIELD_WEIGHTS = { filename: 12, document_type: 4, summary: 2 };

/** What tells whether a recorded file is still the same. */
export interface KnownFile
  extends Pick<FileRow, 'id' | 'content_hash' | 'version' | 'area' | 'updated_at' | 'session_id'> {
  readonly path: string;
}

const KNOWN_FILE_COLUMNS =
  'file.id, relative_path_enc, content_hash, version, area, file.updated_at, session_id';

export function listKnownFiles(context: StoreContext, workspaceId: string): KnownFile[] {
  return [...iterateKnownFiles(context, workspaceId)];
}

/** All as they are now, or those of one area. Their paths are unsealed one by one, which takes most of the time. */
export function* iterateKnownFiles(
  { database }: StoreContext,
  workspaceId: string,
  area: FileArea | null = null,
): Generator<KnownFile> {
  const sql = `SELECT ${KNOWN_FILE_COLUMNS} FROM linked_files AS file
WHERE workspace_id = ? AND area = IFNULL(?, area) ORDER BY rowid`;
  for (const row of database.all<FileRow>(sql, workspaceId, area)) yield addPath(database, row);
}

const addPath = (database: SealedDatabase, row: FileRow): KnownFile =>
  Object.assign(row, { path: database.unseal(row.relative_path_enc) });

/** CROSS JOIN makes the engine begin with the files that have the word, and of the words with the rarest one. */
const SIMILAR_NAMES_SQL = `
SELECT ${KNOWN_FILE_COLUMNS} FROM linked_index_tokens AS hit CROSS JOIN linked_files AS file ON file.id = hit.file_id
WHERE hit.field_type = 'filename' AND file.workspace_id = ? AND hit.token = (
  SELECT word.value FROM json_each(?) AS word LEFT JOIN linked_index_tokens AS other ON other.token = word.value
  GROUP BY word.key ORDER BY COUNT(other.token) LIMIT 1
) ORDER BY file.rowid`;

/** Some files of the workspace, among them all that can lie at the path: they share the words of its name. */
export function listSimilarlyNamedFiles(
  context: StoreContext,
  workspaceId: string,
  relativePath: string,
): KnownFile[] {
  const { database, keys } = context;
  const { base, ext } = path.posix.parse(relativePath);
  // As they were recorded: a Greek Σ has another small letter at the end of a text than before an extension.
  const extensionWords = normalizeSearchTokens(ext);
  const words = normalizeSearchTokens(base).filter((word) => !extensionWords.includes(word));
  if (words.length === 0) return listKnownFiles(context, workspaceId);
  const tokens = words.map((word) => hmacToken(keys.index, word));
  return database
    .all<FileRow>(SIMILAR_NAMES_SQL, workspaceId, JSON.stringify(tokens))
    .map((row) => addPath(database, row));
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

/** Those that hold the path, or else hold it in another spelling where the disk takes both for one. */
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
  /** Where it is absent, a known file keeps its area. */
  readonly area?: FileArea;
  /** The id of the file that was renamed or written anew. */
  readonly preferredFileId?: string;
  /** The chat session to which the file is attached; null unties it, absent keeps the tie. */
  readonly sessionId?: string | null;
  /** The file has replaced another one and stays, whether or not there is room for its record. */
  readonly hasReplacedFile?: boolean;
}

/** Records the file as it is on the disk now. Every write ends with it. */
export function indexFile(
  context: StoreContext,
  workspace: DecodedWorkspace,
  target: string,
  options: IndexOptions = {},
): IndexedFile {
  const relativePath = toRelative(workspace, target);
  const content = runWithoutPauses(readForIndex(context, workspace, relativePath));
  const atPath = filesAtPath(
    workspace,
    listSimilarlyNamedFiles(context, workspace.id, relativePath),
    relativePath,
  );
  const preferredRow = options.preferredFileId && findFileRow(context, workspace.id, options.preferredFileId);
  const existing = preferredRow ? addPath(context.database, preferredRow) : atPath[0];
  const record = { workspaceId: workspace.id, relativePath, content, atPath, existing };
  const save = () => context.database.transaction(() => recordFile(context, record, options));
  if (!options.hasReplacedFile) return save();
  return saveOrLeaveToNextScan(save) ?? { ...describeFile(record, options), unchanged: false };
}

/** The file itself is gone already. */
export function forgetRemovedFile(context: StoreContext, fileId: string): void {
  saveOrLeaveToNextScan(() => context.database.transaction(() => removeIndexedFile(context, fileId)));
}

/**
 * For a change that is done and can't be undone. On a nearly full disk the index may not take it: then it holds all the
 * same, and the next scan records it.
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
): Steps<HashedContent> {
  const { target } = resolve(workspace, relativePath, { mustExist: true });
  const maxBytes = maxBytesFor(extensionOf(relativePath), limits);
  return yield* hashContent(target, maxBytes, capabilityForName(relativePath).can_read_text);
}

export interface FileToRecord {
  readonly workspaceId: string;
  readonly relativePath: string;
  readonly content: HashedContent;
  /** The row that becomes this file's. */
  readonly existing: KnownFile | undefined;
  /** All rows that hold the path: the others go. */
  readonly atPath: readonly KnownFile[];
}

/** To be called within a transaction. */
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

/** The same content in a new file, or touched: the time of the last change stays. */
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

/** The beginning of the text, with each run of white space as one blank. */
function summaryOf(text: string): string {
  let summary = '';
  for (const [word] of text.matchAll(/\S+/g)) {
    summary += summary === '' ? word : ` ${word}`;
    if (summary.length >= MAX_SUMMARY_LENGTH) break;
  }
  return cutText(summary, MAX_SUMMARY_LENGTH);
}
