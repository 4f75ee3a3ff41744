/*
 * Checks `capabilityForName` on names alone, with no file on the disk: first against a table of
 * sample names, then against a shared list of formats that must agree with the table in
 * fileKinds.ts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS } from '#shared/workspaceResourceRef.ts';
import { capabilityForName } from './fileKinds.ts';

test('the extension of a file decides what can be done with it', () => {
  const flags = [
    'can_preview',
    'can_read_text',
    'can_read_binary',
    'can_edit_directly',
    'can_open_system',
  ] as const;
  // Each row holds a name, its extension without the dot, the preview kind and the flags that must
  // be true. Only the last extension counts, so "archive.tar.gz" gives "gz".
  const cases: [string, string, string, ...(typeof flags)[number][]][] = [
    ['案卷/REPORT.DOCX', 'docx', 'docx', 'can_preview', 'can_read_binary', 'can_edit_directly'],
    ['a.csv', 'csv', 'sheet', 'can_preview', 'can_read_text', 'can_edit_directly'],
    ['a.pptx', 'pptx', 'pptx', 'can_preview', 'can_read_binary', 'can_open_system'],
    ['a.doc', 'doc', 'unsupported', 'can_open_system'],
    ['main.rs', 'rs', 'plaintext', 'can_preview', 'can_read_text'],
    ['archive.tar.gz', 'gz', 'unsupported'],
    ['README', '', 'unsupported'],
    ['案卷/.bashrc', '', 'unsupported'],
  ];
  for (const [name, extension, preview, ...expectedFlags] of cases) {
    const capability = capabilityForName(name);
    assert.equal(capability.file_ext, extension);
    assert.equal(capability.preview_kind, preview, name);
    // `filter` keeps the order of `flags`, so a row must list its flags in that order. Flags left
    // out must be false.
    assert.deepEqual(
      flags.filter((flag) => capability[flag]),
      expectedFlags,
      name,
    );
  }
  // "unsupported" as a preview doesn't imply a reason: ".doc" has an entry, ".exe" has none.
  assert.equal(capabilityForName('a.doc').reason, '');
  assert.equal(capabilityForName('a.exe').reason, 'FORMAT_UNSUPPORTED');
});

test('every binary format whose text can be extracted can be read as bytes', () => {
  for (const extension of WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS)
    assert.equal(capabilityForName(`a.${extension}`).can_read_binary, true, extension);
});
