/*
 * Checks how names are compared, searched for in a text, recognised at its beginning and listed in
 * their spellings. The cases come in pairs of what must match and what must not, since a looser
 * pattern easily finds a name inside another one. The last two tests guard the search against
 * patterns that backtrack too much.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinear, assertLinearForRepeats } from '../../../host/common/testSpeed.ts';
import { createNamePattern, isNamedAfter, normalizeName, spellingsOf } from './nameSpellings.ts';

test('different spellings of a name are recognised as the same name', () => {
  // The first spelling becomes the pattern and the second stands in the text. The row of
  // punctuation fails if a character with a special meaning in a regular expression isn't escaped.
  for (const [one, other] of [
    ['买买提·吐尔逊', '买买提•吐尔逊'],
    ['买买提·吐尔逊', '买买提.吐尔逊'],
    ["O'Neill", 'O’NEILL'],
    ['Ánh', 'Ánh'.normalize('NFD')],
    ['张　三', '张三'],
    ['ＡＢＣ（上海）有限公司', 'ABC(上海)有限公司'],
    ['A-B[1]{2}|^$.*+?\\/&%#@!~`"<>=,;:_', 'a-b[1]{2}|^$.*+?\\/&%#@!~`"<>=,;:_'],
  ] as const) {
    assert.equal(normalizeName(one), normalizeName(other));
    // With the `g` flag, `match` returns every hit as text. The result must therefore be exactly
    // one hit, without the punctuation around it.
    assert.deepEqual(`原告：${other}，男`.match(createNamePattern(one)), [other]);
  }
  assert.notEqual(normalizeName('张三'), normalizeName('张三丰'));
});

test('a name is found across a line break, but not inside another word', () => {
  // The dot and the line break take up two of the three characters allowed between two letters.
  assert.match('原告买买提·\n吐尔逊', createNamePattern('买买提・吐尔逊'));
  assert.match('致Li Na女士', createNamePattern('LI NA'));
  assert.match('买买提吐尔逊', createNamePattern('买买提·吐尔逊'));
  assert.match('粤B·12K34', createNamePattern('粤B12K34'));
  assert.match('粤B－12K34', createNamePattern('粤B-12K34'));
  // 10 isn't found in 110 because a digit precedes it, and the dot in 3.5 counts because it stands
  // between two digits. A blank name has no letters left and gets a pattern that never matches.
  for (const [text, name] of [
    ['Carolina', 'Li Na'],
    ['第110号', '10'],
    ['3.5平方米', '35平方米'],
    ['35平方米', '3.5平方米'],
    ['任何文字', ' '],
  ] as const)
    assert.doesNotMatch(text, createNamePattern(name));
});

test('a name is recognised before an addition such as “-backup”, but not inside a longer name such as 张三丰', () => {
  for (const [text, name, expected] of [
    ['案件甲', '案件甲', true],
    ['案件甲-backup', '案件甲', true],
    ['买买提.吐尔逊 （2）', '买买提·吐尔逊', true],
    ['张三丰', '张三', false],
    ['案件甲2', '案件甲', false],
    ['新案件甲', '案件甲', false],
    ['案件甲', '案件甲-backup', false],
  ] as const)
    assert.equal(isNamedAfter(text, name), expected, text);
});

test('the list of spellings begins with the name as typed and contains all others', () => {
  // The order matters: the name as typed must stay first, whatever variants are added.
  const [first, ...others] = spellingsOf('买买提・吐尔逊');
  assert.equal(first, '买买提・吐尔逊');
  assert.ok(others.includes('买买提·吐尔逊') && others.includes('买买提•吐尔逊'));
  assert.deepEqual(spellingsOf('张三丰'), ['张三丰']);
  assert.deepEqual(spellingsOf('张三'), ['张三', '张　三', '张 三', '张  三']);
  assert.deepEqual(spellingsOf('甲（上海）公司'), ['甲（上海）公司', '甲(上海)公司']);
  assert.ok(spellingsOf("O'Neill").includes('O’NEILL'));
  // Needs two steps combined: the apostrophe is exchanged first, then each word of that variant is
  // capitalized.
  assert.ok(spellingsOf("o'neill").includes('O’Neill'));
  assert.ok(spellingsOf('Ánh').includes('Ánh'.normalize('NFD')));
});

test('the time to find a name grows only linearly with the text', () =>
  assertLinearForRepeats(['张 ', '张', ' '], 300_000, (text) => createNamePattern('张 三').test(text)));

// 三 never occurs in the text, so every attempt fails at the end of the name, after trying the ways
// to divide dots, hyphens and spaces among the gaps.
test('the time to find a name grows only linearly with its dots and hyphens', async () => {
  for (const [piece, text] of [
    ['甲', '甲·-'],
    ['1-', '1 - - '],
  ] as const)
    await assertLinear(
      (size) => createNamePattern(`${piece.repeat(size)}三`).test(text.repeat(size)),
      12,
      piece,
    );
});
