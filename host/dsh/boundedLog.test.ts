/*
 * Checks which entries the logger keeps, what its sinks receive and that secrets are removed. The
 * first two tests read the entries through `snapshot`. The last one writes to a temporary folder,
 * and its steps share one log file, so their order matters.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { composeSinks, createBoundedLogger, createFileSink, type LogEntry } from './boundedLog.ts';
import { createRedactor } from './redaction.ts';

const failingSink = () => {
  throw new Error('disk full');
};

test('a logger keeps its newest entries, and every sink gets each entry even if another sink fails', () => {
  const received: LogEntry[] = [];
  // The failing sink comes first, so the second one gets entries only if each sink's error is
  // caught separately.
  const sink = composeSinks([failingSink, (entry) => received.push(entry)]);
  const logger = createBoundedLogger({ capacity: 2, tag: 'dsh-bridge', sink, now: () => 7 });
  logger.info('first');
  logger.warn(null);
  logger.error(42);
  assert.equal(received.length, 3);
  assert.deepEqual(logger.snapshot(), [
    { timestamp: 7, level: 'warn', tag: 'dsh-bridge', message: '' },
    { timestamp: 7, level: 'error', tag: 'dsh-bridge', message: '42' },
  ]);

  // A capacity of 0 selects the default of 500. The loop logs 501 messages, so only `message 0` is
  // dropped.
  const defaultSizeLogger = createBoundedLogger({ capacity: 0, sink: failingSink });
  for (let count = 0; count <= 500; count += 1) defaultSizeLogger.info(`message ${count}`);
  assert.equal(defaultSizeLogger.size, 500);
  assert.equal(defaultSizeLogger.snapshot()[0].message, 'message 1');
});

test('no part of a secret is logged, even if the redactor misses some of it', () => {
  const redactor = createRedactor();
  redactor.register('launch-token');
  const logger = createBoundedLogger({ redact: redactor.redact });
  // Only the first message contains the registered token. The others depend on the sanitizer.
  for (const message of [
    'started with launch-token',
    '{"secret": "correct horse battery"}',
    '{"secret": [\n "correct horse",\n "battery"\n]}',
    '{"secret":"x","password":"correct horse battery"}',
    'cookie: a=correct; b=horse',
    'secret: "correct horse"',
  ]) {
    logger.info(message);
  }
  const logged = logger.snapshot().map((entry) => entry.message);
  assert.equal(logged[0], 'started with <redacted>');
  assert.doesNotMatch(logged.join('\n'), /launch|correct|horse|battery/);
});

test('a log file that is larger than its limit is overwritten by the next entry', (t) => {
  const folder = temporaryFolder(t);
  const filePath = join(folder, 'dsh-sidecar.log');
  const entry: LogEntry = { timestamp: 5, level: 'warn', tag: 'dsh-tray', message: 'a\nb' };
  const line = '5 [dsh-tray] [warn] a\nb\n';
  const sink = createFileSink({ filePath, maxBytes: 100 });

  // The file doesn't exist yet, so reading its size throws, and the fallback creates it by
  // appending.
  sink(entry);
  assert.equal(readFileSync(filePath, 'utf8'), line);
  // Exactly 100 bytes isn't over the limit, so the next entry is appended. That makes 124 bytes,
  // and the entry after it overwrites the file.
  writeFileSync(filePath, 'x'.repeat(100));
  sink(entry);
  assert.equal(readFileSync(filePath, 'utf8'), 'x'.repeat(100) + line);
  sink(entry);
  assert.equal(readFileSync(filePath, 'utf8'), line);

  createFileSink({ filePath: join(folder, 'missing', 'x.log') })(entry);
});
