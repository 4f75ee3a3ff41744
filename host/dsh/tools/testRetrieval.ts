// Helpers for tests of the search tools: a fake backend whose answers the test sets, and records of what the tool has
// requested, reported and logged.
import type { BackendHttpRequest } from '../../common/backendClient.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { ClientToolRequest } from '../permissionBroker/toolDecision.ts';
import type { RetrievalCitationsNotice } from './retrievedCitations.ts';
import { registerRuntimeSession } from './runtimeSessionRegistry.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from './toolServices.ts';

export const SESSION = 'dshs_1';

/**
 * The answer of the fake backend. A string as `body` is sent unchanged, so it may be invalid JSON. An error as `body`
 * interrupts the answer. An error instead of the answer makes the request fail.
 */
type Reply = { readonly status?: number; readonly body: unknown } | Error | Promise<never>;

export function createTestCloud() {
  // The shared stores use the real time, so the test clock must start with it.
  const clock = createTestClock(Date.now());
  const requests: { readonly url: string; readonly request: BackendHttpRequest; readonly body: unknown }[] =
    [];
  const asked: ClientToolRequest[] = [];
  const notices: RetrievalCitationsNotice[] = [];
  const log: string[] = [];
  const state = {
    reply: { body: {} } as Reply,
    decision: 'allow' as 'allow' | 'ask' | 'deny',
    answer: 'allowed-once' as 'allowed-once' | 'rejected',
    token: 'user-token' as string | null,
  };
  registerRuntimeSession(SESSION, 'dsh_agent');

  const deps = {
    broker: {
      decide(request: ClientToolRequest) {
        asked.push(request);
        const capabilityKey = `tool:${request.toolId}`;
        if (state.decision === 'deny') return { kind: 'deny', reason: 'invalid-capability' } as const;
        if (state.decision === 'ask') return { kind: 'ask', capabilityKey } as const;
        return { kind: 'allow', via: 'basic-capability', capabilityKey } as const;
      },
    },
    channel: { askLocal: async () => state.answer },
    backendBaseUrl: 'https://backend.example/',
    voktTokenProvider: () => state.token,
    clock,
    logger: {
      info: (line: unknown) => void log.push(`${line}`),
      warn: (line: unknown) => void log.push(`${line}`),
    },
    async http(url: string, request: BackendHttpRequest) {
      requests.push({ url, request, body: JSON.parse(String(request.body)) });
      const reply = await state.reply;
      if (reply instanceof Error) throw reply;
      const { status = 200, body } = reply;
      return {
        status,
        async text() {
          if (body instanceof Error) throw body;
          return typeof body === 'string' ? body : JSON.stringify(body);
        },
      };
    },
    onCitations: (notice: RetrievalCitationsNotice) => void notices.push(notice),
  };
  return { deps, state, clock, requests, asked, notices, log };
}

/**
 * Returns a function that calls the tool as the engine's plug-in does. Each call gets a new request id, unless `input`
 * contains one.
 */
export function callerOf(
  toolId: string,
  handle: (request: ToolEndpointRequest) => Promise<ToolEndpointOutcome>,
) {
  let calls = 0;
  return async (input: object, more: Partial<ToolEndpointRequest> = {}) => {
    calls += 1;
    const ids = { toolId, sessionId: SESSION, requestId: `request-${calls}`, callId: `call-${calls}` };
    const body = JSON.stringify({ ...ids, ...input });
    const { status, body: answer } = await handle({ authOk: true, body, ...more });
    return { status, answer: JSON.parse(answer) as ToolAnswer };
  };
}

interface ToolAnswer {
  readonly status?: string;
  readonly marker?: string;
  readonly hint?: string;
  readonly error?: { readonly code: string; readonly extensionGranted?: true };
}

/**
 * Returns the status and the code, such as `429 WEB_SEARCH_TURN_LIMIT +`. The plus means that more calls are now
 * allowed.
 */
export function refusalOf({ status, answer }: { readonly status: number; readonly answer: ToolAnswer }) {
  return `${status} ${answer.error?.code ?? answer.status}${answer.error?.extensionGranted ? ' +' : ''}`;
}
