/*
 * Runs the `next` and `answer` steps of `readNamedFile` on invented tool results, without a host.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readNamedFile } from './caseFiles.ts';

test('the model reads the file with exactly the requested name, and quotes only its text', () => {
  // The search result always comes first, and any read results follow it, as `answer` expects.
  const createTurn = (fileNames: readonly string[], ...readTexts: readonly string[]) => ({
    task: '《合同 (2).txt》写了什么？',
    question: '',
    files: [],
    results: [
      {
        tool: 'workspace_search',
        text: JSON.stringify({ candidates: fileNames.map((fileName) => ({ fileName, fileId: fileName })) }),
      },
      ...readTexts.map((text) => ({ tool: 'workspace_read', text })),
    ],
  });
  // The host removes brackets from names, so the model sees 合同 (2).txt as 合同 2 .txt.
  assert.deepEqual(readNamedFile.next(createTurn(['补充合同 2 .txt', '合同 2 .txt'])), [
    { call: { name: 'workspace_read', args: { fileId: '合同 2 .txt' } } },
  ]);
  const frame = ['一', '二', '三'];
  // Three lines before and two after are the host's frame. Of the three lines between them, two
  // are blank, so only 甲方付款 may be quoted.
  const text = [...frame, '甲方付款', ' ', '', ...frame.slice(1)].join('\n');
  assert.equal(readNamedFile.answer?.(createTurn(['合同 2 .txt'], text)).at(-1), '> 甲方付款\n\n');
});
