// Searches for statutes that an answer cites although the agent hasn't found them. These searches don't go through the
// engine, and the user isn't asked for permission. Each turn may use only a few queries in total.
import { CITATION_REPAIR_MAX_QUERIES } from '#shared/citationGate/orchestrator.ts';
import { repairCallId } from '#shared/citationGate/repairCalls.ts';
import type { LegalRetrievalSupplement } from '#shared/protocol/agentRequests.ts';
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import type { BackendText } from '../../common/backendClient.ts';
import { realClock } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { toValidQuery } from '../tools/retrieval.ts';
import type { RetrievalCitation, RetrievalCitationsNotice } from '../tools/retrievedCitations.ts';
import { runtimeForSession, SERVED_RUNTIME } from '../tools/runtimeSessionRegistry.ts';
import { createPerTurnCounts } from '../tools/turnCounts.ts';
import type { LegalRetrievalDeps } from './service.ts';

/** At most this many sessions are kept in `turnKeysBySession`. */
const MAX_REPAIR_TURN_KEYS = 512;
/**
 * A key of 128 characters is accepted, and one of 129 is refused with BAD_REQUEST.
 */
const MAX_TURN_KEY_LENGTH = 128;
/**
 * Tells these searches apart in the log from the agent's, whose lines begin with the same words.
 */
const LOG_PURPOSE = 'purpose=citation_repair';

interface SupplementRequest {
  readonly sessionId: string;
  /** The turn that the queries belong to. */
  readonly turnRequestId: string;
  /**
   * Not checked yet. `run` drops the invalid ones and still includes them in `truncated`.
   */
  readonly queries: readonly unknown[];
}

/**
 * Keeps two tables that must change together: the number of queries by turn, and the turns by
 * session. The second is needed because the end of a turn is reported with the session's id, while
 * the queries are counted by the turn's. The backend call is borrowed from the agent's search, but
 * not its handler, so nothing here changes the count of the agent's calls.
 */
