/*
 * Checks the guards that decide whether an unknown value has the shape of a prompt's tool intent,
 * settings, delegation marker or attachment source. Each test passes one guard to `checkGuard`
 * with values to accept and values to refuse. Many of these come in pairs, one exactly at a limit
 * and one just beyond it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isDelegationSourceUriLike,
  isDshPromptDelegationMarker,
  isDshPromptDesensitizationSettings,
  isDshPromptLocalToolIntent,
} from './bridgeContract.ts';

function checkGuard(guard: (value: unknown) => boolean, accepted: unknown[], refused: unknown[]): void {
  for (const value of accepted) assert.equal(guard(value), true, JSON.stringify(value));
  // No guard may throw on these four extra values, whatever type it expects. The message shows
  // which value failed.
  for (const value of [...refused, null, undefined, [], 'x']) {
    assert.equal(guard(value), false, JSON.stringify(value));
  }
}

test('a local tool intent is refused if its tool id, its settings or its fields are invalid', () => {
  // `JSON.parse` creates `__proto__` as an ordinary own field, which counts as an unknown field.
  // In an object literal, it would set the prototype instead.
  checkGuard(
    isDshPromptLocalToolIntent,
    [{ toolId: 'file_desensitization', desensitization: {} }, { toolId: 'a'.repeat(64) }],
    [
      {},
      { toolId: 'a'.repeat(65) },
      { toolId: 'Read' },
      { toolId: '1read' },
      { toolId: 'read\n' },
      { toolId: 'read', desensitization: null },
      { toolId: 'read', desensitization: { maskChar: 'x' } },
      { toolId: 'read', extra: 1 },
      JSON.parse('{"toolId": "read", "__proto__": {}}'),
    ],
  );
});

test('desensitisation settings are accepted up to their limits, and invalid settings are refused', () => {
  // The JSON around the value takes 8 characters, so the whole text has exactly the given length.
  const policyOfLength = (length: number) => `{"a":"${'x'.repeat(length - 8)}"}`;
  // `new Array(1)` has a hole instead of a term, and array methods such as `every` skip holes.
  // `constructor` is a name that every plain object inherits, so looking it up with `in` would
  // find it.
  checkGuard(
    isDshPromptDesensitizationSettings,
    [
      {},
      { maskChar: '□', beautifyLayout: false, outputFormat: 'docx' },
      { extraTerms: [], supplementary: '' },
      { extraTerms: new Array(50).fill('字'.repeat(64)), supplementary: 's'.repeat(500) },
      { outputStem: 's'.repeat(120) },
      { outputStem: 'a.b' },
      { policyJson: '{}' },
      { policyJson: policyOfLength(32_768) },
    ],
    [
      { maskChar: null },
      { maskChar: '**' },
      { extraTerms: new Array(51).fill('x') },
      { extraTerms: new Array(1) },
      { extraTerms: ['  '] },
      { extraTerms: ['a\nb'] },
      { extraTerms: ['x'.repeat(65)] },
      { supplementary: 's'.repeat(501) },
      { outputStem: ' .. ' },
      { outputStem: '../a' },
      { outputStem: 's'.repeat(121) },
      { outputFormat: 'DOCX' },
      { policyJson: '[]' },
      { policyJson: 'null' },
      { policyJson: '{' },
      { policyJson: policyOfLength(32_769) },
      { constructor: 1 },
    ],
  );
});

test('a delegation marker is accepted up to its limits, and an invalid marker is refused', () => {
  // The question is exactly at its limit, and one more `x` is refused. Each character takes three
  // bytes in UTF-8, so the limit counts characters, not bytes.
  const marker = { capabilityId: 'legal.contract.review-2.x', question: '问'.repeat(20_000) };
  const attachment = { displayName: ' ', sourceUri: 'local://x', sizeBytes: 0, mimeType: '' };
  // Each refused marker differs from a valid one in a single field, so nothing else can cause the
  // refusal.
  checkGuard(
    isDshPromptDelegationMarker,
    [
      marker,
      { ...marker, selectionSnapshot: 's'.repeat(8192), attachmentRefs: new Array(8).fill(attachment) },
    ],
    [
      { ...marker, capabilityId: 'legal.contract' },
      { ...marker, capabilityId: 'legal.Contract.review' },
      { ...marker, question: ' \n' },
      { ...marker, question: `${marker.question}x` },
      { ...marker, selectionSnapshot: 's'.repeat(8193) },
      { ...marker, attachmentRefs: new Array(9).fill(attachment) },
      ...[
        { displayName: 'a/b' },
        { displayName: '' },
        { sizeBytes: -1 },
        { sizeBytes: 0.5 },
        { path: '/x' },
      ].map((change) => ({ ...marker, attachmentRefs: [{ ...attachment, ...change }] })),
    ],
  );
});

test('the source of an attachment is refused if it is a path or a malformed URI', () => {
  checkGuard(
    isDelegationSourceUriLike,
    [`local://lws_${'0'.repeat(32)}/lf_${'0'.repeat(32)}`, `cloud://${'x'.repeat(504)}`],
    [
      `cloud://${'x'.repeat(505)}`,
      'c://x',
      'FILE://x',
      '/x',
      '\\\\host\\x',
      'C:\\x',
      'cloud://a b',
      'cloud:x',
      'cloud://',
    ],
  );
});
