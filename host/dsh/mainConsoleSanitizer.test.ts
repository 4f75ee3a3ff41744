/*
 * Checks how the sanitizer is installed on a fake console and removed again, and what text single
 * arguments turn into.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installMainProcessConsoleSanitizer, sanitizeConsoleArg } from './mainConsoleSanitizer.ts';

test('what is logged to the console is sanitized until the console is restored', () => {
  const lines: unknown[][] = [];
  // All methods share this one function, so comparing a method with `write` shows whether it is
  // the original.
  const write = (...args: unknown[]) => lines.push(args);
  const target = { log: write, info: write, warn: write, error: write, debug: write, trace: write };
  const fakeConsole = target as unknown as Console;

  const restore = installMainProcessConsoleSanitizer(fakeConsole);
  const wrapped = fakeConsole.error;
  // The console is already marked as sanitized, so the function returned here, which is called at
  // once, must leave the first installation in place.
  installMainProcessConsoleSanitizer(fakeConsole)();
  assert.equal(fakeConsole.error, wrapped);
  fakeConsole.error('token=abc', { password: 'a b' }, 7, null, undefined);
  assert.deepEqual(lines, [['token=<redacted>', '{"password":"<redacted>"}', 7, null, undefined]]);

  restore();
  assert.equal(fakeConsole.error, write);
  installMainProcessConsoleSanitizer(fakeConsole);
  assert.notEqual(fakeConsole.error, write);
});

test('errors and objects are logged as sanitized text', () => {
  const error = new TypeError('at /var/log/app.log');
  error.stack = 'stack at /var/log/app.log:1';
  assert.equal(sanitizeConsoleArg(error), 'stack at app.log:1');
  error.stack = undefined;
  assert.equal(sanitizeConsoleArg(error), 'TypeError: at app.log');

  const cyclic: unknown[] = ['a'];
  cyclic.push(cyclic);
  // `JSON.stringify` throws on the cycle, so the array itself is converted to text, where its
  // reference to itself becomes empty.
  assert.equal(sanitizeConsoleArg(cyclic), 'a,');
  assert.equal(sanitizeConsoleArg({ toJSON: () => undefined }), '[object Object]');
  // The opening `["` and 8190 letters make up the 8192 characters that are kept before the `…`.
  assert.equal(sanitizeConsoleArg(['x'.repeat(10_000)]), `["${'x'.repeat(8190)}…`);
});
