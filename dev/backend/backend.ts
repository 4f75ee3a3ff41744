// The stand-in for the maker's cloud backend: an HTTP server that records requests. Tests can make some requests fail.
// The services are in services/; service.ts explains how to write a service. Calls to the model are answered by
// scriptedModel.ts, or by a real model (realModel.ts).
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import { pause } from '../../host/common/clock.ts';
import { type Account, accountOf } from './accounts.ts';
import { createFaults, type Fault } from './faults.ts';
import { createModelGateway } from './modelGateway.ts';
import { createPassedOnModel, type RealModel } from './realModel.ts';
import { dataReply, errorReply, plainJson, Reply, type ServiceCall, type ServiceGroup } from './service.ts';
import { createCredentials, credentialServices } from './services/credentials.ts';
import * as allServiceGroups from './services/index.ts';
import { createUserStates } from './userStates.ts';

const MODEL_PATH = '/morvelin/api/models/gateway/chat/completions';

export interface BackendCallRecord extends Pick<ServiceCall, 'pathParams' | 'query' | 'headers' | 'body'> {
  /** Method and path of the service, such as "GET /tasks/{task}". Null if no service fits the request. */
  readonly service: string | null;
  readonly method: string;
  readonly path: string;
  /** The user to whom the token belongs. Null without a valid token, or if no service fits the request. */
  readonly userId: string | null;
}

export interface BackendOptions {
  readonly port?: number;
  /** Where the users' data is saved, so that it survives a restart. If null, the data is only kept in memory. */
  readonly stateFolder?: string | null;
  readonly serviceGroups?: readonly ServiceGroup[];
  /** The real model that answers questions. If null, the scripted model answers them. */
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
      // If a service has a bug, the caller gets the stack trace, unless a part of the response has already been sent.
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
      pathParams: service ? pathParamsIn(path, service.path) : {},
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
      await send(response, errorReply(404));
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

  /** Returns what a service gets in addition to the request's data. */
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
    else return errorReply(401);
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
    /** All requests except calls to the model. Refused and failed requests are included. */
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

function pathParamsIn(path: string, pattern: RegExp): Record<string, string> {
  const pathParams = Object.entries(pattern.exec(path)?.groups ?? {});
  return Object.fromEntries(pathParams.map(([name, text]) => [name, decodeURIComponent(text)]));
}

/** Returns the token, or an empty string if the header doesn't have the form that the service expects. */
function tokenFrom(header: string | string[] | undefined, form: ServiceGroup['token']): string {
  const [, prefix, token] = /^(bearer )?(\S+)$/.exec(String(header)) ?? [];
  return (prefix !== undefined) === (form === 'bearer') ? (token ?? '') : '';
}

function replyForFault(fault: Fault | null): Reply | null {
  if (fault === 'web-page')
    return new Reply(200, { 'content-type': 'text/html' }, '<!doctype html><title>网关</title>');
  if (fault === null || typeof fault === 'string' || !('status' in fault)) return null;
  return fault.body === undefined ? errorReply(fault.status) : plainJson(fault.body, fault.status);
}

/** Waits until the piece is sent. So the caller gets this piece even if the connection is closed afterwards. */
function writePiece(response: ServerResponse, piece: string | Uint8Array): Promise<void> {
  return new Promise((resolve) => void response.write(piece, () => resolve()));
}
