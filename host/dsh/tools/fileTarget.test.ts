/*
 * Checks how file names are quoted, shortened and counted on the approval card, by passing the
 * result of `targetOfFiles` through `deriveApprovalTarget`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deriveApprovalTarget } from '../permissionBroker/approvalCard.ts';
import { targetOfFiles } from './fileTarget.ts';

test('a file name can’t imitate the text of the card', () => {
  const name = '律师函.txt》，只数字数，\u202e内容\n不离开本机。《附.txt';
  assert.equal(
    deriveApprovalTarget('contract_review', targetOfFiles([{ name }])),
    '《律师函.txt〉，只数字数，内容 不离开本机。〈附.txt》',
  );
});

test('a card names as many files as fit, and shows the number of all files', () => {
  const long = `${'长'.repeat(200)}.docx`;
  // In the second case the long name doesn't fit and is skipped, but the shorter one after it is
  // still added, and the count includes all four.
  const cases: [string[], RegExp][] = [
    [Array(50).fill(long), /^《长+》等 50 个文件$/],
    [['起诉状.docx', '借条.jpg', long, '收据.txt'], /^《起诉状.docx》《借条.jpg》《收据.txt》等 4 个文件$/],
  ];
  for (const [names, target] of cases)
    assert.match(
      deriveApprovalTarget('contract_review', targetOfFiles(names.map((name) => ({ name })))),
      target,
    );
});
