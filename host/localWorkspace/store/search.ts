// Searches the index of a workspace's files. `findFiles` looks for words in the names, in the extensions and at the
// beginning of the texts. It finds only whole words, because the index stores hashes of the words. `findFilesByName`
// decrypts all names, so it is slower but can also find parts of a name.
import path from 'node:path';
import { type PublicFile, SESSION_ATTACHMENT_AREA } from '#shared/workspaceRecords.ts';
import { hmacToken, normalizeSearchTokens } from '../local-agent-crypto.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { findFileByPath, iterateKnownFiles, type KnownFile } from './fileIndex.ts';
import type { PathRequest } from './fileLocation.ts';
import { clampLimit } from './inputChecks.ts';
import { runInSlices, type Steps } from './longWork.ts';
import { safeRelativePath, toPosixPath } from './paths.ts';
import {
  type FileRow,
  findFileRow,
  publicFile,
  requireFile,
  requireWorkspace,
  requireWorkspaceRow,
  type WorkspaceRequest,
} from './records.ts';

/**
 * Files with the same score are sorted by the first word of the query that they contain. CROSS JOIN makes SQLite start
 * with the words; otherwise it goes through all files of the workspace. The inner query selects only the ids of the
 * best files, so that no other rows have to be loaded completely.
 */
const SEARCH_SQL = `
WITH best AS (
  SELECT hit.file_id, SUM(hit.weight) AS score, MIN(word.key) AS first_word
  FROM json_each(?) AS word
  CROSS JOIN linked_index_tokens AS hit ON hit.token = word.value
  CROSS JOIN linked_files AS file ON file.id = hit.file_id
  WHERE file.workspace_id = ? AND file.area <> 'session_attachment'
  GROUP BY hit.file_id ORDER BY score DESC, first_word, hit.file_id LIMIT ?
)
SELECT file.*, best.score FROM best CROSS JOIN linked_files AS file ON file.id = best.file_id
ORDER BY best.score DESC, best.first_word, file.id`;

export interface FileSearchHit extends PublicFile {
  readonly score: number;
}

export function findFiles(
  context: StoreContext,
  { query, limit, ...request }: WorkspaceRequest & { readonly query: string; readonly limit?: number },
): FileSearchHit[] {
  const { id } = requireWorkspace(context, request);
  const tokens = normalizeSearchTokens(query).map((word) => hmacToken(context.keys.index, word));
  return context.database
    .all<FileRow & { score: number }>(SEARCH_SQL, JSON.stringify(tokens), id, clampLimit(limit, 20, 100))
    .map((row) => ({ ...publicFile(context, row), score: row.score }));
}

type ListedFile = Pick<PublicFile, 'id' | 'name' | 'relative_path' | 'area'>;

/**
 * Returns the most recently changed files for which `isWanted` is true. Those for which `isPreferred` is also true come
 * first. All names must be decrypted for this, so the search runs in slices, between which the host does other work.
 */
export async function findFilesByName(
  context: StoreContext,
  {
    isWanted,
    isPreferred = () => false,
    limit,
    area,
    ...request
  }: WorkspaceRequest & {
    isWanted(file: ListedFile): boolean;
    isPreferred?(file: ListedFile): boolean;
    readonly limit: number;
    /** Searches only this area. That is much faster if the area has few files. */
    readonly area?: PublicFile['area'];
  },
): Promise<PublicFile[]> {
  const { id } = requireWorkspaceRow(context, request);
  const steps = selectWantedFiles(context, id, { isWanted, isPreferred, area });
  const { preferred, others } = await runInSlices(steps, () => {});
  const sortNewestFirst = (files: KnownFile[]) =>
    files.sort((one, other) => other.updated_at.localeCompare(one.updated_at));
  return [...sortNewestFirst(preferred), ...sortNewestFirst(others)]
    .slice(0, limit)
    .flatMap((file) => findFileRow(context, id, file.id) ?? [])
    .map((row) => publicFile(context, row));
}

function* selectWantedFiles(
  context: StoreContext,
  workspaceId: string,
  {
    isWanted,
    isPreferred,
    area: wantedArea,
  }: {
    readonly isWanted: (file: ListedFile) => boolean;
    readonly isPreferred: (file: ListedFile) => boolean;
    readonly area: PublicFile['area'] | undefined;
  },
): Steps<{ readonly preferred: KnownFile[]; readonly others: KnownFile[] }> {
  const preferred: KnownFile[] = [];
  const others: KnownFile[] = [];
  for (const known of iterateKnownFiles(context, workspaceId, wantedArea)) {
    yield;
    if (known.area === SESSION_ATTACHMENT_AREA) continue;
    const { id, path: filePath, area } = known;
    const file = { id, name: path.posix.basename(filePath), relative_path: filePath, area };
    if (isWanted(file)) (isPreferred(file) ? preferred : others).push(known);
  }
  return { preferred, others };
}

export interface DocumentSummary {
  readonly success: true;
  readonly code: 'OK';
  readonly workspace_id: string;
  readonly relative_path: string;
  readonly summary: string;
  readonly version: string;
  readonly summary_provider: FileRow['summary_provider'];
}

/** Returns the summary that is stored in the index. */
export function summarizeDocument(context: StoreContext, request: PathRequest): DocumentSummary {
  const workspace = requireWorkspace(context, request);
  const relativePath = toPosixPath(safeRelativePath(request.relativePath));
  const knownFile = findFileByPath(context, workspace, relativePath);
  if (!knownFile) throw storeError('FILE_NOT_INDEXED');
  const { summary, version, summary_provider } = publicFile(
    context,
    requireFile(context, workspace.id, knownFile.id),
  );
  return {
    success: true,
    code: 'OK',
    workspace_id: workspace.id,
    relative_path: relativePath,
    summary,
    version,
    summary_provider,
  };
}
