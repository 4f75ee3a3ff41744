// Starts the built application for a test: on the stand-in shell, without a screen, and with new user data. The test
// can use the page in the window and run functions in the application's process.
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, type SuiteContext } from 'node:test';
import { type Browser, chromium, type Page } from 'playwright-core';
import { standInCommand } from '../dev/hostCommand.ts';
import type { RemoteAnswer, Shell } from '../dev/shell/remote.ts';
import { withTimeLimit } from '../host/common/clock.ts';

/** How long a test waits for the application or the page. This is enough even if several tests run at once. */
const WAITING_LIMIT_MS = 120_000;
/**
 * A shorter timeout that applies after a test has failed. The next tests on the same page may wait for something that
 * can't happen any more.
 */
const LIMIT_AFTER_FAILURE_MS = 5000;

const openedPages: Page[] = [];
// Sets the hook only in tests. The measurements in bench/ also use this file, and with a hook, Node would report them
// as tests.
if (process.env.NODE_TEST_CONTEXT)
  afterEach((context) => {
    if (!(context as SuiteContext).passed)
      for (const page of openedPages) page.setDefaultTimeout(LIMIT_AFTER_FAILURE_MS);
  });

export interface Application {
  /** The page in the main window. */
  page: Page;
  userDataDir: string;
  /**
   * Runs a function in the application's process. The function can't use the test's variables: pass what it needs as
   * `argument`. If the application ends or doesn't answer, this throws an error that contains the application's output.
   */
  run<Result, Argument = undefined>(
    action: (shell: Shell, argument: Argument) => Result,
    argument?: Argument,
  ): Promise<Awaited<Result>>;
  /** Resolves with the exit code when the application ends. */
  exited: Promise<number | null>;
  /** Returns everything that the application has printed so far. */
  output(): string;
  /** Ends the application, even if it hangs. */
  [Symbol.asyncDispose](): Promise<void>;
}

export interface StartOptions {
  env?: Record<string, string>;
  /**
   * The folder for the user data, for example that of an earlier run. Unlike the default folder, this folder isn't
   * deleted when the application ends.
   */
  userDataDir?: string;
  mainScript?: string;
}

/** Starts the application and waits until its window has loaded the page. */
export async function launchApplication(options: StartOptions = {}): Promise<Application> {
  const host = launchHost(options);
  try {
    await host.run(waitForWindow);
    const browser = await connectToBrowser(host.userDataDir);
    const page = browser.contexts()[0].pages()[0];
    page.setDefaultTimeout(WAITING_LIMIT_MS);
    openedPages.push(page);
    return {
      ...host,
      page,
      async [Symbol.asyncDispose]() {
        await browser.close().catch(() => {});
        await host[Symbol.asyncDispose]();
      },
    };
  } catch (error) {
    await host[Symbol.asyncDispose]();
    throw error;
  }
}

/** Starts the application without waiting for its window, for example if the start is expected to fail. */
export function launchHost({
  env = {},
  userDataDir,
  mainScript,
}: StartOptions = {}): Omit<Application, 'page'> {
  const dataDir = userDataDir ?? mkdtempSync(path.join(tmpdir(), 'hollarvine-test-'));
  const { program, args } = standInCommand(mainScript);
  const child = spawn(program, args, {
    cwd: path.resolve(import.meta.dirname, '..'),
    env: {
      ...process.env,
      SHELL_HEADLESS: '1',
      MORVELIN_ELECTRON_DEV: '1',
      MORVELIN_USER_DATA_DIR: dataDir,
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    serialization: 'advanced',
  });
  let output = '';
  for (const stream of [child.stdout!, child.stderr!]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  const errorWithOutput = (what: string) => new Error(`The application ${what}:\n${output}`);
  const exited = new Promise<number | null>((resolve) => child.on('close', resolve));
  const rejectedOnExit = exited.then((code) => Promise.reject(errorWithOutput(`ended with code ${code}`)));
  rejectedOnExit.catch(() => {});
  const runRemotely = createRemoteRunner(child);
  const run = ((action, argument) =>
    withTimeLimit(Promise.race([runRemotely(action, argument), rejectedOnExit]), WAITING_LIMIT_MS, () =>
      errorWithOutput('has not answered'),
    )) as Application['run'];
  return {
    userDataDir: dataDir,
    run,
    exited,
    output: () => output,
    async [Symbol.asyncDispose]() {
      if (child.connected) run(({ app }) => app.exit()).catch(() => {});
      try {
        await withTimeLimit(exited, WAITING_LIMIT_MS, () => errorWithOutput('has not ended'));
      } finally {
        child.kill('SIGKILL');
      }
      if (!userDataDir) rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}

function createRemoteRunner(child: ChildProcess) {
  const pendingCalls = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;
  child.on('message', (answer: RemoteAnswer) => {
    const call = pendingCalls.get(answer.id);
    pendingCalls.delete(answer.id);
    if ('error' in answer) call?.reject(new Error(answer.error));
    else call?.resolve(answer.value);
  });
  return (action: (...args: never[]) => unknown, argument?: unknown) => {
    const id = ++lastId;
    const call = Promise.withResolvers<unknown>();
    pendingCalls.set(id, call);
    // Ignores errors: if the process has ended, the caller already learns this from `rejectedOnExit`.
    child.send({ id, source: action.toString(), argument }, () => {});
    return call.promise;
  };
}

async function waitForWindow({ app, BrowserWindow }: Shell): Promise<void> {
  await app.whenReady();
  while (BrowserWindow.getFocusedWindow()?.webContents.isLoading() !== false) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}

function connectToBrowser(userDataDir: string): Promise<Browser> {
  const [port] = readFileSync(path.join(userDataDir, 'shell-browser/DevToolsActivePort'), 'utf8').split('\n');
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true, isLocal: true });
}
