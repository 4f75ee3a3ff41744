// Helpers for tests of the stand-in engine. They start the engine as a separate process, connect the host's client to
// it, and record what the engine sends.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { temporaryFolder } from '../../host/common/testFolder.ts';
import { cliBinPath, sidecarStartArgs } from '../../host/dsh/runtimeConfig.ts';
import {
  defaultSidecarWsFactory,
  type SidecarFollowHandlers,
} from '../../host/dsh/sidecarClient/sidecarStreams.ts';
import { defaultSidecarHttp, SidecarClient } from '../../host/dsh/sidecarClient.ts';
import { parseReadinessLine, type SidecarReadiness } from '../../host/dsh/sidecarProtocol.ts';
import { createModelGateway } from '../backend/modelGateway.ts';
import type { RunningFault } from './faults.ts';

/**
 * Starts servers and engine processes and ties their lives to a test through `t.after`. The steps
 * build on each other: `startModel` gives an address, `engineHome` writes it into the settings,
 * and `startEngine` runs an engine on that home and returns its client. A test then sends prompts
 * with `sendPrompt` and passes the handlers of `createStreamListener` to the client to collect
 * what comes back.
 */
export const ENGINE_ROOT = import.meta.dirname;
const PROFILE = 'test';

interface CleanupRegistry {
  after(clean: () => unknown): void;
}

export async function startModel(t: CleanupRegistry) {
  const gateway = createModelGateway();
  return { ...gateway, baseURL: await startHttpServer(t, gateway.handle) };
}

/** Returns the server's address. The server is closed when the test ends. */
export async function startHttpServer(t: CleanupRegistry, handle: RequestListener): Promise<string> {
  // With port 0 the system picks a free port, so servers of parallel tests don't collide. The port
  // is known only after 'listening'.
  const server = createServer(handle).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // `close` alone waits for open connections, so a stream that never ends would keep the server
  // alive.
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Creates a home folder for the engine, with settings for the model at `baseURL`. */
export function engineHome(t: CleanupRegistry, baseURL: string, patch = '[]'): string {
  const home = temporaryFolder(t);
  // The settings hold only the name of the variable with the key. `startEngine` sets that
  // variable, so both names must stay the same.
  const provider = { apiKeyEnv: 'MODEL_KEY', api: 'openai-completions', baseURL, models: [] };
  const settings = {
    'llm-pi-ai': { providers: { gateway: provider } },
    'agent-default-model': { provider: 'gateway', model: 'standard' },
  };
  // The file is YAML, but JSON can be written to it, because YAML parsers read JSON as well.
  writeFileSync(path.join(home, 'settings.yaml'), JSON.stringify(settings));
  mkdirSync(path.join(home, 'profiles', PROFILE), { recursive: true });
  writeFileSync(path.join(home, 'profiles', PROFILE, 'cordis.patch.yml'), patch);
  return home;
}

export async function startEngine(t: CleanupRegistry, home: string) {
  // `DSH_HOME` and `MODEL_KEY` come after the test's own environment and override it. The engine's
  // error output goes straight to the test's output, while stdout is piped for the line read
  // below.
  const child = spawn(process.execPath, [cliBinPath(ENGINE_ROOT), ...sidecarStartArgs(PROFILE)], {
    env: { ...process.env, DSH_HOME: home, MODEL_KEY: 'key-1' },
    cwd: home,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The wait for the exit begins right after the spawn. So `stop` also returns if the engine has
  // already exited, or if both a test and the cleanup call it.
  const exit = once(child, 'exit');
  const stop = async () => {
    child.kill('SIGKILL');
    await exit;
  };
  t.after(stop);
  // The first line on stdout holds the address and the token, so the client can't be created
  // earlier.
  const [line] = await once(createInterface(child.stdout), 'line');
  const { baseUrl, token } = parseReadinessLine(line) as SidecarReadiness;
  const client = new SidecarClient({
    http: defaultSidecarHttp,
    wsFactory: defaultSidecarWsFactory,
    baseUrl,
    logger: { info() {}, warn() {} },
  });
  return {
    client,
    token,
    stop,
    /** Causes this fault in the running engine. */
    fault: (name: RunningFault) => fetch(`${baseUrl}/faults`, { method: 'POST', body: name }).catch(() => {}),
  };
}

/**
 * The listener casts what it receives to this type without checking it.
 */
export type EngineEvent = {
  readonly type: string;
  readonly seq: number;
  readonly data: Record<string, unknown>;
};

/** Records everything that the engine sends about a session. With `until`, a test can wait for something to arrive. */
export function createStreamListener() {
  const items: { readonly kind: string; readonly value: unknown }[] = [];
  let wake = () => {};
  // All kinds go into one list in their order of arrival, so a test can compare the positions of
  // frames and events. The end of the stream may come without a value.
  const recordAs = (kind: string) => (value?: unknown) => {
    items.push({ kind, value });
    wake();
  };
  const events = () => items.filter(({ kind }) => kind === 'event').map(({ value }) => value as EngineEvent);
  return {
    items,
    events,
    handlers: {
      onSnapshot: recordAs('snapshot'),
      onEvent: recordAs('event'),
      onAssistantStream: recordAs('frame'),
      onStreamEnd: recordAs('end'),
    } satisfies SidecarFollowHandlers,
    // Checks again after each recorded item, whatever its kind. As `wake` holds one waiter, calls
    // must not overlap.
    async until(condition: () => boolean): Promise<void> {
      while (!condition())
        await new Promise<void>((resolve) => {
          wake = resolve;
        });
    },
    // Called twice: the first call sets the count, and the second is the condition for `until`.
    // Turns that are only part of a snapshot aren't counted.
    hasEndedTurns:
      (count = 1) =>
      () =>
        events().filter(({ type }) => type === 'turn/end').length >= count,
  };
}

/**
 * Each prompt gets a new id unless the test passes one, for example to send the same request
 * twice.
 */
export const sendPrompt = (
  client: SidecarClient,
  sessionId: string,
  text: string,
  requestId: string = randomUUID(),
) => client.sessionPrompt({ requestId, sessionId, mode: 'queue', content: [{ type: 'text', text }] });
