/*
 * Tests how the manager starts, retries and stops an engine, without running a real one. A fake
 * child process takes the engine's place, and a test clock replaces real time, so an hour passes
 * at once. The tests start the manager without awaiting it, advance the clock, and then compare
 * the launch times, the state and the timers that are left. The profile is written to a real
 * temporary folder, where the last engine test reads the result.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { createTestClock } from '../common/testClock.ts';
import { temporaryFolder } from '../common/testFolder.ts';
import { realFs } from './engineProfile/engineFiles.ts';
import { DEFAULT_SIDECAR_TIMEOUTS } from './runtimeConfig.ts';
import { resolveFirstStartReadinessTimeoutMs, SidecarManager, type SidecarState } from './sidecarManager.ts';
import type { EngineChild, SpawnFn } from './sidecarProcess.ts';

/** Creates a manager whose engine starts but never reports that it is ready. Creating the profile succeeds at once. */
function createSilentEngine(t: { after(clean: () => unknown): void }, { ignoresSigterm = false } = {}) {
  const folder = temporaryFolder(t);
  const clock = createTestClock();
  const launches: number[] = [];
  const spawnFn: SpawnFn = (_command, args) => {
    const child = new EventEmitter() as EventEmitter & { kill(signal: string): boolean };
    // The exit is emitted later, not during the call, so that whoever spawned or killed the child
    // can attach its listeners first.
    const exit = (code: number | null, signal: string | null) =>
      setImmediate(() => child.emit('exit', code, signal));
    child.kill = (signal) => {
      // With `ignoresSigterm`, only SIGKILL ends the child. `kill` still returns true, because the
      // signal was delivered.
      if (signal === 'SIGKILL' || !ignoresSigterm) exit(null, signal);
      return true;
    };
    // The call with `--help` belongs to the creation of the profile. It ends successfully and
    // isn't counted, so `launches` contains only real starts of the engine.
    if (args.includes('--help')) exit(0, null);
    else launches.push(clock.now());
    return child as unknown as EngineChild;
  };
  const logger = { info() {}, warn() {}, error() {}, snapshot: () => [], size: 0 };
  const manager = new SidecarManager({
    config: {
      profileName: 'test',
      resolver: { dshRoot: folder, dshHome: path.join(folder, 'home'), nodeBin: 'node' },
      timeouts: DEFAULT_SIDECAR_TIMEOUTS,
      cookieMaxAgeDays: 1,
      pathPrefix: null,
      modelGatewayRoute: null,
    },
    spawnFn,
    clock,
    fs: realFs,
    http: () => Promise.reject(new Error('no engine')),
    wsFactory: () => Promise.reject(new Error('no engine')),
    logger,
    firstStartReadinessTimeoutMs: 180_000,
    sandbox: { root: () => folder, ensureRoot: () => folder, ensureSessionFolder: () => folder, clean() {} },
  });
  const states: SidecarState[] = [];
  manager.onStateChange((state) => states.push(state));
  return { manager, clock, launches, states, folder };
}

test('an engine that starts too slowly is tried again twice, and then no more', async (t) => {
  const { manager, clock, launches, states } = createSilentEngine(t);
  const startedAt = clock.now();
  // Don't await this: the start ends only when the clock advances, which happens on the next line.
  void manager.start();
  await clock.advance(60 * 60_000);
  // The launch at 0 fails at 180, and the automatic restart fails at 210. After 30 s, the launches
  // at 240 and 270 fail by 300. After 60 s, those at 360 and 390 fail by 420, and the rest of the
  // hour stays quiet.
  const seconds = launches.map((at) => (at - startedAt) / 1_000);
  // The first launch may take 180 s, and later ones 30 s. The manager launches the engine twice and then pauses, first
  // for 30 s and then for 60 s.
  assert.deepEqual(seconds, [0, 180, 240, 270, 360, 390]);
  assert.equal(states.at(-1), 'degraded');
  assert.equal(manager.health().detail, 'readiness line not observed before timeout');
  // No timer is left, so no further attempt is planned.
  assert.deepEqual(clock.pending(), []);
});

