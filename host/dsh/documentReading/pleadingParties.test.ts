import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findDraft } from './pleadingParties.ts';

const fields = ['原告', '诉讼请求', '具状人'].map((label) => ({
  field_id: label,
  label,
  input_type: 'text',
  options: [],
  section: '',
  group_label: '',
  semantic_kind: '',
  table_index: 0,
}));
const draft = {
  templateId: 't1',
  sessionId: 's1',
  values: { 原告: '张三', 诉讼请求: '还款', 具状人: '张三' },
  repeatGroups: [],
  confirmed: [],
  ready: false,
  missingCount: 0,
  updatedAt: '',
  subAgents: [],
};

test('values signed by another client aren’t put in the last client’s draft before asking which draft is meant', () => {
  const findFor = (values: Record<string, string>) =>
    findDraft(fields, { drafts: [draft], hasNews: false, answer: '' }, values, '');
  assert.deepEqual(findFor({ 诉讼请求: '付息', 具状人: '张三' }), { draft });
  assert.ok('question' in findFor({ 诉讼请求: '离婚', 具状人: '李四' }));
});
