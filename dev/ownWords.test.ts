// Who writes over a text without knowing what was saved there last, and who has only corrected it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OwnWords } from './ui/files/ownWords.ts';

/**
 * The answer 答：是。 stands here twice already. The case that appends it a third time adds no new
 * words, so that loss shows only if it counts how often something was written.
 */
const ANSWERS = '问：收到货了吗？\n答：是。\n问：验收了吗？\n答：是。\n';
const DUE = '被告应于2023年5月1日前支付货款';
/**
 * The sentence has 12 characters, so this is 600,000 of them. Only DUE at the very end tells the
 * two saved states of that case apart.
 */
const LONG = '原告与被告签订买卖合同。'.repeat(50_000);

// `saved` lists the states of one text in the order they were saved, at least two in each case.
// `other` is what would then be written over the last one.
for (const { what, saved, other, isLost } of [
  { what: 'an old state', saved: ['旧稿', '旧稿\n不同意调解'], other: '旧稿。', isLost: true },
  {
    what: 'an old state without one more answer',
    saved: [ANSWERS, `${ANSWERS}答：是。\n`],
    other: ANSWERS,
    isLost: true,
  },
  { what: 'an old state of a text without letters', saved: ['', '12'], other: '', isLost: true },
  { what: 'a corrected date', saved: ['', DUE], other: DUE.replace('5月1日', '6月30日'), isLost: false },
  { what: 'other marks, blanks and lines', saved: ['', '甲，乙。'], other: '  甲\n\n乙！\n', isLost: false },
  { what: 'old words gone', saved: ['甲方，乙方', '甲方，乙方，丙方'], other: '丙方', isLost: false },
  {
    what: 'an old state, though only a mark came last',
    saved: ['', DUE, `${DUE}。`],
    other: '',
    isLost: true,
  },
  {
    what: 'an old state, though most was taken back',
    saved: ['', `${DUE}，并承担诉讼费用和律师费`, '被告应于'],
    other: '',
    isLost: true,
  },
  { what: 'an old state of a long text', saved: [LONG, `${LONG}${DUE}`], other: LONG, isLost: true },
  {
    what: 'an old state with what was struck out, though a mark went later',
    saved: [`${DUE}。${ANSWERS}`, `${DUE}。`, DUE],
    other: `${DUE}。${ANSWERS}`,
    isLost: true,
  },
  { what: 'what he has put back himself', saved: [DUE, '被告应支付货款', DUE], other: DUE, isLost: false },
])
  test(`${what} ${isLost ? 'knows nothing of' : 'keeps'} what was saved last`, () => {
    const ownWords = new OwnWords();
    // Each state is handed over together with the one before it, so three states make two calls.
    // The first has no predecessor and serves only as the start.
    for (const [index, text] of saved.entries()) if (index > 0) ownWords.markSaved(saved[index - 1], text);
    assert.equal(ownWords.areLost(saved.at(-1)!, other), isLost);
  });