test('a shutdown cancels the next attempt to start the engine', async (t) => {
  const { manager, clock, launches } = createSilentEngine(t);
  void manager.start();
  await clock.advance(215_000);
  // The second launch failed at 210 s, so the pause of 30 s lasts until 240 s. At 215 s, 25 s of
  // it remain.
  assert.deepEqual(clock.pending(), [25_000]);
  await manager.shutdown();
  await clock.advance(60 * 60_000);
  // These are the launches at 0 s and 180 s. Without the cancellation, the hour after the shutdown
  // would have added more.
  assert.equal(launches.length, 2);
  assert.equal(manager.currentState, 'stopped');
});

test('a shutdown waits until the engine of a failed start has ended', async (t) => {
  const { manager, clock } = createSilentEngine(t, { ignoresSigterm: true });
  void manager.start();
  // The first launch has just timed out, and the manager is already stopping its process when the
  // shutdown is requested.
  await clock.advance(180_000);
  const stopped = manager.shutdown().then(() => clock.now());
  const askedAt = clock.now();
  await clock.advance(60_000);
  // The child ignores SIGTERM, so it ends only after the full stop timeout. A shutdown that
  // overlooked this process would finish sooner.
  assert.equal((await stopped) - askedAt, DEFAULT_SIDECAR_TIMEOUTS.stopTimeoutMs);
});

test("the engine starts if its persona can't be replaced, but not if its shell can't be removed", async (t) => {
  // The shell's entry stands between two others, so the result shows that it alone was removed.
  const entries = '- id: persona\n- id: tool-bash\n- id: present\n';
  const engineVersions = [
    {
      version: '0.1.9',
      preset: 'packages/preset/agent-presets/presets/standard/agent.cordis.yml',
      content: entries,
      result: 'home/.agent-presets/hollarvine/agent.cordis.yml',
    },
    {
      version: '0.2.1',
      preset: 'packages/bundle/web-app/presets/standard.patch.yml',
      content: `- insert:\n${entries}`,
      result: 'home/profiles/test/cordis.patch.yml',
    },
  ];
  for (const { version, preset, content, result } of engineVersions) {
    const { manager, clock, launches, folder } = createSilentEngine(t);
    const writeEngineFile = (file: string, text: string) => {
      mkdirSync(path.dirname(path.join(folder, file)), { recursive: true });
      writeFileSync(path.join(folder, file), text);
    };
    writeEngineFile('apps/cli/package.json', JSON.stringify({ version }));
    // Here the shell's entry is nested, unlike in `content`. The start must fail with it before
    // any engine is launched.
    writeEngineFile(preset, '- insert:\n    - id: tool-bash\n');
    void manager.start();
    await clock.advance(1_000);
    assert.equal(manager.currentState, 'degraded');
    assert.match(manager.health().detail ?? '', /would keep the engine's own shell/);
    assert.equal(launches.length, 0);

    // The same manager can start from `degraded` once the preset is usable, so no new one is
    // needed.
    writeEngineFile(preset, content);
    void manager.start();
    await clock.advance(1_000);
    assert.equal(launches.length, 1);
    const adaptedPreset = readFileSync(path.join(folder, result), 'utf8');
    // The two remaining entries must be adjacent lines. The `m` flag lets them stand anywhere in
    // the file, as the two versions produce different files.
    assert.match(adaptedPreset, /^- id: persona\n- id: present$/m);
    await manager.shutdown();
  }
});

test('an environment variable sets the timeout of the first start, within limits', () => {
  // Surrounding spaces are accepted, and a value that is too large is reduced to 600,000 ms. Zero,
  // a unit, an exponent or a missing value gives the default of 180,000 ms.
  for (const [value, expected] of [
    [' 90000 ', 90_000],
    ['9999999', 600_000],
    ['0', 180_000],
    ['12s', 180_000],
    ['1e5', 180_000],
    [undefined, 180_000],
  ] as const)
    assert.equal(
      resolveFirstStartReadinessTimeoutMs({ MORVELIN_DSH_FIRST_START_READINESS_TIMEOUT_MS: value }),
      expected,
    );
});
