/*
 * These tests let the manager start real processes that run small scripts, and `started` holds
 * their process ids. A script handles one request at a time with `method`, `params` and `id`, and
 * writes lines with `say`. Where a time limit matters, a test clock is advanced by hand, so no
 * test waits for minutes. The tests follow the worker's life: start, answers, crashes and
 * restarts, time limits and shutdown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestClock } from '../../common/testClock.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { createBoundedLogger } from '../boundedLog.ts';
import { createDocumentWorkerManager } from './manager.ts';
import { startTestWorker } from './testWorker.ts';

/** A worker that first writes the lines from the request, and then answers with the request itself. */
const ECHO = `
  if (method === 'exit') process.exit(3);
  if (method === 'silence') return;
  for (const line of params.lines ?? []) say(line.replaceAll('<id>', id));
  say({ id, ok: true, result: { method, params } });
`;

/**
 * Turns the outcome of a call into one string that is easy to compare. A message that only repeats
 * the code is left out.
 */
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => 'done',
    ({ code, message }) => (code === message ? code : `${code}: ${message}`),
  );
const UNAVAILABLE = 'DOCUMENT_TOOL_WORKER_UNAVAILABLE';

test('the manager understands both forms in which the worker reports that it is ready', async (t) => {
  for (const [greeting, protocol] of [
    ['{"event":"ready"}', null],
    ['{"id":null,"result":{"event":"ready","protocol":2}}', 2],
  ] as const) {
    const { manager } = startTestWorker(t, ECHO, { greeting });
    await manager.ensure();
    assert.deepEqual(manager.status(), { running: true, restarts: 0, protocol });
  }
});

test('each call gets its own answer, whatever else the worker writes', async (t) => {
  const { manager } = startTestWorker(t, ECHO);
  const call = await manager.ensure();
  // Lines that aren't answers to a waiting call: broken JSON, an empty line, an array, an unknown
  // id and an id that is a number. The real answer follows them and must still arrive.
  const lines = ['no json', '', '[1]', '{"id":"0123456789abcdef","ok":true}', '{"id":7,"ok":true}'];
  const [odd, other] = await Promise.all([call('odd', { lines }), call('other')]);
  assert.deepEqual([odd.method, other], ['odd', { method: 'other', params: {} }]);

  // Here the extra line carries the call's own id, so it settles the call before the echo is
  // written. A missing result becomes an empty object, and a missing error gets a default code and
  // message.
  const answers: readonly (readonly [answer: string, outcome: unknown])[] = [
    ['{"id":"<id>","ok":true}\r', {}],
    ['{"id":"<id>","ok":false}', 'worker-error: worker error'],
    [
      '{"id":"<id>","ok":false,"error":{"code":"invalid-params","message":"no title"}}',
      'invalid-params: no title',
    ],
  ];
  for (const [answer, outcome] of answers) {
    const answered = call('x', { lines: [answer] });
    assert.deepEqual(await (typeof outcome === 'string' ? codeOf(answered) : answered), outcome);
  }
});

