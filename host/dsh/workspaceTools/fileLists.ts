// Handles `workspace_list` and `workspace_search`: lists the files of the case, or finds files by their names. The
// agent doesn't get any text from the files.
import { isBlank, isFilled, isTextUpTo, isWholeNumber, textOrEmpty } from '#shared/simpleValues.ts';
import { createOwnNameSearch, formatFileNameForModel, formatNameForList } from '../resourceContext/index.ts';
import { answerCall, refuseCall } from '../tools/toolCall.ts';
import { askingSessionOf, type ToolEndpointOutcome } from '../tools/toolServices.ts';
import {
  createDefaultWorkspaceFileListSource,
  type WorkspaceFileListRow,
  type WorkspaceFileListSource,
} from './fileListSource.ts';
import type { WorkspaceCall, WorkspaceToolDeps } from './service.ts';

export interface FileListDeps {
  /**
   * If this is missing, the local workspace is used. A result of null is answered like a store
   * that is unavailable.
   */
  readonly getListSource?: () => Promise<WorkspaceFileListSource | null>;
}

const WORKSPACE_LIST_PAGE_SIZE_DEFAULT = 50;
/**
 * The refusal texts below repeat the limits 200, 20 and 128 as plain text, so change them
 * together.
 */
const WORKSPACE_LIST_PAGE_SIZE_MAX = 200;
const WORKSPACE_SEARCH_LIMIT_DEFAULT = 10;
const WORKSPACE_SEARCH_LIMIT_MAX = 20;
const WORKSPACE_SEARCH_QUERY_MAX = 128;

/**
 * Keeps nothing between pages: each call fetches and sorts the rows again, and the token only says
 * where to go on.
 */
export async function handleListCall(
  call: WorkspaceCall,
  deps: WorkspaceToolDeps,
): Promise<ToolEndpointOutcome> {
  const { pageSize = WORKSPACE_LIST_PAGE_SIZE_DEFAULT, pageToken } = call.input;
  // The input is checked before `authorizeAndListFiles`, so that nobody is asked to approve a call
  // that can't succeed.
  if (!isWholeNumber(pageSize, 1) || pageSize > WORKSPACE_LIST_PAGE_SIZE_MAX)
    return refuseCall(400, 'WORKSPACE_LIST_FAILED', 'pageSize 必须为 1~200 的整数');
  // A missing token means the first page. An invalid one gives null and is refused, so that the
  // agent doesn't take the first page for a later one.
  const offset = pageToken === undefined ? 0 : decodeWorkspaceListPageToken(pageToken);
  if (offset === null) return refuseCall(400, 'WORKSPACE_LIST_FAILED', '分页游标无效，请从第一页重新获取');

  const args = pickInput(call, 'pageSize', 'pageToken');
  const result = await authorizeAndListFiles(call, deps, { args, reason: '助手请求查看工作空间文件清单' });
  // Only a refusal has `status`; found rows don't.
  if ('status' in result) return result;
  // With 120 rows and a page size of 50, offset 50 gives `end` 100 and the token `wlp100`. Offset
  // 100 gives `end` 150, so the last 20 files come without a token.
  const end = offset + pageSize;
  const hasNext = end < result.rows.length;
  const files = result.rows.slice(offset, end).map(toFileMeta);
  // Also true on the last page if the source itself couldn't list everything. `truncated` without
  // `pageToken` therefore means that paging won't find the rest.
  const truncated = hasNext || result.truncated;
  call.audit(`broker=${result.via}`, { fileCount: files.length, truncated });
  return answerCall({ files, truncated, ...(hasNext && { pageToken: encodeWorkspaceListPageToken(end) }) });
}

export async function handleSearchCall(
  call: WorkspaceCall,
  deps: WorkspaceToolDeps,
): Promise<ToolEndpointOutcome> {
  const { query, limit = WORKSPACE_SEARCH_LIMIT_DEFAULT } = call.input;
  if (!isTextUpTo(query, WORKSPACE_SEARCH_QUERY_MAX) || isBlank(query))
    return refuseCall(400, 'WORKSPACE_SEARCH_INVALID_QUERY', 'query 必须为 1~128 个非空白字符');
  if (!isWholeNumber(limit, 1) || limit > WORKSPACE_SEARCH_LIMIT_MAX)
    return refuseCall(400, 'WORKSPACE_SEARCH_FAILED', 'limit 必须为 1~20 的整数');

  const args = pickInput(call, 'query', 'limit');
  // Passed only by the search, so files attached to the session can be found by name but don't
  // appear in `workspace_list`.
  const sessionId = askingSessionOf(call.sessionId);
  const result = await authorizeAndListFiles(call, deps, {
    args,
    reason: '助手请求按名称搜索工作空间文件',
    sessionId,
    name: query,
  });
  if ('status' in result) return result;
  // The order must be set before the cut. With a limit of 10, twelve newer files from a matching
  // folder would otherwise push out the one file that has the name itself.
  const candidates = putNamedFilesFirst(result.rows, query).slice(0, limit).map(toFileMeta);
  const truncated = result.rows.length > limit || result.truncated;
  call.audit(`broker=${result.via}`, { fileCount: candidates.length, truncated });
  return answerCall({ candidates, truncated });
}

/** Puts files that were found only by their folders last: a folder may contain more files than the agent asks for. */
function putNamedFilesFirst(
  rows: readonly WorkspaceFileListRow[],
  query: string,
): readonly WorkspaceFileListRow[] {
  // Tests the file's own name and the name that the agent gave it. Both filters keep the order of
  // `rows`, so each group stays sorted as before.
  const matches = createOwnNameSearch(query);
  const isNamed = ({ name, nameByAgent }: WorkspaceFileListRow) =>
    matches({ name }) || (isFilled(nameByAgent) && matches({ name: nameByAgent }));
  return [...rows.filter(isNamed), ...rows.filter((row) => !isNamed(row))];
}

