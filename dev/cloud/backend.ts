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
import { type Call, plainJson, Reply, refusal, type Subject, withData } from './service.ts';
import { createCredentials, credentialServices } from './services/credentials.ts';
import * as allSubjects from './services/index.ts';
import { createUserStates } from './userStates.ts';

const MODEL_PATH = '/morvelin/api/models/gateway/chat/completions';

export interface BackendCallRecord extends Pick<Call, 'places' | 'query' | 'headers' | 'body'> {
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
  readonly subjects?: readonly Subject[];
  /** Without one, the scripted model answers. */
  readonly realModel?: RealModel | null;
}

export async function startBackend({
  port = 0,
  stateFolder = null,
  subjects = Object.values(allSubjects),
  realModel = null,
}: BackendOptions = {}) {
  const calls: BackendCallRecord[] = [];
  const credentials = createCredentials();
  const models = createModelGateway();
  const answerModelCall = realModel ? createPassedOnModel(realModel) : models.handle;
  const states = createUserStates(stateFolder);
  const services = [credentialServices(credentials), ...subjects].flatMap(servicesOf);
  const faults = createFaults(services.map(({ name }) => name));

  const server = createServer((request, response) => {
    serve(request, response).catch((error) => {
      // Either the caller has gone, or a service is broken; whoever writes it wants to see where.
      if (response.headersSent || response.destroyed) response.destroy();
      else response.writeHead(500).end(String(error?.stack));
    });
  });

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', headers } = request;
    const { pathname: path, searchParams: query } = new URL(request.url ?? '/', 'http://backend');
    if (path === MODEL_PATH) {
      if (credentials.userOf(headers.authorization)) await answerModelCall(request, response);
      else await send(response, plainJson({ error: { message: 'credential not accepted' } }, 401));
      return;
    }
    const service = services.find((one) => one.method === method && one.path.test(path));
    const account = service && accountOf(tokenIn(headers['vokt-auth'], service.subject.token));
    const content = await buffer(request);
    const body = parseJson(content.toString());
    const asked = {
      places: service ? placesIn(path, service.path) : {},
      query,
      headers,
      body: isRecord(body) ? body : {},
    };
    calls.push({ ...asked, service: service?.name ?? null, method, path, userId: account?.userId ?? null });
    if (!service) {
      await send(response, refusal(404));
      return;
    }
    const fault = faults.take(service.name);
    if (fault === 'silence') return;
    const reply =
      replyInstead(fault) ?? (await replyOf(service, account, { ...asked, ...means(headers, content) }));
    states.save();
    if (typeof fault === 'object' && fault && 'answerAfter' in fault) await fault.answerAfter;
    await send(response, reply, fault === 'break-off');
  }

  /** What a service can use beside what it was asked. */
  function means(headers: IncomingHttpHeaders, content: Buffer): Omit<Call, keyof BackendCallRecord> {
    return {
      form: () =>
        new Response(content, { headers: { 'content-type': headers['content-type'] ?? '' } }).formData(),
      stateOf: states.of,
      pause: (pieces = 1) => pause(pieces * models.options.paceMs),
    };
  }

  async function replyOf({ subject, name }: NamedService, account: Account | undefined, call: Call) {
    let data: unknown;
    if (subject.token === 'none') data = await subject.services[name](call);
    else if (account) data = await subject.services[name]({ ...call, account, state: states.of(account) });
    else return refusal(401);
    return data instanceof Reply ? data : withData(data);
  }

  async function send(response: ServerResponse, reply: Reply, breaksOff = false): Promise<void> {
    const { status, headers, body } = reply;
    response.writeHead(status, headers);
    if (typeof body !== 'string' && !(body instanceof Uint8Array)) {
      for await (const piece of body) {
        states.save();
        if (response.destroyed) return;
        await written(response, piece);
        if (breaksOff) break;
      }
    } else await written(response, breaksOff ? body.slice(0, body.length / 2) : body);
    if (breaksOff) response.destroy();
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
  readonly subject: Subject;
  readonly name: string;
  readonly method: string;
  readonly path: RegExp;
}

function servicesOf(subject: Subject): NamedService[] {
  return Object.keys(subject.services).map((name) => {
    const [method, path] = name.split(' ');
    const pattern = path.replaceAll('.', '\\.').replace(/\{(\w+)\}/g, '(?<$1>[^/]+)');
    return { subject, name, method, path: new RegExp(`^${pattern}$`) };
  });
}

function placesIn(path: string, pattern: RegExp): Record<string, string> {
  const places = Object.entries(pattern.exec(path)?.groups ?? {});
  return Object.fromEntries(places.map(([name, text]) => [name, decodeURIComponent(text)]));
}

/** The token, where the header has the form that the services expect. */
function tokenIn(header: string | string[] | undefined, form: Subject['token']): string {
  const [, word, token] = /^(bearer )?(\S+)$/.exec(String(header)) ?? [];
  return (word !== undefined) === (form === 'bearer') ? (token ?? '') : '';
}

function replyInstead(fault: Fault | null): Reply | null {
  if (fault === 'web-page')
    return new Reply(200, { 'content-type': 'text/html' }, '<!doctype html><title>网关</title>');
  if (fault === null || typeof fault === 'string' || !('status' in fault)) return null;
  return fault.body === undefined ? refusal(fault.status) : plainJson(fault.body, fault.status);
}

/** Once it is on its way, so that breaking off afterwards leaves the caller with this much. */
function written(response: ServerResponse, piece: string | Uint8Array): Promise<void> {
  return new Promise((resolve) => void response.write(piece, () => resolve()));
}