test('if the worker crashes, its calls fail, and it is restarted up to three times', async (t) => {
  const logger = createBoundedLogger();
  const { manager, started } = startTestWorker(t, ECHO, { logger });
  // Two simultaneous calls of `ensure` share one start.
  const [call, same] = await Promise.all([manager.ensure(), manager.ensure()]);
  assert.deepEqual([call === same, started.length], [true, 1]);
  // One first start and three restarts make four processes. The fourth exit raises the count to 4,
  // above the limit of 3.
  for (let crash = 1; crash <= 4; crash += 1) {
    await manager.ensure();
    // `silence` is never answered, so it is still waiting when `exit` ends the process. Both calls
    // must fail.
    const lost = await Promise.all([codeOf(call('silence')), codeOf(call('exit'))]);
    assert.deepEqual(lost, ['DOCUMENT_TOOL_WORKER_EXITED', 'DOCUMENT_TOOL_WORKER_EXITED']);
    // A call doesn't start the worker itself. After the next `ensure`, the same function reaches
    // the new process.
    assert.equal(await codeOf(call('late')), `${UNAVAILABLE}: worker not running`);
  }
  assert.equal(await codeOf(manager.ensure()), `${UNAVAILABLE}: worker restart budget exhausted`);
  assert.equal(started.length, 4);
  assert.match(manager.needsRestart() ?? '', /重新启动应用/);
  // The fourth exit logs two lines. The last one reports the used-up restarts, so the exit code is
  // in the one before it.
  assert.match(logger.snapshot().at(-2)?.message ?? '', /worker: doc worker exited \(code=3 signal=null; /);
});

test('if one file always crashes the worker, other files can still be processed', async (t) => {
  const { manager } = startTestWorker(t, ECHO);
  // Six crashes are more than the limit, but each process answers `register` first. That answer
  // sets the count back to 0, so it never exceeds 1.
  for (let crash = 1; crash <= 6; crash += 1) {
    const call = await manager.ensure();
    assert.equal((await call('register')).method, 'register');
    assert.equal(await codeOf(call('exit')), 'DOCUMENT_TOOL_WORKER_EXITED');
  }
  assert.equal((await (await manager.ensure())('next')).method, 'next');
  assert.equal(manager.needsRestart(), undefined);
});

test('the worker is unavailable if it can’t be started or isn’t ready in time', async (t) => {
  const launch = {
    pythonBin: '/no/such/program',
    pythonPath: '',
    rootDir: temporaryFolder(t),
    dshRoot: null,
  };
  const missing = createDocumentWorkerManager(launch);
  assert.match(await codeOf(missing.ensure()), /UNAVAILABLE: worker spawn failed: .*ENOENT/);
  // A program that couldn't be started doesn't count as a crash.
  assert.deepEqual(missing.status(), { running: false, restarts: 0, protocol: null });

  const clock = createTestClock();
  const { manager, started } = startTestWorker(t, ECHO, { greeting: 'wait', clock });
  const ensured = codeOf(manager.ensure());
  await clock.advance(30_000);
  assert.equal(await ensured, `${UNAVAILABLE}: worker startup timeout`);
  // `ensure` fails before the killed process is gone. The count rises only when the exit is
  // noticed, so wait for that.
  while (manager.status().restarts === 0) await new Promise(setImmediate);
  // Signal 0 only checks whether the process exists, and throws if it doesn't.
  assert.throws(() => process.kill(started[0], 0));
});

test('a call fails if the worker doesn’t answer within three minutes', async (t) => {
  const clock = createTestClock();
  const { manager } = startTestWorker(t, ECHO, { clock });
  const call = await manager.ensure();
  const unanswered = codeOf(call('silence'));
  await clock.advance(180_000);
  assert.equal(await unanswered, 'DOCUMENT_TOOL_TIMEOUT: worker call timeout: silence');
  // The time limit ends only the one call. The process goes on running and can be used without
  // another `ensure`.
  assert.equal((await call('next')).method, 'next');
});

test('a shutdown waits for the last answers, kills a worker that doesn’t exit, and is final', async (t) => {
  // This worker holds back its answer until the shutdown request arrives, and then exits. The call
  // succeeds only if answers are still accepted during the shutdown.
  const polite = startTestWorker(
    t,
    `if (method === 'shutdown') { say(last); process.exit(); } last = { id, ok: true };`,
  );
  const call = await polite.manager.ensure();
  const answered = codeOf(call('work'));
  await polite.manager.shutdown();
  assert.equal(await answered, 'done');
  assert.equal(await codeOf(polite.manager.ensure()), `${UNAVAILABLE}: worker shut down`);

  const clock = createTestClock();
  // This worker answers nothing, and its interval keeps the process alive after the shutdown
  // request, so only force ends it.
  const stubborn = startTestWorker(t, 'setInterval(() => {}, 1000);', { clock });
  const lost = codeOf((await stubborn.manager.ensure())('work'));
  // Not awaited yet: the promise resolves only after the exit, and the kill needs the clock to
  // advance first.
  const ended = stubborn.manager.shutdown(4000);
  await clock.advance(4000);
  await ended;
  assert.equal(await lost, 'DOCUMENT_TOOL_WORKER_EXITED');
  assert.throws(() => process.kill(stubborn.started[0], 0));
});