export function createSupplement(
  deps: LegalRetrievalDeps,
  retrieval: {
    requestBackend(
      voktToken: string,
      call: { readonly sessionId: string; readonly requestId: string },
      fields: { readonly query: string },
    ): Promise<BackendText>;
    citationsOf(answer: Readonly<Record<string, unknown>>): readonly RetrievalCitation[];
  },
) {
  const { logger, clock = realClock } = deps;
  const queryCounts = createPerTurnCounts(clock.now);
  /** The turns whose queries were counted, by session. If there are too many sessions, the first one is removed. */
  const turnKeysBySession = new Map<string, Set<string>>();

  // Refusals come before anything is counted, so a refused request doesn't use up the turn's
  // queries. A query that fails later does.
  async function run(request: SupplementRequest): Promise<LegalRetrievalSupplement> {
    const { sessionId, turnRequestId } = request;
    if (deps.backendBaseUrl === '') return refusal('BACKEND_UNAVAILABLE');
    if (sessionId === '' || turnRequestId === '' || turnRequestId.length > MAX_TURN_KEY_LENGTH)
      return refusal('BAD_REQUEST');
    const queries = request.queries.map(toValidQuery).filter((query) => query !== null);
    if (queries.length === 0) return refusal('BAD_REQUEST');
    const objection = findObjection(sessionId);
    if (objection !== null) {
      logger?.warn(`legal retrieval supplement rejected: ${objection} (${sessionId})`);
      return refusal('DENIED');
    }
    const voktToken = deps.voktTokenProvider();
    if (!voktToken) return refusal('BACKEND_UNAVAILABLE');

    // There must be no `await` between this line and `reserveQueries`. Otherwise two requests
    // could read the same number, exceed the limit together and use the same request ids.
    const used = queryCounts.of(turnRequestId);
    // With a limit of 4 and 3 used, two queries become one. `Math.max` is needed because `slice`
    // counts a negative end from the back, and would let queries through.
    const allowedQueries = queries.slice(0, Math.max(0, CITATION_REPAIR_MAX_QUERIES - used));
    const executed = allowedQueries.length;
    // Measured against all given queries, so the invalid ones are included. The warning shows the
    // number of valid ones beside it.
    const truncated = request.queries.length - executed;
    if (truncated > 0)
      logger?.warn(
        `legal retrieval supplement budget truncated: session=${sessionId} queries=${queries.length} truncated=${truncated}`,
      );
    if (executed === 0) return { ok: true, code: null, citations: [], executed, truncated };
    // Count the queries before sending them: another request for the same turn may arrive before they are answered.
    reserveQueries(sessionId, turnRequestId, executed);
    const citations: RetrievalCitation[] = [];
    // The queries run one after another, so the citations keep the order of the queries.
    for (const [index, query] of allowedQueries.entries()) {
      // The numbers continue from the earlier requests of the turn: after one used query, the next
      // two get 2 and 3.
      const requestId = repairCallId(turnRequestId, used + index + 1);
      const found = readCitations(
        await retrieval.requestBackend(voktToken, { sessionId, requestId }, { query }),
      );
      citations.push(...found);
      if (found.length > 0) reportCitations({ sessionId, callId: requestId, citations: found });
    }
    logger?.info(
      `legal retrieval ok (${LOG_PURPOSE}): hits=${citations.length} executed=${executed} truncated=${truncated} runtime=${SERVED_RUNTIME}`,
    );
    return { ok: true, code: null, citations, executed, truncated };
  }

  function findObjection(sessionId: string): string | null {
    // Only an explicit `false` forbids the search. If the function isn't given, the tool counts as
    // enabled.
    if (deps.toolFaceEnabled?.() === false) return 'tool face disabled';
    return runtimeForSession(sessionId) === SERVED_RUNTIME
      ? null
      : `session not registered as ${SERVED_RUNTIME}`;
  }

  function reserveQueries(sessionId: string, turnKey: string, queries: number): void {
    for (let count = 0; count < queries; count += 1) queryCounts.add(turnKey);
    // Only a new session can need room. When 512 are stored, the first one is cleared together
    // with its counts, so that neither table keeps turns the other has lost.
    if (!turnKeysBySession.has(sessionId) && turnKeysBySession.size >= MAX_REPAIR_TURN_KEYS) {
      // A `Map` keeps the order of insertion, and setting an existing key doesn't move it. So this
      // is the session that was added first, not the one unused for longest.
      const [[oldestSessionId]] = turnKeysBySession;
      clearTurnTerminal(oldestSessionId);
    }
    turnKeysBySession.set(sessionId, (turnKeysBySession.get(sessionId) ?? new Set()).add(turnKey));
  }

  /** Returns an empty list if the query failed, so that the other queries still run. */
  function readCitations({ status, text, failure }: BackendText): readonly RetrievalCitation[] {
    // Status 0 goes on, because there is no HTTP status to report then. Its text doesn't parse,
    // and the line below logs `failure`, such as a timeout.
    if (status !== 200 && status !== 0) {
      logFailure(`(${LOG_PURPOSE} status=${status})`);
      return [];
    }
    const answer = parseJson(text ?? '');
    if (answer === undefined) logFailure(`(${LOG_PURPOSE}): ${failure ?? 'not JSON'}`);
    // JSON that isn't an object, such as `[]`, counts as no result and isn't logged.
    return isRecord(answer) ? retrieval.citationsOf(answer) : [];
  }

  // An error in the callback is only logged. The citations are already collected, and the
  // remaining queries must still run.
  function reportCitations(notice: RetrievalCitationsNotice): void {
    try {
      deps.onCitations?.(notice);
    } catch (error) {
      logFailure(`(${LOG_PURPOSE}): ${errorText(error)}`);
    }
  }

  function logFailure(details: string): void {
    logger?.warn(`legal retrieval supplement query failed ${details}`);
  }

  // Queries counted after `endedAt` belong to the next turn and stay. Their key must stay as well,
  // or the end of that turn couldn't clear them.
  function clearTurnTerminal(sessionId: string, endedAt?: number): void {
    const turnKeys = turnKeysBySession.get(sessionId);
    for (const turnKey of turnKeys ?? []) {
      queryCounts.clear(turnKey, endedAt);
      // Deleting from a `Set` during its own loop is allowed, and the remaining keys are still
      // visited.
      if (queryCounts.of(turnKey) === 0) turnKeys?.delete(turnKey);
    }
    // An empty set would otherwise take up one of the 512 places.
    if (turnKeys?.size === 0) turnKeysBySession.delete(sessionId);
  }

  return { run, queryCount: queryCounts.of, clearTurnTerminal };
}

/**
 * Both numbers are 0 even if queries were given, so only `ok` and `code` tell a refusal from a
 * request without results.
 */
function refusal(error: 'BACKEND_UNAVAILABLE' | 'BAD_REQUEST' | 'DENIED'): LegalRetrievalSupplement {
  return { ok: false, code: `LEGAL_RETRIEVAL_${error}`, citations: [], executed: 0, truncated: 0 };
}
