import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deriveApprovalTarget } from '../permissionBroker/approvalCard.ts';
import { targetOfFiles } from './fileTarget.ts';

test('a card tells of how many files it is, however long the first one’s name', () => {
  const files = Array.from({ length: 50 }, () => ({ name: `${'长'.repeat(200)}.docx` }));
  assert.match(deriveApprovalTarget('contract_review', targetOfFiles(files)), /^《长+》等 50 个文件$/);
});
