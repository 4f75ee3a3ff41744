// The engine's local web server. A client exchanges the launch token for a cookie. Then it can send commands as POST
// requests and open streams over a WebSocket.
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { runQueue } from './agentLoop.ts';
import { createFaults } from './faults.ts';
import type { EngineProfile } from './profile.ts';
import { createDecisionRequests } from './requests.ts';
import { createSessionStore, type FollowItem, type Session } from './sessions.ts';

const COOKIE_NAME = 'dsh_session';
const MAX_SNAPSHOT_RECORDS = 1_500;

class CommandError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

type CommandArguments = Readonly<Record<string, unknown>> & {
  readonly request?: Readonly<Record<string, unknown>>;
};

/** Starts the server. Returns its address, which contains the launch token. */
export async function startServer(home: string, profile: EngineProfile, port: number): Promise<string> {
  const sessions = createSessionStore(home);
  const requests = createDecisionRequests();
  const faults = createFaults();
  const cookies = createCookies(home, profile.cookieMaxAgeDays);
  let launchToken: string | null = randomBytes(16).toString('hex');

  const sessionOf = (id: unknown): Session => {
    const session = sessions.find(String(id));
    if (!session) throw new CommandError('session-not-found', 'no such session');
    return session;
  };

  const commands: Readonly<Record<string, (args: CommandArguments) => unknown>> = {
    'session/create'({ request = {} }) {
      const { id } = sessions.openSession(request.sessionId as string, request.cwd as string);
      return { sessionId: id, agentPreset: 'standard' };
    },
    'session/cancel'({ request = {} }) {
      const { turnAbort } = sessionOf(request.sessionId);
      turnAbort?.abort(new Error('cancelled'));
      return { accepted: turnAbort !== null };
    },
    'session/page'({ request = {} }) {
      // `throughSeq` is included, `beforeSeq` isn't, and the page is the end of that range. With
      // events 1 to 10, `throughSeq` 10, `beforeSeq` 8 and `maxMessages` 3, it holds 5, 6 and 7.
      const { address, throughSeq, beforeSeq = Number.POSITIVE_INFINITY, maxMessages = 200 } = request;
      const { events } = sessionOf((address as { sessionId: string }).sessionId);
      const requestedEvents = events.filter(
        ({ seq }) => seq <= Number(throughSeq) && seq < Number(beforeSeq),
      );
      return { records: requestedEvents.slice(-Number(maxMessages)).map((event) => ({ event })) };
    },
    'session/selectModel'({ request = {} }) {
      const selected = { provider: String(request.provider), model: String(request.model) };
      // Checked first, so that an unknown provider leaves the session's model as it was.
      if (!profile.providerRoute(selected.provider, selected.model))
        throw new CommandError('provider-not-found', 'no such provider');
      sessionOf(request.sessionId).model = selected;
      return { selected };
    },
    'session/prompt'({ request = {} }) {
      const session = sessionOf(request.sessionId);
      const requestId = String(request.requestId);
      // A client whose answer got lost can send the same prompt again: it's accepted, but not
      // queued a second time.
      if (!session.seenRequestIds.has(requestId)) {
        session.seenRequestIds.add(requestId);
        const content = request.content as readonly { readonly text: string }[];
        session.queue.push({ requestId, text: content.map(({ text }) => text).join('\n') });
        // Not awaited, so the command is answered while the turn still runs. Commands have to
        // return without waiting, because `runCommand` is synchronous.
        void runQueue(session, { profile, requests });
        if (session.queue.length > 0 && faults.takePending('die-with-queue'))
          setTimeout(() => faults.trigger('die'), 200);
      }
      return { accepted: true };
    },
    'commands/execute'({ agentId, line }) {
      // `/permission ask` gives the preset `ask`. An unknown line is a result of the kind `error`,
      // not a failed command, so `runCommand` still reports `ok`.
      const [command, preset] = String(line).split(' ');
      if (command !== '/permission' || !preset)
        return { result: { kind: 'error', text: `unknown: ${line}` } };
      sessionOf(agentId).preset = preset;
      return { result: { kind: 'success' } };
    },
    '$events/result'({ clientId, eventId, outcome }) {
      const { value } = outcome as { readonly value: unknown };
      // The first answer settles the request and removes it, so a second answer gets this error.
      if (!requests.answer(clientId, eventId, value))
        throw new CommandError('event-not-found', 'nothing waits');
      return null;
    },
  };

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '/', 'http://127.0.0.1');
    const commandName = url.pathname.slice('/api/'.length);
    // Comes before the cookie check, so that this very request is already refused.
    if (faults.takePending('forget-cookies')) cookies.forget();
    // The token works once, then it is null. Without the null check, a request to `/` with no
    // token would match from then on, because `get` also returns null.
    if (url.pathname === '/' && url.searchParams.get('token') === launchToken && launchToken !== null) {
      launchToken = null;
      response.writeHead(303, { location: '/', 'set-cookie': cookies.issue() }).end();
    } else if (url.pathname === '/faults') {
      faults.trigger(await text(request));
      response.end();
    } else if (!cookies.isAccepted(request.headers.cookie)) {
      response.writeHead(401).end();
    } else if (faults.takePending('answer-500')) {
      response.writeHead(500).end();
    } else if (faults.takePending('drop-request')) {
      // Reads the request and closes the connection without running the command. With
      // `drop-answer` the command does run, but the client can't tell the two cases apart.
      await text(request);
      request.socket.destroy();
    } else if (request.method === 'POST' && Object.hasOwn(commands, commandName)) {
      const { rpcId, payload } = JSON.parse(await text(request));
      const result = runCommand(() => commands[commandName](payload.args));
      // The command has run, but its answer is lost.
      if (faults.takePending('drop-answer')) request.socket.destroy();
      else respond(response, { type: 'server-response', rpcId, result });
    } else response.writeHead(url.pathname === '/' ? 200 : 404).end();
  });

  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    if (request.url !== '/api/remote.mux' || !cookies.isAccepted(request.headers.cookie)) {
      // An upgrade has no response object, so the refusal is written to the socket as raw HTTP.
      socket.end('HTTP/1.1 401 Unauthorized\r\ncontent-length: 0\r\nconnection: close\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, socket, head, (peer) => {
      if (faults.takePending('close-at-once')) {
        peer.close();
        return;
      }
      faults.trackPeer(peer);
      peer.on('message', (text) => {
        // One socket can carry several streams, so each message names the `streamId` that it
        // belongs to.
        const { streamId, endpoint, payload } = JSON.parse(String(text));
        const send = (value: unknown) => peer.send(JSON.stringify({ streamId, type: 'item', value }));
        const refuse = (code: string) =>
          peer.send(JSON.stringify({ streamId, type: 'error', error: { code, message: endpoint } }));
        // `connect` returns the function that removes the listener, so a closed socket gets no
        // more requests and its id can no longer answer.
        if (endpoint === '$events' && Object.keys(payload.args).length === 0)
          peer.on('close', requests.connect(send));
        else if (endpoint === 'session/follow') {
          const session = sessions.find(payload.args.request.address.sessionId);
          if (!session) refuse('session-not-found');
          else if (faults.takePending('tell-late'))
            setTimeout(() => startFollowing(session, peer, send), 1500);
          else startFollowing(session, peer, send);
        } else refuse('bad-request');
      });
    });
  });

  // Listens on the loopback address only. Port 0 lets the system choose a free port, so the
  // address is read back from the server.
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/?token=${launchToken}`;
}

function runCommand(command: () => unknown): unknown {
  try {
    return { ok: true, value: command() };
  } catch (error) {
    const code = error instanceof CommandError ? error.code : 'internal';
    return { ok: false, error: { code, message: (error as Error).message } };
  }
}

/**
 * Sends the session's latest events, and from then on everything new. Runs without `await`, so that no event is lost in
 * between.
 */
function startFollowing(session: Session, peer: WebSocket, send: (value: unknown) => void): void {
  // Of 2,000 events, the last 1,500 go out and `hasMore` is true; `session/page` returns the older
  // ones.
  const records = session.events.slice(-MAX_SNAPSHOT_RECORDS).map((event) => ({ event }));
  const stream = session.liveStream;
  send({
    type: 'snapshot',
    cursor: session.events.at(-1)?.seq ?? 0,
    hasMore: records.length < session.events.length,
    records,
    ...(stream && stream.length > 0 ? { assistantStream: { activeAttempt: { stream } } } : {}),
  });
  const sendItem = (item: FollowItem) => send(item);
  session.followers.add(sendItem);
  peer.on('close', () => session.followers.delete(sendItem));
}

/**
 * Creates and checks cookies. They are signed with a secret from a file in the home folder. If the file is deleted, the
 * next engine refuses the old cookies.
 */
function createCookies(home: string, maxAgeDays: number) {
  const file = path.join(home, '.credentials.yaml');
  if (!existsSync(file)) {
    mkdirSync(home, { recursive: true });
    // Written only if the file is missing, so cookies outlive a restart of the engine. The mode
    // lets only the owner read and change it.
    writeFileSync(file, `cookieSecret: ${randomBytes(32).toString('hex')}\n`, { mode: 0o600 });
  }
  // The whole text of the file is the secret, so any change to it makes the old cookies invalid.
  let secret = readFileSync(file, 'utf8');
  const sign = (id: string) => createHmac('sha256', secret).update(id).digest('hex');
  return {
    forget() {
      // Replaces the secret only in memory. The next engine reads the file again and, if it's
      // unchanged, accepts the old cookies.
      secret = randomBytes(32).toString('hex');
    },
    issue() {
      // No list of cookies is kept: the signature alone shows that the id was issued here. Seven
      // days give a `Max-Age` of 7 × 86,400 = 604,800 seconds.
      const id = randomBytes(16).toString('hex');
      const maxAge = maxAgeDays * 24 * 60 * 60;
      return `${COOKIE_NAME}=${id}.${sign(id)}; Max-Age=${maxAge}; Path=/; HttpOnly; SameSite=Strict`;
    },
    isAccepted(header: string | undefined): boolean {
      // Without a cookie the signature is missing and its buffer is empty, which never equals the
      // 64 characters of the expected one.
      const [id, signature] = (header?.split(`${COOKIE_NAME}=`)[1] ?? '').split('.');
      const given = Buffer.from(signature ?? '');
      const expected = Buffer.from(sign(id));
      // `timingSafeEqual` throws if the lengths differ, so they are compared first.
      return given.length === expected.length && timingSafeEqual(given, expected);
    },
  };
}

function respond(response: ServerResponse, value: unknown): void {
  response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(value));
}
