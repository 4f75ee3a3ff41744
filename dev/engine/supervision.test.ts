// Tests how the host starts, restarts and stops the engine. Uses the stand-in engine.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { cpSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { after, before, test } from 'node:test';
import { realClock } from '../../host/common/clock.ts';
import { temporaryFolder } from '../../host/common/testFolder.ts';
import { createBoundedLogger } from '../../host/dsh/boundedLog.ts';
import { realFs } from '../../host/dsh/engineProfile/engineFiles.ts';
import { registerSharedPreExecuteDecisionSource } from '../../host/dsh/permissionBroker/index.ts';
import { createRedactor } from '../../host/dsh/redaction.ts';
import { DEFAULT_SIDECAR_TIMEOUTS, defaultModelGatewayRoute } from '../../host/dsh/runtimeConfig.ts';
import { defaultSidecarWsFactory } from '../../host/dsh/sidecarClient/sidecarStreams.ts';
import { defaultSidecarHttp } from '../../host/dsh/sidecarClient.ts';
import { SidecarManager, type SidecarManagerDeps, type SidecarState } from '../../host/dsh/sidecarManager.ts';
import type { SpawnFn } from '../../host/dsh/sidecarProcess.ts';
import { createSidecarSandboxController } from '../../host/dsh/sidecarSandbox.ts';
import { buildPlugIns } from '../../scripts/build.ts';
import { LAUNCH_FAULTS_ENV } from './faults.ts';
import { ENGINE_ROOT } from './testEngine.ts';

/**
 * Runs a real `SidecarManager` against engine processes that are really spawned, and judges it by
 * its states, its log and its child processes. `createSupervisedEngine` wires the manager with the
 * real clock, file system and HTTP client. Its `spawnFn` starts every process, so it can inject
 * faults and keep the children for the tests to count or kill. The plug-ins must be built before
 * the first test, because each manager gets their folders in its config.
 */
const TOOLS_ROOT = path.join(ENGINE_ROOT, '../../dsh-tools');
const TOOLS = ['workspace-tools', 'permission-broker-guard'];
const TOKEN = 'mgw_secret-credential-0001';

/** The engine's plug-ins are built in this folder, so that these tests need no earlier build. */
const builtTools = temporaryFolder({ after });
before(async () => {
  await buildPlugIns(builtTools);
  // The manager gets these folders as `sourceDir`. The package.json comes from the source tree and
  // lands at the same relative path, such as workspace-tools/package.json.
  for (const file of TOOLS.map((name) => path.join(name, 'package.json')))
    cpSync(path.join(TOOLS_ROOT, file), path.join(builtTools, file));
});

/**
 * Creates a `SidecarManager` for the stand-in engine. Also returns the log, the manager's states and all processes that
 * it has started.
 */
