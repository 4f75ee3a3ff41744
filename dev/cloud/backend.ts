// A stand-in for the maker's cloud backend: a real HTTP server that signs people in, issues model credentials,
// answers configuration calls and serves a model. It keeps what it was asked and can refuse, hang and break off.
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { ACCOUNTS, type Account, accountOf, tokenOf } from './accounts.ts';
import { createCredentials } from './credentials.ts';
import { createModelGateway } from './modelGateway.ts';

const API = '/morvelin/api';

export interface BackendCallRecord {
  readonly method: string;
  readonly path: string;
  readonly userId: string | null;
  readonly body: Record<string, unknown>;
}

/** What to do with calls of a path instead of answering them: a status, silence, or half an answer. */
export type BackendFault = number | 'hang' | 'break-off';

interface Call {
  readonly account: Account;
  readonly body: Record<string, unknown>;
}

/** What goes into the answer's `data`; null refuses with 422. */
type Service = (call: Call) => unknown;

export async function startBackend({ port = 0 } = {}) {
  const calls: BackendCallRecord[] = [];
  const faults = new Map<string, BackendFault>();
  const credentials = createCredentials();
  const models = createModelGateway();

  const services: Readonly<Record<string, Service>> = {
    [`POST ${API}/models/gateway/credentials/issue`]: ({ account, body }) => credentials.issue(account, body),
    [`POST ${API}/models/gateway/credentials/renew`]: ({ account, body }) => credentials.renew(account, body),
    [`POST ${API}/models/gateway/credentials/revoke`]: ({ account, body }) =>
      credentials.revoke(account, body),
    [`GET ${API}/cloud-agent/effective-config`]: ({ account }) => ({
      pc_enabled: true,
      tools: account.tools,
    }),
    [`GET ${API}/cloud-agent/policy`]: ({ account }) => rolloutPolicy(account),
    [`POST ${API}/devices/register`]: ({ body }) => ({ device_id: body.device_id }),
    [`GET ${API}/account`]: ({ account }) => ({ userId: account.userId, name: account.name }),
  };

  const server = createServer((request, response) => {
    // A caller that breaks off in the middle must not end the process.
    serve(request, response).catch(() => response.destroy());
  });

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? '/', 'http://backend');
    const fault = faults.get(pathname);
    if (fault === 'hang') return;
    if (typeof fault === 'number') {
      answer(response, fault, { success: false, message: 'refused' });
      return;
    }
    if (pathname === `${API}/models/gateway/chat/completions`) {
      if (credentials.userOf(request.headers.authorization)) await models.handle(request, response);
      else answer(response, 401, { error: { message: 'credential not accepted' } });
      return;
    }
    const account = accountOf(request.headers['vokt-auth'] as string | undefined);
    const method = request.method ?? 'GET';
    const body = (await json(request).catch(() => ({}))) as Record<string, unknown>;
    calls.push({ method, path: pathname, userId: account?.userId ?? null, body });
    if (fault === 'break-off') {
      response.writeHead(200, { 'content-type': 'application/json' }).write('{"data":');
      response.destroy();
    } else if (pathname === '/') answer(response, 200, { data: {} });
    else if (pathname === `${API}/sign-in`) signIn(response, body);
    else {
      const service = services[`${method} ${pathname}`];
      if (!service) answer(response, 404, { success: false });
      else if (!account) answer(response, 401, { success: false });
      else {
        const data = service({ account, body });
        answer(response, data === null ? 422 : 200, { success: data !== null, data });
      }
    }
  }

  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    calls,
    faults,
    credentials,
    models,
    async close(): Promise<void> {
      server.closeAllConnections();
      server.close();
    },
  };
}

export type StandInBackend = Awaited<ReturnType<typeof startBackend>>;

/** Without a user it tells who can sign in. */
function signIn(response: ServerResponse, { userId }: Record<string, unknown>): void {
  const account = ACCOUNTS.find((one) => one.userId === userId);
  if (account) answer(response, 200, { data: { token: tokenOf(account), userId, name: account.name } });
  else
    answer(response, 200, {
      data: { accounts: ACCOUNTS.map(({ userId: id, name }) => ({ userId: id, name })) },
    });
}

const rolloutPolicy = ({ userId }: Account) => ({
  rollout_mode: 'full',
  user_allowlist: [],
  device_allowlist: [],
  user_denylist: [],
  device_denylist: [],
  version_min: null,
  version_max: null,
  percent: 100,
  salt: 'stand-in',
  policy_revision: '1',
  expires_at: null,
  resolved_user_id: userId,
});

function answer(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(body));
}
