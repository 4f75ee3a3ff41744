/*
 * Checks how a save's texts and repeated parts are weighed against what the draft holds.
 * `readNewValues` sorts the texts: `values` has those to store, and `unclear` names the fields
 * that keep their text and that the model is told about. A text sent back exactly as shown is in
 * neither. No drafts are passed, so a text is compared only with the stored value of its own
 * field.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readNewRepeatGroups, readNewValues } from './pleadingValues.ts';

const FACTS =
  '原告张三自2021年3月起向被告供应钢材，双方约定货到后三十日内付清货款。张三按约分六批交付钢材共计一百二十吨，被告均在送货单上签字确认，并出具结算单，确认尚欠货款五十万元。其后张三多次催要，被告以资金周转困难为由一再拖延，仅支付五万元，余款至今未付。张三为此支出律师费两万元，联系电话13800138000。';
/**
 * The same as `maskAndShorten(FACTS)`, because the phone number comes after the cut. The 120 must
 * follow `MAX_SHOWN_VALUE_CHARS`. The cut falls inside the last clause, after 余.
 */
const SHOWN = FACTS.slice(0, 120);

test('a text that the model wrote from a shortened or masked value doesn’t replace the stored value', () => {
  const rename = (text: string) => text.replaceAll('张三', '欧阳峰');
  // Texts marked `new` either share enough with the part after the cut, such as 余款至今未付, or have
  // nothing in common with the beginning.
  const cases: readonly (readonly [
    what: string,
    given: string,
    becomes: 'as it was' | 'asked for' | 'new',
  ])[] = [
    ['the text as it was shown to the model', SHOWN, 'as it was'],
    ['the shown text with another name', rename(SHOWN), 'asked for'],
    [
      'the shown text without the half sentence at its end',
      SHOWN.slice(0, SHOWN.lastIndexOf('，')),
      'asked for',
    ],
    [
      'the shown text with a new sentence at its end',
      `${SHOWN.slice(0, SHOWN.lastIndexOf('，'))}。被告已经停业。`,
      'asked for',
    ],
    ['a masked number', '请按[已脱敏:手机号]联系张三。', 'asked for'],
    ['the whole with another name', rename(FACTS), 'new'],
    ['the whole without its end', FACTS.slice(0, FACTS.indexOf('张三为此')), 'new'],
    ['the beginning in other words', '张三分六批供应钢材一百二十吨，被告确认尚欠货款五十万元。', 'asked for'],
    [
      'the beginning in other words, with the usual end',
      '张三供应钢材一百二十吨，被告尚欠货款五十万元。为维护原告的合法权益，特诉至贵院。',
      'asked for',
    ],
    ['the whole in few words', '被告尚欠张三货款，仅支付五万元，余款至今未付。', 'new'],
    ['something else', '运费未付', 'new'],
  ];
  for (const [what, facts, becomes] of cases) {
    const { values, unclear } = readNewValues({ facts }, { facts: FACTS }, []);
    assert.deepEqual(values, becomes === 'new' ? { facts } : {}, what);
    assert.deepEqual(unclear, becomes === 'asked for' ? ['facts'] : [], what);
  }
});

test('a reworded beginning doesn’t replace facts whose sentences name a hospital or the court', () => {
  // 出院后医院建议全休三个月 contains 医院, which `BOILERPLATE` doesn't match, so this clause still counts as
  // text that the model hasn't seen.
  const facts =
    '2024年5月12日，被告李强驾驶小型轿车沿人民路由东向西行驶至中山路口时，与骑电动自行车的原告王芳相撞，造成原告受伤、车辆受损。交警大队认定李强负事故全部责任。原告当日被送往市第一人民医院住院治疗23天，诊断为左胫骨骨折，支出医疗费48632元。出院后医院建议全休三个月，原告多次催讨未果，故诉至贵院。';
  // Only 故诉至贵院 matches the later text, and `BOILERPLATE` takes that clause out. Otherwise its five
  // shared trigrams, of about thirty, would exceed the limit of a tenth.
  const reworded = '李强驾车在中山路口撞伤骑电动自行车的王芳，交警认定李强负全部责任，故诉至贵院。';
  assert.deepEqual(readNewValues({ facts: reworded }, { facts }, []), { values: {}, unclear: ['facts'] });
});

test('a long list of similar lines is replaced only if the model sends the complete list', () => {
  const lines = Array.from(
    { length: 24 },
    (_, index) => `${2021 + Math.floor(index / 12)}年${(index % 12) + 1}月租金3000元未付；`,
  );
  const facts = lines.join('');
  // Seven lines of 17 characters make 119, just under the cut. Phrases common to the lines are
  // already in this beginning, so they don't count as knowledge of the rest.
  const shown = lines.slice(0, 7).join('');
  for (const part of [shown, `${shown}2023年1月租金3000元未付；`, `${shown}被告已搬走。`])
    assert.deepEqual(readNewValues({ facts: part }, { facts }, []), { values: {}, unclear: ['facts'] }, part);
  // Only April 2021 changes. The later months are still there and show that the list is complete.
  const paid = { facts: lines.toSpliced(3, 1, '2021年4月租金已付；').join('') };
  assert.deepEqual(readNewValues(paid, { facts }, []), { values: paid, unclear: [] });
});

test('a masked number from the model doesn’t replace the stored number in the repeated parts', () => {
  const given = [{ name: '王五', id: '[已脱敏:身份证]' }];
  const known = [{ name: '王五', id: '110101199003070011' }];
  assert.deepEqual(readNewRepeatGroups(given, known), { repeatGroups: known, isPart: true });
  // With no stored number to lose, the given parts are taken and the placeholder is emptied.
  // `isPart` stays true, so the model still learns that the number is missing.
  const unknown = [{ name: '王五', id: '' }];
  assert.deepEqual(readNewRepeatGroups(given, unknown), { repeatGroups: unknown, isPart: true });
});

test('a text that only asks for an empty field deletes the stored value, and any other text replaces it', () => {
  // Punctuation and words such as 请将 or 此项 are ignored: （删除此项）。 leaves 删除, a deletion, but 删除侵权文章
  // leaves 侵权文章 as well, so it is a real claim.
  const requests = ['删掉', '(删除此项)。', '【该项已删除】', '（留空）', '请将本栏内容清空'];
  const values = [
    '无',
    '删除侵权文章',
    '请求删除此项约定',
    '（该链接已删除）',
    '房屋已清空',
    '合同利率一栏留空',
  ];
  for (const text of [...requests, ...values]) {
    const { values: changed } = readNewValues({ claim: text }, { claim: '赔礼道歉' }, []);
    assert.deepEqual(changed, { claim: requests.includes(text) ? '' : text }, text);
  }
});
