/*
 * Checks on small made-up forms which labels name a party, when a signature stands in for a party,
 * and which known values go when a name is emptied. Each form is a list of fields whose id equals
 * the label, so values and results can be written by label. The tests share only the `field`
 * helper and can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { omitRemovedParties, partiesIn } from './parties.ts';

/**
 * The section isn't empty by default. Fields with neither section nor group are never linked to a
 * party's name, so the removal tests depend on this default.
 */
const field = (label: string, group = '', section = '当事人信息') => ({
  field_id: label,
  label,
  input_type: 'text',
  options: [],
  section,
  group_label: group,
  semantic_kind: '',
  table_index: 0,
});

test('the fields for parties’ names are recognised by their labels', () => {
  const parties = [
    field('2. 被告一（自然人）：'),
    field('姓　名*', '【原告】'),
    field('第三人'),
    field('用人单位全称'),
    field('申请人全名'),
    field('被申请人姓名（名称）及住所'),
    field('被告（保证人）'),
    field('申请人签名或盖章'),
    field('质证人'),
    field('签名'),
  ];
  // The reasons differ: a word such as 代理 in the group or label, a section on claims or facts, a
  // choice field, or a label that goes on after the name, as 日期 does in 原告签名日期.
  const others = [
    field('姓名', '委托诉讼代理人'),
    field('法定代表人/主要负责人', '原告'),
    field('证件号码', '原告'),
    field('代理人签名'),
    field('原告签名日期'),
    field('开户银行名称', '申请执行人'),
    field('要求被告偿还本金', '', '诉讼请求'),
    field('保险公司', '', '诉讼请求和依据'),
    { ...field('是否有共同原告'), input_type: 'choice' },
    field('姓名', '子女情况', '事实与理由'),
  ];
  // Each field is tested as a form of its own. That is why 签名 counts in the first list: nobody
  // else is named there.
  for (const [fields, size] of [
    [parties, 1],
    [others, 0],
  ] as const)
    for (const one of fields) assert.equal(partiesIn([one], { [one.label]: '张三' }).size, size, one.label);
});

test('those who signed count as parties only if the form names nobody else', () => {
  const fields = [field('原告'), field('具状人'), field('受送达人（签名或盖章）')];
  const partiesOf = (values: object) => [...partiesIn(fields, { ...values }).keys()];
  assert.deepEqual(partiesOf({ 原告: '张三', 具状人: '张 三（签名）', '受送达人（签名或盖章）': '' }), [
    '原告',
  ]);
  assert.deepEqual(partiesOf({ '受送达人（签名或盖章）': '张三' }), ['受送达人（签名或盖章）']);
});

test('an emptied signature is removed, and the date beside it only if it is emptied too', () => {
  // The date has the same section as the signature, so it is linked to 申请人签名 and not to 原告.
  const fields = [field('原告'), field('申请人签名', '', '落款'), field('日期', '', '落款')];
  const known = { 原告: '张三', 申请人签名: '张三', 日期: '1月1日' };
  const labelsAfter = (given: object) => Object.keys(omitRemovedParties(fields, known, { ...given }));
  assert.deepEqual(labelsAfter({ 申请人签名: '' }), ['原告', '日期']);
  assert.deepEqual(labelsAfter({ 申请人签名: '', 日期: '' }), ['原告']);
  assert.deepEqual(labelsAfter({ 日期: '' }), ['原告', '申请人签名', '日期']);
});

test('removing a party also removes his data, but nobody else’s', () => {
  for (const labels of [
    ['申请人', '申请人电话', '被申请人', '住所地', '被申请人电话'],
    ['被告一姓名', '被告一电话', '被告二姓名', '被告二电话'],
    ['第一原告', '第一原告电话', '第一被告', '第一被告电话'],
  ]) {
    const [name, phone, other, ...rest] = labels;
    // The phone field is put after the other party's name, so the nearest name would be the wrong
    // one. 被告一电话 shares three characters with 被告一姓名 but two with 被告二姓名, so it goes with the first.
    // 住所地 shares none with either name and falls to the last one before it, 被申请人.
    const fields = [name, other, phone, ...rest].map((label) => field(label));
    const known = Object.fromEntries(labels.map((label) => [label, '甲']));
    // Only one of two known names is emptied. If all were emptied, nothing would be removed.
    const left = omitRemovedParties(fields, known, { [name]: '' });
    assert.deepEqual(Object.keys(left), [other, ...rest]);
  }
});
