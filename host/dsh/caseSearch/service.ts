// Handles the agent's `case_search`: searches the database of judgments and returns its answer unchanged.
import { parseJson, textOrEmpty, withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendHttp, callBackend, tokenHeader } from '../../common/backendClient.ts';
import type { Clock } from '../../common/clock.ts';
import { authorizeToolCall, type ToolAuthority } from '../tools/authorizeToolCall.ts';
import { refuseCall } from '../tools/toolCall.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from '../tools/toolServices.ts';

const MAX_QUERY_LENGTH = 500;
const DEFAULT_PAGE_SIZE = 10;
const MAX_PAGE_SIZE = 20;
/** How long the request and reading the whole answer may take. */
const TIMEOUT_MS = 60_000;
/**
 * These names are used both for reading the agent's input and for writing the request, so a name
 * added here is passed on without further code.
 */
const FILTERS = [
  'case_no',
  'court',
  'case_type',
  'document_type',
  'judgment_date_start',
  'judgment_date_end',
] as const;

/**
 * Includes what `authorizeToolCall` needs, so the service can hand its own dependencies on as they
 * are.
 */
export interface CaseSearchDeps extends ToolAuthority {
  readonly datacenterBaseUrl: string;
  /** Null while nobody is signed in. */
  voktTokenProvider(): string | null;
  readonly http?: BackendHttp;
  readonly clock?: Clock;
}

export function createCaseSearchService(deps: CaseSearchDeps) {
  const { datacenterBaseUrl, voktTokenProvider, http, clock } = deps;

  return {
    // The order of the steps matters: input that can't be searched is refused before anyone is
    // asked for permission, and nothing is sent to the database before permission is given.
    async handleCaseSearch({
      authOk,
      body,
    }: Pick<ToolEndpointRequest, 'authOk' | 'body'>): Promise<ToolEndpointOutcome> {
      if (!authOk) return refuseCall(401, 'CASE_SEARCH_UNAUTHENTICATED');
      const input = parseJson(body);
      // `typeof null` is 'object', so null needs its own check. An array gets through, but has no
      // query and is refused below.
      if (typeof input !== 'object' || input === null) return refuseCall(400, 'CASE_SEARCH_BAD_REQUEST');
      const search = buildSearchRequest(input as Record<string, unknown>);
      // A missing or blank query is undefined in the request and becomes '' here. A case number
      // alone is enough for a search.
      const { keyword: query = '', case_no } = search;
      if (query === '' && case_no === undefined) return refuseQuery('query 和 case_no 至少提供一个');
      // The length is measured after trimming: 500 characters pass, 501 are refused.
      if (query.length > MAX_QUERY_LENGTH) return refuseQuery(`query 超过 ${MAX_QUERY_LENGTH} 字符上限`);

      const { requestId, sessionId, callId } = input as Record<string, unknown>;
      // The permission names the query and, if given, the case number. In a search by case number
      // alone, `query` is an empty text.
      const authorization = await authorizeToolCall(
        deps,
        {
          requestId: textOrEmpty(requestId),
          sessionId: textOrEmpty(sessionId),
          callId: textOrEmpty(callId),
          toolId: 'case_search',
          arguments: { query, ...(case_no && { case_no }) },
          capabilityVersion: 'morvelin-case-search-tools/v1',
        },
        { reason: '助手请求检索案例数据库' },
      );
      if (!authorization.ok)
        return refuseCall(
          403,
          authorization.refusal === 'denied' ? 'CASE_SEARCH_DENIED' : 'CASE_SEARCH_REJECTED',
        );
      // Read only now, because waiting for permission can take time in which the user may sign in
      // or out.
      const voktToken = voktTokenProvider();
      if (!voktToken) return refuseCall(503, 'CASE_SEARCH_UNAVAILABLE', '认证 token 不可用');

      const { status, text } = await callBackend({
        url: `${withoutTrailing(datacenterBaseUrl, '/')}/data-center/api/v1/cases/search`,
        headers: { ...tokenHeader.datacenter(voktToken), 'User-Type': 'pc' },
        json: search,
        timeoutMs: TIMEOUT_MS,
        http,
        clock,
      });
      // Status 0 means that no answer came. It is left to the next statement, which also covers an
      // answer with status 200 whose body broke off.
      if (status !== 0 && status !== 200) return buildUpstreamFailure(`datacenter 返回 ${status}`);
      // `text` is null if the request failed or the answer was incomplete.
      return text === null ? buildUpstreamFailure('datacenter 检索请求失败') : { status: 200, body: text };
    },
  };
}

/** Builds the request for the database. Invalid filters are left out. An invalid page or page size gets its default. */
function buildSearchRequest(input: Readonly<Record<string, unknown>>) {
  // A blank text or a value that isn't text becomes undefined, and JSON leaves out undefined
  // members. So the database never gets an empty filter.
  const textOf = (member: string) => textOrEmpty(input[member]).trim() || undefined;
  return {
    page: readCount(input.page) ?? 1,
    page_size: Math.min(readCount(input.page_size) ?? DEFAULT_PAGE_SIZE, MAX_PAGE_SIZE),
    keyword: textOf('query'),
    ...(Object.fromEntries(FILTERS.map((filter) => [filter, textOf(filter)])) as {
      readonly [Filter in (typeof FILTERS)[number]]?: string;
    }),
  };
}

/**
 * Rounds down and accepts only numbers from 1: 2.7 gives 2, while 0, 0.5 and the text '3' give
 * undefined, so that the caller can put in its default.
 */
function readCount(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 1 ? Math.floor(value) : undefined;
}

function refuseQuery(message: string): ToolEndpointOutcome {
  return refuseCall(400, 'CASE_SEARCH_BAD_QUERY', message);
}

/**
 * Used for an error status as well as for a lost connection or a timeout; only the message tells
 * them apart.
 */
function buildUpstreamFailure(message: string): ToolEndpointOutcome {
  return refuseCall(502, 'CASE_SEARCH_UPSTREAM_FAILED', message);
}
