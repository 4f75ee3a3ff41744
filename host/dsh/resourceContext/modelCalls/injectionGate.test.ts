/*
 * Checks when text for the model is sent, withheld or fails, and how these outcomes are counted.
 * Each test registers its own consent source, prepares texts for session `s1` and compares the
 * counts. The counts live in the module and outlast a test, so each test ends by consuming them,
 * and the next one starts from zero.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MorvelinRedactionError } from './contentRedaction.ts';
import {
  AI_READ_DENIED_PLACEHOLDER,
  consumeInjectionTerminals,
  prepareWorkspaceInjectionForModel,
  registerSharedWorkspaceAiReadSource,
  type WorkspaceAiReadSource,
} from './injectionGate.ts';

const NO_COUNTS = { injected: 0, denied: 0, redaction_failed: 0, stale: 0, partial: 0 };
const consentingSource: WorkspaceAiReadSource = { aiReadFor: () => true };

test('file content is sent only if the user has clearly allowed it', () => {
  const throwError = () => {
    throw new Error('no settings');
  };
  // No source, a refusal, a truthy value that isn't `true`, and an error must all lead to a
  // denial.
  const sources = [
    null,
    { aiReadFor: () => false },
    { aiReadFor: () => 1 as never },
    { aiReadFor: throwError },
  ];
  for (const source of sources) {
    const unregister = source ? registerSharedWorkspaceAiReadSource(source) : () => {};
    const prepared = prepareWorkspaceInjectionForModel('正文', 's1');
    assert.deepEqual(prepared, { outcome: 'denied', text: AI_READ_DENIED_PLACEHOLDER });
    unregister();
  }
  assert.deepEqual(consumeInjectionTerminals('s1'), { ...NO_COUNTS, denied: 4 });
  assert.deepEqual(consumeInjectionTerminals('s1'), NO_COUNTS);
});

test('allowed text is masked with a notice, and a marker is counted only once until the counts are reset', (t) => {
  t.after(registerSharedWorkspaceAiReadSource(consentingSource));
  const prepared = prepareWorkspaceInjectionForModel('电话13800138000', 's1');
  assert.match(
    prepared.text,
    /^电话\[已脱敏:手机号\]\n（以上文件中的号码和邮箱已脱敏。.*勿据此认定两处号码一致。）$/,
  );
  // A text without a marker counts each time, and one without a session isn't counted: three calls
  // give 2.
  prepareWorkspaceInjectionForModel('正文', 's1');
  prepareWorkspaceInjectionForModel('正文', null);
  assert.deepEqual(consumeInjectionTerminals('s1'), { ...NO_COUNTS, injected: 2 });

  const replaceMarker = (occurrence: number) =>
    prepareWorkspaceInjectionForModel('正文', 's1', { token: 'wsk_1', occurrence });
  for (const occurrence of [1, 2, 1, 2]) replaceMarker(occurrence);
  assert.deepEqual(consumeInjectionTerminals('s1'), { ...NO_COUNTS, injected: 2 });
  // Consuming the counts also forgets the counted markers, so occurrence 1 counts again.
  replaceMarker(1);
  assert.deepEqual(consumeInjectionTerminals('s1'), { ...NO_COUNTS, injected: 1 });
});

test('if masking fails, the failure is counted and no text is returned', (t) => {
  t.after(registerSharedWorkspaceAiReadSource(consentingSource));
  // Masking depends on `replace`, so this makes it throw.
  t.mock.method(String.prototype, 'replace', () => {
    throw new Error('fault');
  });
  assert.throws(() => prepareWorkspaceInjectionForModel('正文', 's1'), MorvelinRedactionError);
  assert.deepEqual(consumeInjectionTerminals('s1'), { ...NO_COUNTS, redaction_failed: 1 });
});
