import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { createTestClock } from '../common/testClock.ts';
import { createRedactor } from './redaction.ts';
import { type EngineChild, prepareDshProfile, SidecarProcess } from './sidecarProcess.ts';

/** A process that does only what the test says. */
function createFakeChild() {
  const child = Object.assign(new EventEmitter(), {
    pid: 1 as number | undefined,
    stdout: new EventEmitter(),
    stderr: new EventEmitter(),
    signals: [] as string[],
    kill(signal: string) {
      child.signals.push(signal);
      return true;
    },
  });
  return child;
}

const createLaunchDeps = (child: ReturnType<typeof createFakeChild>) => ({
  spawnFn: () => child as unknown as EngineChild,
  command: 'engine',
  args: [],
  env: {},
  clock: createTestClock(),
});

function startProcess() {
  const child = createFakeChild();
  const log: string[] = [];
  const reported: unknown[] = [];
  const addToLog = (line: unknown) => log.push(String(line));
  const deps = createLaunchDeps(child);
  const engine = SidecarProcess.start({
    ...deps,
    logger: { info: addToLog, warn: addToLog, error: addToLog },
    redactor: createRedactor(),
    readinessTimeoutMs: 1_000,
    onReadiness: ({ port }) => reported.push(port),
    onReadinessTimeout: () => reported.push('timeout'),
    onExit: (code, signal) => reported.push([code, signal]),
  });
  return { child, engine, log, reported, clock: deps.clock };
}

test("the readiness line is found once, even if it arrives in pieces, and its token isn't logged", async () => {
  const { child, log, reported, clock } = startProcess();
  const line = 'dsh web: http://127.0.0.1:4000/?token=launch-token-1\r\n';
  const output = Buffer.from(`正在启动\n${line}${line}`);
  // The output arrives in pieces that split a Chinese character and the readiness line.
  for (const [start, end] of [
    [0, 4],
    [4, 50],
    [50, output.length],
  ])
    child.stdout.emit('data', output.subarray(start, end));
  child.stderr.emit('data', 'failed for launch-token-1, and no line feed');
  child.stderr.emit('end');
  await clock.advance(5_000);
  assert.deepEqual(reported, [4000]);
  assert.deepEqual(log, [
    'sidecar stdout: 正在启动',
    'readiness: dsh web: http://127.0.0.1:4000/?token=<redacted>',
    'sidecar stdout: dsh web: http://127.0.0.1:4000/?token=<redacted>',
    'sidecar stderr: failed for <redacted>, and no line feed',
  ]);
});

test('an engine that ignores the request to stop is killed, and the wait for its end is limited', async () => {
  for (const [exitAt, expected, signals] of [
    [10, 'terminated', ['SIGTERM']],
    [110, 'killed', ['SIGTERM', 'SIGKILL']],
    [null, 'abandoned', ['SIGTERM', 'SIGKILL']],
  ] as const) {
    const { child, engine, clock } = startProcess();
    if (exitAt !== null) clock.setTimeout(() => child.emit('exit', null, 'SIGTERM'), exitAt);
    const outcome = engine.stop(100);
    await clock.advance(200);
    assert.equal(await outcome, expected);
    assert.deepEqual(child.signals, signals);
  }
});

test('stopping an engine whose program is missing succeeds at once', async () => {
  const { engine, child } = startProcess();
  child.pid = undefined;
  child.emit('error', new Error('spawn engine ENOENT'));
  assert.equal(await engine.stop(100), 'terminated');
});

test('long output without line breaks is logged in pieces', () => {
  const { child, log } = startProcess();
  const chunk = '字'.repeat(10_000);
  for (let sent = 0; sent < 10; sent += 1) child.stdout.emit('data', Buffer.from(chunk));
  child.stdout.emit('data', '\n');
  assert.ok(log.length > 2);
  assert.equal(log.map((line) => line.replace('sidecar stdout: ', '')).join(''), chunk.repeat(10));
});

test('creating the profile succeeds if the exit code is 0 or the output says that the profile already exists', async () => {
  const run = (code: number | null, ...output: string[]) => {
    const child = createFakeChild();
    const result = prepareDshProfile({ ...createLaunchDeps(child), logger: { info() {} }, timeoutMs: 1_000 });
    // The output arrives after the exit, and its last line has no line break.
    child.emit('exit', code, null);
    for (const text of output) child.stderr.emit('data', text);
    child.stdout.emit('end');
    child.stderr.emit('end');
    return result;
  };
  assert.equal(await run(0, 'already exists'), 'initialized');
  assert.equal(await run(1, 'profile test alrea', 'dy exists'), 'already-exists');
  await assert.rejects(run(2, 'x'.repeat(600), ' no disk \n'), {
    message: `profile init failed with exit code 2: ${'x'.repeat(490)} no disk`,
  });
  await assert.rejects(run(null), { message: 'profile init failed with exit code null: ' });

  const child = createFakeChild();
  const deps = createLaunchDeps(child);
  const unfinishedInit = prepareDshProfile({ ...deps, logger: { info() {} }, timeoutMs: 1_000 });
  const refused = assert.rejects(unfinishedInit, { message: 'profile init timed out' });
  await deps.clock.advance(1_000);
  await refused;
  assert.deepEqual(child.signals, ['SIGKILL']);
});
