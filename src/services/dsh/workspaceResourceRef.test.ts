import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isWorkspaceReadableImageExtension,
  parseWorkspaceFileRefUri,
  sanitizeDisplayName,
  truncateToUtf8ByteBudget,
  utf8ByteLength,
} from './workspaceResourceRef.ts';

const workspaceId = `lws_${'0123456789abcdef'.repeat(2)}`;
const fileId = `lf_${'0123456789abcdef'.repeat(2)}`;
const uri = `local://${workspaceId}/${fileId}`;

test('only file references in the exact form are accepted', () => {
  assert.deepEqual(parseWorkspaceFileRefUri(uri), { workspaceId, fileId });
  const others = [
    `${uri}/x`,
    `${uri}?v=1`,
    `${uri}\n`,
    uri.toUpperCase(),
    uri.replace('local', 'LOCAL'),
    uri.replace('abcdef', 'ABCDEF'),
    `local:///${fileId}`,
    `local://${workspaceId}/`,
    `local://${workspaceId}`,
    '',
    null,
    { toString: null },
  ];
  for (const other of others) assert.equal(parseWorkspaceFileRefUri(other), null, JSON.stringify(other));
});

test('a text is cut to a number of bytes without splitting a character', () => {
  const cases: [string, unknown, string, number][] = [
    ['héllo', 2, 'h', 1],
    ['héllo', 3, 'hé', 3],
    ['a😀b', 4, 'a', 1],
    ['a😀', 5, 'a😀', 5],
    ['a', 0, '', 0],
    ['a', -5, '', 0],
    ['a', 'many', '', 0],
    ['合同', Number.POSITIVE_INFINITY, '合同', 6],
  ];
  for (const [text, budget, kept, byteLength] of cases) {
    assert.deepEqual(truncateToUtf8ByteBudget(text, budget), { text: kept, byteLength });
  }
  const mixed = 'aé合😀\ud800';
  assert.equal(utf8ByteLength(mixed), Buffer.byteLength(mixed));
});

test('a display name is short and has no line breaks, quotes or brackets', () => {
  const cases: [unknown, string][] = [
    ['a/b\\c?.txt', 'a b c .txt'],
    ['\x00\x1f\x7f', ''],
    [' 「案」 \t(1)\n<b>"x" ', '「案」 1 b x'],
    [undefined, ''],
    ['x'.repeat(70), 'x'.repeat(64)],
    [`${'x'.repeat(63)}😀`, 'x'.repeat(63)],
  ];
  for (const [name, cleaned] of cases) assert.equal(sanitizeDisplayName(name), cleaned);
});

test('image extensions are found in any letter case', () => {
  assert.deepEqual([' JPG ', 'jfif', 'svg', undefined].map(isWorkspaceReadableImageExtension), [
    true,
    true,
    false,
    false,
  ]);
});
