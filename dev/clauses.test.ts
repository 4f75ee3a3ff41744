// Who writes over a text without knowing of its last words, and who has only changed them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { areMostMissing, newClausesIn } from './ui/files/clauses.ts';

const ANSWERS = '问：收到货了吗？\n答：是。\n问：验收了吗？\n答：是。\n问：付款了吗？\n答：是。\n';

for (const { what, opened, written, other, isUnknown } of [
  { what: 'an old state', opened: '旧稿', written: '旧稿\n不同意调解', other: '旧稿。', isUnknown: true },
  {
    what: 'a longer word',
    opened: '不同意调解',
    written: '不同意调解，同意',
    other: '不同意调解',
    isUnknown: true,
  },
  {
    what: 'fewer answers',
    opened: ANSWERS,
    written: `${ANSWERS}答：是。\n`,
    other: ANSWERS,
    isUnknown: true,
  },
  {
    what: 'a polished text',
    opened: '',
    written: '甲，乙，丙。',
    other: '一、甲，乙，丙。\n丁',
    isUnknown: false,
  },
  {
    what: 'other marks and spaces',
    opened: '',
    written: '甲，乙。',
    other: '  甲；乙！\n',
    isUnknown: false,
  },
  { what: 'old words gone', opened: '甲，乙，丙', written: '甲，乙，丙，丁', other: '丁', isUnknown: false },
])
  test(`${what}: ${isUnknown ? 'knows nothing of the new words' : 'knows the new words'}`, () => {
    assert.equal(areMostMissing(newClausesIn(written, opened), written, other), isUnknown);
  });
