/*
 * Runs `fileCalled` on lists of paths and expects the file at index `expected`. That file is never
 * the first in its list, so simply returning the first one would fail each case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fileCalled } from './hostNames.ts';

test('a file is found by the name that the host uses for it, even if several files have the same name', () => {
  // A leading dot makes the file a dropped one, whose words are looked up in 对话附件/来函.txt instead
  // of its path.
  const createFileAt = (relative_path: string) => ({
    name: relative_path.slice(relative_path.lastIndexOf('/') + 1),
    relative_path,
    area: relative_path.startsWith('.') ? ('session_attachment' as const) : ('my_file' as const),
  });
  const dropped = '.attachments/来函.txt';
  for (const { hostName, paths, expected } of [
    { hostName: '来函.txt', paths: [dropped, '2023年度案件/往来函件/来函.txt'], expected: 1 },
    { hostName: '对话附件 来函.txt', paths: ['函/来函.txt', dropped], expected: 1 },
    { hostName: '来函.txt', paths: ['起诉状.txt', dropped], expected: 1 },
    { hostName: '来函.txt', paths: ['甲方/来函.txt', '来函.txt'], expected: 1 },
    { hostName: '根目录 来函.txt', paths: ['甲方/来函.txt', '来函.txt', dropped], expected: 1 },
    { hostName: '远山…张三案 来函.txt', paths: ['来函.txt', '远山公司诉张三案/来函.txt'], expected: 1 },
  ]) {
    const files = paths.map(createFileAt);
    assert.equal(fileCalled(hostName, files), files[expected], hostName);
  }
});
