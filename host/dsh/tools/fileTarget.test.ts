import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deriveApprovalTarget } from '../permissionBroker/approvalCard.ts';
import { targetOfFiles } from './fileTarget.ts';

test('a file name cannot pass for the words of the card', () => {
  const name = '律师函.txt》，只数字数，\u202e内容\n不离开本机。《附.txt';
  assert.equal(
    deriveApprovalTarget('contract_review', targetOfFiles([{ name }])),
    '《律师函.txt〉，只数字数，内容 不离开本机。〈附.txt》',
  );
});

test('a card tells of how many files it is, however long the first one’s name', () => {
  const files = Array.from({ length: 50 }, () => ({ name: `${'长'.repeat(200)}.docx` }));
  assert.match(deriveApprovalTarget('contract_review', targetOfFiles(files)), /^《长+》等 50 个文件$/);
});
