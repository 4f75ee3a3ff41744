/*
 * Checks exact outputs of the masking: first for registered values, then for values that are
 * recognized by their label, and last for the launch token, which has its own function. The
 * redactor keeps its secrets in a closure, so each test that needs one creates its own and starts
 * with an empty set.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../common/testSpeed.ts';
import { createRedactor, MAX_REGISTERED_SECRETS, redactReadinessLine } from './redaction.ts';

test('registered secrets are masked, even if one contains another', () => {
  const redactor = createRedactor();
  // Values are trimmed and then need at least 8 characters, so `1234567` and null are ignored and
  // two secrets remain.
  for (const secret of ['12345678', ' abc12345678xyz\n', '1234567', null]) redactor.register(secret);
  assert.equal(redactor.size, 2);
  assert.equal(redactor.redact('abc12345678xyz 12345678. 1234567'), '<redacted> <redacted>. 1234567');

  // Two places are already taken: numbers 0 to 253 fill the 256, and the last two are ignored.
  // That is why `secret-255-end` stays readable below.
  for (let count = 0; count < MAX_REGISTERED_SECRETS; count += 1) redactor.register(`secret-${count}-end`);
  assert.equal(redactor.size, MAX_REGISTERED_SECRETS);
  assert.equal(redactor.redact('secret-255-end 12345678'), 'secret-255-end <redacted>');
  redactor.clear();
  assert.equal(redactor.redact('12345678'), '12345678');
});

test('tokens, cookies and secrets are masked even if they are not registered', () => {
  const { redact } = createRedactor();
  for (const [raw, masked] of [
    [null, ''],
    ['nothing to hide: notoken=abc', 'nothing to hide: notoken=abc'],
    ['/?a=1&TOKEN=abc&b=2', '/?a=1&TOKEN=<redacted>&b=2'],
    ['with token=abc "x"', 'with token=<redacted> "x"'],
    ['x-dsh-auth-9a_b=abc; path=/', 'x-dsh-auth-9a_b=<redacted>; path=/'],
    ['status cookie=dsh-auth-abc ok', 'status cookie=dsh-auth-<redacted> ok'],
    ['Cookie: a=1; b=2', 'Cookie: <redacted> b=2'],
    ['set-cookie: a=1; path=/', 'set-cookie: <redacted> path=/'],
    ['id: 7\n  secret: abc\r\nsecret: two words', 'id: 7\n  secret: <redacted>\r\nsecret: two words'],
    ['env secret=abc', 'env secret=<redacted>'],
    ['{"secret" : "abc", "n": 1}', '{"secret" : <redacted> "n": 1}'],
    ['{"secret":"a \\" b","c":"d e"} f', '{"secret":<redacted> f'],
  ]) {
    assert.equal(redact(raw), masked);
  }
});

test('the launch token is masked in the readiness line, and other lines stay unchanged', () => {
  const line = 'dsh web: https://127.0.0.1:4096/?token=';
  assert.equal(redactReadinessLine(`${line}abc def`), `${line}<redacted>`);
  // Each text breaks one condition of the pattern: it must start with the label, be a single line,
  // and have no path before the query.
  for (const other of [` ${line}abc`, `${line}abc\nnext`, 'dsh web: http://a/b/?token=abc']) {
    assert.equal(redactReadinessLine(other), other);
  }
});

test('the time for masking grows only linearly with the text', async () => {
  const { redact } = createRedactor();
  const pieces = ['dsh-auth-', 'cookie: \n', '\n', '\r', '"secret":', '"secret" ', '"', '\\"', 'secret: '];
  await assertLinearForRepeats(pieces, 150_000, (run) => {
    redact(run);
    // The opening quote makes the pattern for quoted values run over the repeated pieces too.
    redact(`"secret":"${run}`);
  });
});