/** Returns the named fields of the call's input. Missing fields are left out. */
function pickInput({ input }: WorkspaceCall, ...names: readonly string[]): Record<string, unknown> {
  // A field that is present with the value undefined is kept, because `in` looks only at the key.
  return Object.fromEntries(names.filter((name) => name in input).map((name) => [name, input[name]]));
}

/**
 * Negative offsets become 0 and fractions are cut off, so that the digits fit the pattern of
 * `decodeWorkspaceListPageToken`.
 */
export function encodeWorkspaceListPageToken(offset: number): string {
  return `wlp${Math.max(0, Math.floor(offset))}`;
}

/** Returns null if the token is invalid. */
export function decodeWorkspaceListPageToken(token: unknown): number | null {
  // Accepts the whole text or nothing: `wlp100` gives 100, `wlp-1` and `wlp12a` give null. An
  // offset behind the last row is valid and leads to an empty page.
  const [, digits] = /^wlp(\d{1,7})$/.exec(textOrEmpty(token)) ?? [];
  return digits === undefined ? null : Number(digits);
}

interface FoundRows {
  /** First the files that the agent has written in this conversation, then the others. In both groups, newest first. */
  readonly rows: readonly WorkspaceFileListRow[];
  readonly truncated: boolean;
  /**
   * How the call was authorized. The handlers write it to the audit as `broker=`.
   */
  readonly via: string;
}

/**
 * Checks that the agent may see the files of the case, then returns them. With `sessionId`, includes the files that are
 * attached to this session.
 */
async function authorizeAndListFiles(
  call: WorkspaceCall,
  { activeWorkspaceId, getListSource = createDefaultWorkspaceFileListSource }: WorkspaceToolDeps,
  {
    args,
    reason,
    ...filter
  }: {
    readonly args: Record<string, unknown>;
    readonly reason: string;
    readonly sessionId?: string;
    readonly name?: string;
  },
): Promise<FoundRows | ToolEndpointOutcome> {
  // Ties each refusal to an audit entry. The audit gets a more exact reason than the agent.
  function refuse(auditReason: string, ...refusal: Parameters<typeof refuseCall>): ToolEndpointOutcome {
    call.audit(auditReason);
    return refuseCall(...refusal);
  }
  if (!call.hasConsent) call.audit('ai-read-consent-required');
  const authorization = await call.authorize(args, { reason });
  // The agent gets the same code whether the broker denied the call or the approval was rejected.
  // Only the audit tells them apart.
  if ('refusal' in authorization) {
    const code = call.toolId === 'workspace_list' ? 'WORKSPACE_LIST_DENIED' : 'WORKSPACE_SEARCH_DENIED';
    return refuse(authorization.refusal === 'denied' ? 'broker-denied' : 'approval-rejected', 403, code);
  }

  const workspaceId = activeWorkspaceId(call.sessionId);
  if (!workspaceId)
    return refuse('workspace-unavailable', 503, 'WORKSPACE_LIST_FAILED', '当前无活跃工作空间');
  const askingSessionId = askingSessionOf(call.sessionId);
  // A source that is null skips `listFiles`, and the fallback turns this into `store-unavailable`.
  // `filter` holds just `sessionId` and `name`, which `handleListCall` leaves out, so it gets the
  // files unfiltered.
  const listing = (await (await getListSource())?.listFiles({ workspaceId, askingSessionId, ...filter })) ?? {
    ok: false,
    reason: 'store-unavailable',
  };
  // A missing workspace and a forbidden one get the same answer, so the agent can't find out which
  // workspaces exist.
  if (!listing.ok)
    return listing.reason === 'store-unavailable'
      ? refuse('store-unavailable', 503, 'WORKSPACE_LIST_FAILED', '工作空间存储不可用')
      : refuse('workspace-not-accessible', 403, 'WORKSPACE_LIST_DENIED');
  // Sorts a copy, since the rows are read-only. Files from another conversation have null as
  // `nameByAgent` and count as others. The file id decides between equal times, so that the order
  // stays the same from page to page.
  const rows = [...listing.rows].sort(
    (one, other) =>
      Number(isFilled(other.nameByAgent)) - Number(isFilled(one.nameByAgent)) ||
      compareTexts(other.updatedAtRaw, one.updatedAtRaw) ||
      compareTexts(other.fileId, one.fileId),
  );
  return { rows, truncated: listing.truncated, via: authorization.via };
}

/**
 * Sorts ascending. The calls above pass `other` first to get the newest on top, which needs time
 * texts whose alphabetical order is their order in time.
 */
function compareTexts(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}

/**
 * Turns a row into what the agent sees. A size that isn't finite and a time that can't be parsed
 * become 0. `origin` has three cases: it is missing if the file isn't the agent's, null as
 * `nameByAgent` names another conversation, and a text names this one.
 */
function toFileMeta(row: WorkspaceFileListRow) {
  const { fileId, extension, sizeBytes, updatedAtRaw, nameByAgent } = row;
  return {
    fileId,
    fileName: formatFileNameForModel(row),
    fileType: extension,
    sizeBytes: Number.isFinite(sizeBytes) ? Math.max(0, Math.floor(sizeBytes)) : 0,
    updatedAt: Date.parse(updatedAtRaw) || 0,
    ...(nameByAgent !== undefined && {
      origin: nameByAgent === null ? '另一个对话写的' : `本对话写的《${formatNameForList(nameByAgent)}》`,
    }),
  };
}
