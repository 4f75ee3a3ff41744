/*
 * Checks what the logger removes from messages, how it shortens them and how it labels its lines.
 * Most cases sit right at a limit of the rules, so a small change to a pattern shows up here.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../common/testSpeed.ts';
import { createBoundedLogger } from '../boundedLog.ts';
import { documentToolsLogger, sanitizeLogText } from './logger.ts';

/**
 * The length and the hash belong to the raw message, not to the sanitized one.
 */
const digestMarker = (raw: string) =>
  `[已截断 全长=${raw.length} 指纹=${createHash('sha256').update(raw).digest('hex').slice(0, 12)}]`;

/**
 * 325 characters, so it is cut. The first 32 end in a space, which is removed before the marker is
 * added.
 */
const longText = 'plain words, '.repeat(25);
/**
 * 285 characters. The beginning is kept only up to the first wide character, which is the very
 * first one here, so just the marker remains.
 */
const chinese = `审查意见 ${'a b '.repeat(70)}`;

test('credentials, document text and paths are removed from a message, and a long message is cut', () => {
  // A Chinese piece is removed from 12 characters on, counted from an ideograph: 11 stay, and a
  // comma before the piece stays too. The last case has exactly 240 characters and isn't cut.
  const cases: readonly (readonly [raw: string, sanitized: string])[] = [
    ['Authorization: Bearer abc.def', '[redacted]'],
    ['key sk-abc123 used', 'key [redacted] used'],
    ['access-token=x, access_token=x', 'access-[redacted], access_token=x'],
    ['password="two words"', '[redacted] words"'],
    ['甲'.repeat(11), '甲'.repeat(11)],
    [`，${'甲，'.repeat(6)}end`, '，[redacted]end'],
    ['open /Users/name/case/file.docx now', 'open /[path] now'],
    [String.raw`open C:\Work\合同.docx now`, 'open [path] now'],
    ['a relative dir/file.txt, crashes=1/3', 'a relative [path], crashes=[path]'],
    ['甲a/b//c d', '[path]/c d'],
    [longText, `plain words, plain words, plain…${digestMarker(longText)}`],
    [chinese, digestMarker(chinese)],
    ['x '.repeat(120), 'x '.repeat(120)],
  ];
  for (const [raw, sanitized] of cases) assert.equal(sanitizeLogText(raw), sanitized);
});

test('the time for masking a log message grows only linearly with its length', () =>
  assertLinearForRepeats(
    ['甲a', 'a', 'token ', 'bearer ', 'a:', '甲，a', ' ', '/'],
    300_000,
    sanitizeLogText,
  ));

test('each log line begins with the name of the part that wrote it', () => {
  const delegate = createBoundedLogger();
  documentToolsLogger(delegate, 'worker').warn(undefined);
  documentToolsLogger(delegate).info('at /tmp/x');
  // Without a delegate the line is dropped, so the snapshot below has only two entries.
  documentToolsLogger(null, 'worker').error('dropped');
  assert.deepEqual(
    delegate.snapshot().map(({ level, message }) => [level, message]),
    [
      ['warn', 'document-tools/worker: '],
      ['info', 'document-tools: at /[path]'],
    ],
  );
});
