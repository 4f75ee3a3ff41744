// Tests how the page recognises whether another program has only corrected the user's text or has overwritten it with
// an older one.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OwnWords } from './ownWords.ts';

const ANSWERS = '问：收到货了吗？\n答：是。\n问：验收了吗？\n答：是。\n';
/**
 * Saved over an empty text, this counts as 18 trigrams. Changing 5月1日 to 6月30日 removes five of
 * them, and 13 × 3 isn't below 18, so the words are kept.
 */
const DUE = '被告应于2023年5月1日前支付货款';
/**
 * Has 600,000 characters. When `DUE` is added, `markSaved` counts trigrams only in the last 32 of
 * them and in the addition.
 */
const LONG = '原告与被告签订买卖合同。'.repeat(50_000);

// `saved` starts with the text before the first save, and `other` is what another program writes
// after the last one. A replaced text is recognised by its hash, but 旧稿。 differs from 旧稿 by a full
// stop, so only the trigrams show that loss.
for (const { what, saved, other, isLost } of [
  { what: 'an older text', saved: ['旧稿', '旧稿\n不同意调解'], other: '旧稿。', isLost: true },
  {
    what: 'an older text that lacks only a repeated answer',
    saved: [ANSWERS, `${ANSWERS}答：是。\n`],
    other: ANSWERS,
    isLost: true,
  },
  {
    what: 'an empty text, even if the user had only written two digits',
    saved: ['', '12'],
    other: '',
    isLost: true,
  },
  {
    what: 'a text with a corrected date',
    saved: ['', DUE],
    other: DUE.replace('5月1日', '6月30日'),
    isLost: false,
  },
  {
    what: 'a text with other punctuation, spaces and line breaks',
    saved: ['', '甲，乙。'],
    other: '  甲\n\n乙！\n',
    isLost: false,
  },
  {
    what: 'a text without the older words',
    saved: ['甲方，乙方', '甲方，乙方，丙方'],
    other: '丙方',
    isLost: false,
  },
  {
    what: 'an older text, even if the last save only added a full stop',
    saved: ['', DUE, `${DUE}。`],
    other: '',
    isLost: true,
  },
  {
    what: 'an older text, even if the user has deleted most of his words again',
    saved: ['', `${DUE}，并承担诉讼费用和律师费`, '被告应于'],
    other: '',
    isLost: true,
  },
  { what: 'an older version of a long text', saved: [LONG, `${LONG}${DUE}`], other: LONG, isLost: true },
  {
    what: 'an older text with words that the user has deleted, even if he deleted a full stop later',
    saved: [`${DUE}。${ANSWERS}`, `${DUE}。`, DUE],
    other: `${DUE}。${ANSWERS}`,
    isLost: true,
  },
  {
    what: 'a text that the user has restored himself',
    saved: [DUE, '被告应支付货款', DUE],
    other: DUE,
    isLost: false,
  },
])
  test(`the user’s last changes count as ${isLost ? 'lost' : 'kept'} in ${what}`, () => {
    const ownWords = new OwnWords();
    // The order matters: a save that adds no words keeps the trigrams of earlier saves, minus
    // those it deleted.
    for (const [index, text] of saved.entries()) if (index > 0) ownWords.markSaved(saved[index - 1], text);
    assert.equal(ownWords.areLost(saved.at(-1)!, other), isLost);
  });
