/*
 * Tests the type guards that decide which URIs, record keys, references, bindings and protocol
 * versions host and page accept. URIs and keys are tried one value at a time. For records, a table
 * pairs each guard with a valid record and the faults that must each make it fail. Faults are
 * merged over the valid record, so a refusal can only come from the changed field.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  hasForbiddenContentField,
  isArtifactRef,
  isResourceBinding,
  isResourceRef,
  isSafeOpaqueUri,
  isSupportedProtocolVersion,
} from './index.ts';

const FILE_URI = `local://lws_${'0'.repeat(32)}/lf_${'a'.repeat(32)}`;

test('URIs that reveal a local path or are malformed are refused', () => {
  for (const uri of [FILE_URI, 'https://host/合同?a=1', 'ab://x'])
    assert.equal(isSafeOpaqueUri(uri), true, uri);
  const unsafe = [
    'file:///x',
    'FILE://x',
    '/tmp/x',
    '\\\\server\\share',
    'C:/x',
    'x://y',
    'mailto:x',
    'https://a b',
    'https://a\u3000b',
    'https://',
    '',
    null,
    ['https://x'],
  ];
  for (const uri of unsafe) assert.equal(isSafeOpaqueUri(uri), false, String(uri));
});

test('keys that may hold content or credentials are found in every spelling', () => {
  // 'context' is caught because it contains "text"; 'API Key' becomes "apikey" before the
  // comparison.
  for (const key of [
    'contentVersion',
    'context',
    'preview_url',
    'sessionToken',
    'rawData',
    'file-data',
    'API Key',
  ]) {
    assert.equal(hasForbiddenContentField({ [key]: 1 }), true, key);
  }
  // "dataset" contains "data", which is refused only as a whole name, and the nested `content` key
  // isn't looked at.
  assert.equal(hasForbiddenContentField({ metadata: { content: 1 }, dataset: 1, displayName: 1 }), false);
});

test('each type guard accepts a valid record and refuses each fault without throwing', () => {
  const ref = {
    uri: FILE_URI,
    kind: 'workspace-file',
    origin: 'local',
    displayName: '合同.docx',
    permissions: [],
  };
  const binding = { bindingId: 'b1', kind: 'skill', resourceId: 'r1', accessMode: 'invoke' };
  const artifact = { artifactId: 'a1', uri: FILE_URI };
  // `new Array(1)` has a hole, which `every` would skip, so such a list could pass unnoticed.
  const cases: [(value: unknown) => boolean, object, object[]][] = [
    [
      isResourceRef,
      ref,
      [
        { permissions: ['read', 'execute'] },
        { permissions: new Array(1) },
        { permissions: 'read' },
        { mimeType: null },
        { displayName: ' \u3000' },
        { kind: 'constructor' },
        { uri: 'file:///etc/passwd' },
        { contentVersion: 'v1' },
      ],
    ],
    [
      isResourceBinding,
      binding,
      [{ bindingId: 'b 1' }, { resourceId: '' }, { version: 1 }, { accessMode: 'write' }],
    ],
    [isArtifactRef, artifact, [{ artifactId: ' ' }, { uri: 'x' }, { version: null }, { text: '' }]],
  ];
  for (const [guard, valid, faults] of cases) {
    // Unknown keys such as `extra` are allowed here, unlike in the projected events.
    assert.equal(guard({ ...valid, version: 'v1', extra: true }), true, guard.name);
    for (const fault of faults) assert.equal(guard({ ...valid, ...fault }), false, JSON.stringify(fault));
    for (const value of [null, undefined, 'text', [valid], 3]) assert.equal(guard(value), false);
  }
});

test('only protocol version 0 is supported', () => {
  assert.equal(isSupportedProtocolVersion(0), true);
  for (const version of ['0', 1, 0.5, null, Number.NaN])
    assert.equal(isSupportedProtocolVersion(version), false);
});
