import assert from 'node:assert/strict';
import { test } from 'node:test';
import { partiesIn, withoutLeaving } from './parties.ts';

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

test('a label names a party by his role or by a word for his name', () => {
  const parties = [
    field('2. 被告一（自然人）：'),
    field('姓　名*', '【原告】'),
    field('第三人'),
    field('用人单位全称'),
    field('被申请人姓名（名称）及住所'),
  ];
  const others = [
    field('姓名', '委托诉讼代理人'),
    field('法定代表人/主要负责人', '原告'),
    field('证件号码', '原告'),
    field('开户银行名称', '申请执行人'),
    field('要求被告偿还本金', '', '诉讼请求'),
    field('姓名', '子女情况', '事实与理由'),
  ];
  for (const [fields, size] of [
    [parties, 1],
    [others, 0],
  ] as const)
    for (const one of fields) assert.equal(partiesIn([one], { [one.label]: '张三' }).size, size, one.label);
});

test('a party who leaves takes his own data along, wherever it stands among the others’', () => {
  const fields = ['申请人', '被申请人', '申请人电话', '住所地', '被申请人电话'].map((label) => field(label));
  const known = Object.fromEntries(fields.map(({ label }) => [label, '甲']));
  const { 申请人: _, 申请人电话: __, ...others } = known;
  assert.deepEqual(withoutLeaving(fields, known, { 申请人: '' }), others);
});