function createSupervisedEngine(
  t: { after(clean: () => unknown): void },
  { faults = () => '', ...overrides }: { faults?: () => string } & Partial<SidecarManagerDeps> = {},
) {
  // The folder holds both the engine's home and the sandbox, and each call makes a new one. So the
  // managers that one test creates in a loop share no files.
  const folder = mkdtempSync(path.join(tmpdir(), 'supervision-'));
  const processes: ChildProcess[] = [];
  // `faults()` is read again at each spawn, and the profile init and every restart get its value
  // too. The children are kept in the order in which they started, so `processes.at(-1)` is the
  // newest.
  const spawnFn: SpawnFn = (command, args, { env, cwd }) => {
    const child = spawn(command, args, {
      env: { ...env, [LAUNCH_FAULTS_ENV]: faults() },
      cwd,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    processes.push(child);
    return child as unknown as ReturnType<SpawnFn>;
  };
  // The logger and the manager share this redactor, so whatever is registered with it on the
  // manager's side is also removed from the log.
  const redactor = createRedactor();
  const logger = createBoundedLogger({ redact: (text) => redactor.redact(text) });
  const tool = (name: string) => ({ enabled: true, sourceDir: path.join(builtTools, name) });
  // The overrides are spread last, so a test can replace any dependency, such as `http`.
  const manager = new SidecarManager({
    config: {
      profileName: 'test',
      resolver: { dshRoot: ENGINE_ROOT, dshHome: path.join(folder, 'home'), nodeBin: process.execPath },
      timeouts: { ...DEFAULT_SIDECAR_TIMEOUTS, stopTimeoutMs: 300 },
      cookieMaxAgeDays: 1,
      pathPrefix: null,
      modelGatewayRoute: defaultModelGatewayRoute('http://127.0.0.1:9'),
      workspaceTools: tool('workspace-tools'),
    },
    preExecuteGuard: tool('permission-broker-guard'),
    spawnFn,
    clock: realClock,
    fs: realFs,
    http: defaultSidecarHttp,
    wsFactory: defaultSidecarWsFactory,
    logger,
    redactor,
    gatewayTokenProvider: () => TOKEN,
    sandbox: createSidecarSandboxController({ tempDir: () => folder }),
    ...overrides,
  });
  // The listener is added before any start. So the list holds each change from the first
  // 'starting' on, but not the state before it.
  const states: SidecarState[] = [];
  manager.onStateChange((state) => states.push(state));
  // The manager is closed first, because the engine's home is in the folder that is deleted next.
  t.after(async () => {
    await manager.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    manager,
    states,
    processes,
    folder,
    log: () => logger.snapshot().map(({ message }) => message),
    // A process that exits by itself sets `exitCode`, and a killed one sets only `signalCode`. So
    // both must be null for a process that is still alive.
    countAlive: () =>
      processes.filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null).length,
    // Waits for the next change to this state and ignores the current one. So it must be called
    // before the action that causes the change, as in the crash test.
    waitForState: (wanted: SidecarState) =>
      new Promise<void>((resolve) => {
        const unsubscribe = manager.onStateChange((state) => {
          if (state !== wanted) return;
          unsubscribe();
          resolve();
        });
      }),
  };
}

test('an engine that prints its whole environment leaves no secret in the log', async (t) => {
  // Registering returns the function that undoes it. `t.after` calls this function, so the source
  // doesn't last into the tests below.
  t.after(registerSharedPreExecuteDecisionSource({ decide: () => ({ kind: 'ask' }) } as never));
  const { manager, log, processes } = createSupervisedEngine(t, { faults: () => 'print-environment' });
  await manager.start();
  assert.equal(manager.currentState, 'ready', log().join('\n'));
  const printed = log().join('\n');
  // The two names prove that the environment was printed and reached the log. Without them, the
  // checks for missing secrets would also pass on an empty log.
  assert.match(printed, /MORVELIN_WORKSPACE_TOOL_TOKEN/);
  assert.match(printed, /MORVELIN_PREEXEC_GUARD_TOKEN/);
  assert.ok(!printed.includes(TOKEN));
  // No run of 48 hexadecimal digits, which is 24 bytes, may be left, not even inside a longer
  // text.
  assert.doesNotMatch(printed, /[0-9a-f]{48}/);
  assert.match(printed, /profile init: initialized/);

  await manager.restart({ shouldKeepSandbox: true });
  assert.equal(manager.currentState, 'ready');
  assert.match(log().join('\n'), /profile init skipped/);
  // The first start spawns two processes, the profile init and the engine. The restart skips the
  // init and adds only an engine, which makes three.
  assert.equal(processes.length, 3);
});

test('drafts in the sandbox survive a controlled restart, but not a shutdown', async (t) => {
  const { manager, folder } = createSupervisedEngine(t);
  await manager.start();
  const createdIds: string[] = [];
  manager.setOnSessionCreatedHook((id) => createdIds.push(id));
  const session = await manager.getClient()?.sessionCreate({ cwd: '/' });
  // This also fails if there is no client: the expected list would then be `[undefined]`, but the
  // hook's list would be empty.
  assert.deepEqual(createdIds, [session?.sessionId]);
  // A second controller with the same `tempDir` is asked for the path, so the manager's own
  // controller needn't be exposed. The path is used again after the next start.
  const draft = path.join(createSidecarSandboxController({ tempDir: () => folder }).root(), 'draft.md');
  writeFileSync(draft, '草稿');
  await manager.restart({ shouldKeepSandbox: true });
  assert.ok(existsSync(draft));
  await manager.shutdown();
  assert.ok(!existsSync(draft));

  await manager.start();
  // `writeFileSync` creates no folders, so this line also needs the new start to have the sandbox
  // folder ready.
  writeFileSync(draft, '草稿');
  manager.closeAtOnce();
  assert.ok(!existsSync(draft), 'closeAtOnce deletes the drafts before it returns');
});

test('the engine is restarted after its first crash, but not after the second', async (t) => {
  const { manager, states, processes, waitForState, countAlive } = createSupervisedEngine(t);
  await manager.start();
  // The manager is already ready here, so this promise stands for the second 'ready', after the
  // restart.
  const back = waitForState('ready');
  processes.at(-1)?.kill('SIGKILL');
  await back;
  const crashed = waitForState('crashed');
  // `at(-1)` is read again and now gives the engine that replaced the first one.
  processes.at(-1)?.kill('SIGKILL');
  await crashed;
  assert.deepEqual(states, ['starting', 'ready', 'starting', 'ready', 'crashed']);
  assert.equal(manager.health().detail, 'sidecar process exited unexpectedly');
  assert.equal(manager.getClient(), null);
  await manager.retry();
  assert.equal(manager.currentState, 'ready');
  // Of all processes started so far, only the engine from the retry may be left.
  assert.equal(countAlive(), 1);
});

test('a refused cookie is reported only if the engine that refused it is still in use', async (t) => {
  const refusals: string[] = [];
  // Two gates hold back one answer: `answered` opens when the engine has replied, and `release`
  // lets the client see the reply.
  const [answered, release] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const { manager } = createSupervisedEngine(t, {
    onCookieRefused: () => void refusals.push('refused'),
    async http(url, init) {
      // The request is really made before the wait, so the old engine has already refused the
      // cookie when the restart begins.
      const answer = await defaultSidecarHttp(url, init);
      if (init.body?.includes('late')) {
        answered.resolve();
        await release.promise;
      }
      return answer;
    },
  });
  await manager.start();
  const client = manager.getClient()!;
  await fetch(`${client.origin}/faults`, { method: 'POST', body: 'forget-cookies' });
  await assert.rejects(client.sessionCancel('s1'), { name: 'SidecarAuthError' });
  assert.equal(refusals.length, 1);
  // Not awaited yet, because the call can settle only after `release`. The restart happens in
  // between, so the refusal comes from an engine that is no longer in use: the call still rejects,
  // but the count stays at 1.
  const refused = assert.rejects(client.sessionCancel('late'), { name: 'SidecarAuthError' });
  await answered.promise;
  await manager.restart();
  release.resolve();
  await refused;
  assert.equal(refusals.length, 1);
});

test('a shutdown stops an engine that is still starting, whatever step it has reached', async (t) => {
  for (const faults of ['slow-profile', 'never-ready', 'never-ready,ignore-sigterm']) {
    const { manager, processes, countAlive, states } = createSupervisedEngine(t, { faults: () => faults });
    const starting = manager.start();
    // With 'slow-profile', one process means that the profile init is running. In the other cases,
    // the second process is the engine itself, which never becomes ready.
    while (processes.length < (faults === 'slow-profile' ? 1 : 2)) await new Promise(setImmediate);
    await Promise.all([manager.shutdown(), starting]);
    // The shutdown may resolve before Node has noted the exit of every child, so this polls until
    // none is alive.
    while (countAlive() > 0) await new Promise((resolve) => setTimeout(resolve, 5));
    assert.deepEqual(states, ['starting', 'stopped'], faults);
  }
});

test('after quitting during a restart, no engine is running and none can be started', async (t) => {
  const { manager, countAlive, processes } = createSupervisedEngine(t);
  await manager.start();
  const restarting = manager.restart({ shouldKeepSandbox: true });
  await manager.close();
  await restarting;
  // After `close`, these calls must still resolve, but have no effect. The two processes counted
  // below are both from the first start.
  await Promise.all([manager.start(), manager.retry(), manager.restart()]);
  assert.equal(manager.currentState, 'stopped');
  assert.equal(countAlive(), 0);
  assert.equal(processes.length, 2);
});

test('if the user signs out during a restart, the engine stays stopped until the next start', async (t) => {
  const { manager, countAlive } = createSupervisedEngine(t);
  await manager.start();
  const restarting = manager.restart({ shouldKeepSandbox: true });
  // Unlike `close` in the test above, `shutdown` isn't final: it wins over the running restart,
  // but a later `start` works again.
  await manager.shutdown();
  await restarting;
  assert.equal(manager.currentState, 'stopped');
  assert.equal(countAlive(), 0);
  await manager.start();
  assert.equal(manager.currentState, 'ready');
});

test('if the engine exits at once, the start is repeated once, and then the reason is reported', async (t) => {
  const { manager, states, processes } = createSupervisedEngine(t, { faults: () => 'exit-at-once' });
  await manager.start();
  // `start` resolves even though the engine failed, so the failure shows only in the state and in
  // `health()`.
  assert.deepEqual(states, ['starting', 'starting', 'degraded']);
  assert.match(manager.health().detail ?? '', /^sidecar exited before readiness \(code=3 signal=null\)$/);
  // One profile init and two attempts to start the engine. The init isn't repeated for the second
  // attempt.
  assert.equal(processes.length, 3);
});
