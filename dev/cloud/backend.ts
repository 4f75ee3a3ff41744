// A stand-in for the maker's cloud backend: a real HTTP server that finds the service for a call, keeps what it was
// asked, and lets calls go wrong on request. The services are in services/, and service.ts tells how to write one;
// what the model says and does is in scriptedModel.ts, unless a real one answers (passedOnModel.ts).
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { pause } from '../../host/common/clock.ts';
import { isRecord, parseJson } from '../../src/services/dsh/text.ts';
import { type Account, accountOf } from './accounts.ts';
import { createFaults, type Fault } from './faults.ts';
import { createModelGateway } from './modelGateway.ts';
import { createPassedOnModel, type RealModel } from './passedOnModel.ts';
import { dataReply, plainJson, Reply, refusal, type ServiceCall, type ServiceGroup } from './service.ts';
import { createCredentials, credentialServices } from './services/credentials.ts';
import * as allServiceGroups from './services/index.ts';
import { createUserStates } from './userStates.ts';

const MODEL_PATH = '/morvelin/api/models/gateway/chat/completions';

export interface BackendCallRecord extends Pick<ServiceCall, 'places' | 'query' | 'headers' | 'body'> {
  /** As its subject names it; null where there is no such service. */
  readonly service: string | null;
  readonly method: string;
  readonly path: string;
  /** Null where the token was not accepted. */
  readonly userId: string | null;
}

export interface BackendOptions {
  readonly port?: number;
  /** The folder in which the users' states outlast a restart; without one they are kept in memory. */
  readonly stateFolder?: string | null;
  readonly serviceGroups?: readonly ServiceGroup[];
  /** Without one, the scripted model answers. */
  readonly realModel?: RealModel | null;
}

export async function startBackend({
  port = 0,
  stateFolder = null,
  serviceGroups = Object.values(allServiceGroups),
  realModel = null,
}: BackendOptions = {}) {
  const calls: BackendCallRecord[] = [];
  const credentials = createCredentials();
  const models = createModelGateway();
  const answerModelCall = realModel ? createPassedOnModel(realModel) : models.handle;
  const states = createUserStates(stateFolder);
  const services = [credentialServices(credentials), ...serviceGroups].flatMap(servicesOf);
  const faults = createFaults(services.map(({ name }) => name));

  const server = createServer((request, response) => {
    handleRequest(request, response).catch((error) => {
      // Either the caller has gone, or a service is broken; whoever writes it wants to see where.
      if (response.headersSent || response.destroyed) response.destroy();
      else response.writeHead(500).end(String(error?.stack));
    });
  });

  async function handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', headers } = request;
    const { pathname: path, searchParams: query } = new URL(request.url ?? '/', 'http://backend');
    if (path === MODEL_PATH) {
      if (credentials.userOf(headers.authorization)) await answerModelCall(request, response);
      else await send(response, plainJson({ error: { message: 'credential not accepted' } }, 401));
      return;
    }
    const service = services.find((one) => one.method === method && one.path.test(path));
    const account = service && accountOf(tokenFrom(headers['vokt-auth'], service.group.token));
    const content = await buffer(request);
    const body = parseJson(content.toString());
    const callData = {
      places: service ? placesIn(path, service.path) : {},
      query,
      headers,
      body: isRecord(body) ? body : {},
    };
    calls.push({
      ...callData,
      service: service?.name ?? null,
      method,
      path,
      userId: account?.userId ?? null,
    });
    if (!service) {
      await send(response, refusal(404));
      return;
    }
    const fault = faults.take(service.name);
    if (fault === 'silence') return;
    const reply =
      replyForFault(fault) ??
      (await callService(service, account, { ...callData, ...createCallHelpers(headers, content) }));
    states.save();
    if (typeof fault === 'object' && fault && 'answerAfter' in fault) await fault.answerAfter;
    await send(response, reply, fault === 'break-off');
  }

  /** What a service can use beside what it was asked. */
  function createCallHelpers(
    headers: IncomingHttpHeaders,
    content: Buffer,
  ): Omit<ServiceCall, keyof BackendCallRecord> {
    return {
      form: () =>
        new Response(content, { headers: { 'content-type': headers['content-type'] ?? '' } }).formData(),
      stateOf: states.of,
      pause: (pieces = 1) => pause(pieces * models.options.paceMs),
    };
  }

  async function callService({ group, name }: NamedService, account: Account | undefined, call: ServiceCall) {
    let data: unknown;
    if (group.token === 'none') data = await group.services[name](call);
    else if (account) data = await group.services[name]({ ...call, account, state: states.of(account) });
    else return refusal(401);
    return data instanceof Reply ? data : dataReply(data);
  }

  async function send(response: ServerResponse, reply: Reply, isCutShort = false): Promise<void> {
    const { status, headers, body } = reply;
    response.writeHead(status, headers);
    if (typeof body !== 'string' && !(body instanceof Uint8Array)) {
      for await (const piece of body) {
        states.save();
        if (response.destroyed) return;
        await writePiece(response, piece);
        if (isCutShort) break;
      }
    } else await writePiece(response, isCutShort ? body.slice(0, body.length / 2) : body);
    if (isCutShort) response.destroy();
    else response.end();
  }

  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Every call but those of the model, also where it was refused or went wrong. */
    calls: calls as readonly BackendCallRecord[],
    faults,
    stateOf: states.of,
    credentials,
    models,
    async close(): Promise<void> {
      server.closeAllConnections();
      server.close();
    },
  };
}

export type StandInBackend = Awaited<ReturnType<typeof startBackend>>;

interface NamedService {
  readonly group: ServiceGroup;
  readonly name: string;
  readonly method: string;
  readonly path: RegExp;
}

function servicesOf(group: ServiceGroup): NamedService[] {
  return Object.keys(group.services).map((name) => {
    const [method, path] = name.split(' ');
    const pattern = path.replaceAll('.', '\\.').replace(/\{(\w+)\}/g, '(?<$1>[^/]+)');
    return { group, name, method, path: new RegExp(`^${pattern}$`) };
  });
}

function placesIn(path: string, pattern: RegExp): Record<string, string> {
  const places = Object.entries(pattern.exec(path)?.groups ?? {});
  return Object.fromEntries(places.map(([name, text]) => [name, decodeURIComponent(text)]));
}

/** The token, where the header has the form that the services expect. */
function tokenFrom(header: string | string[] | undefined, form: ServiceGroup['token']): string {
  const [, prefix, token] = /^(bearer )?(\S+)$/.exec(String(header)) ?? [];
  return (prefix !== undefined) === (form === 'bearer') ? (token ?? '') : '';
}

function replyForFault(fault: Fault | null): Reply | null {
  if (fault === 'web-page')
    return new Reply(200, { 'content-type': 'text/html' }, '<!doctype html><title>网关</title>');
  if (fault === null || typeof fault === 'string' || !('status' in fault)) return null;
  return fault.body === undefined ? refusal(fault.status) : plainJson(fault.body, fault.status);
}

/** Once it is on its way, so that breaking off afterwards leaves the caller with this much. */
function writePiece(response: ServerResponse, piece: string | Uint8Array): Promise<void> {
  return new Promise((resolve) => void response.write(piece, () => resolve()));
}
