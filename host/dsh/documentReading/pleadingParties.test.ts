/*
 * Checks which draft `findDraft` picks for a save, and when it returns a question instead. The
 * drafts differ only in their values, and `findFor` passes them on in the given order, where the
 * first one counts as the last used. Results are compared by content, so two drafts must differ in
 * some value to be told apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizePartyName } from '../elementIndictment/parties.ts';
import { findDraft } from './pleadingParties.ts';

/**
 * Labels serve as ids too, so values can be keyed by them. 被告单位 is a second place for a defendant,
 * which lets a test add one without replacing 被告.
 */
const fields = ['原告', '被告', '被告单位', '诉讼请求', '具状人'].map((label) => ({
  field_id: label,
  label,
  input_type: 'text',
  options: [],
  section: '',
  group_label: '',
  semantic_kind: '',
  table_index: 0,
}));
type Values = Record<string, string>;
const createDraft = (values: Values) => ({
  templateId: 't1',
  sessionId: 's1',
  values,
  repeatGroups: [],
  confirmed: [],
  ready: false,
  missingCount: 0,
  updatedAt: '',
  subAgents: [],
});
/**
 * The state holds no earlier answer, so a non-empty `answer` counts as new and is compared with
 * the drafts' described names.
 */
const findFor = (drafts: ReturnType<typeof createDraft>[], values: Values, answer = '') =>
  findDraft(fields, { drafts, hasNews: false, answer: '' }, values, normalizePartyName(answer));

test('values signed by another client aren’t put in the last client’s draft before asking which draft is meant', () => {
  const draft = createDraft({ 原告: '张三', 诉讼请求: '还款', 具状人: '张三' });
  assert.deepEqual(findFor([draft], { 诉讼请求: '付息', 具状人: '张三' }), { draft });
  // While a draft exists, only the answer 另起 gives a null draft, so an unknown signer leads to a
  // question.
  assert.ok('question' in findFor([draft], { 诉讼请求: '离婚', 具状人: '李四' }));
});

test('two clients of one case who sign their own forms have a draft each', () => {
  const parties = { 原告: '张三、李四', 被告: '远山公司' };
  const [zhang, li] = ['张三', '李四'].map((name) => createDraft({ ...parties, 具状人: name }));
  const asked = findFor([zhang], { ...parties, 诉讼请求: '付息', 具状人: '李四' });
  assert.match('question' in asked ? asked.question : '', /“张三、李四、远山公司，签名：张三”/);
  // All parties without the signature could be the start of 李四's own form, although only one draft
  // exists.
  assert.ok('question' in findFor([zhang], { ...parties, 诉讼请求: '付息' }));
  assert.deepEqual(findFor([zhang], { 诉讼请求: '付息' }), { draft: zhang });
  // Equal names are looked for in all drafts, so 张三's is found behind the last used one.
  assert.deepEqual(findFor([li, zhang], { ...parties, 具状人: '张 三' }), { draft: zhang });
  assert.ok('question' in findFor([li, zhang], { ...parties, 诉讼请求: '付息' }));
  const answer = '张三、李四、远山公司，签名：张三';
  assert.deepEqual(findFor([li, zhang], { 诉讼请求: '付息' }, answer), { draft: zhang });
});

test('a party can be added, but several names that the draft doesn’t know may belong to another case', () => {
  const draft = createDraft({ 原告: '张三', 诉讼请求: '还款' });
  assert.deepEqual(findFor([draft], { 被告: '远山公司' }), { draft });
  assert.deepEqual(findFor([draft], { 被告: '远山公司', 具状人: '张三' }), { draft });
  assert.ok('question' in findFor([draft], { 被告: '远山公司', 具状人: '李四' }));
});

test('the same client may sue somebody else, but a party can join if the others are named too, or nobody else', () => {
  const draft = createDraft({ 原告: '张三', 被告: '李四', 诉讼请求: '还款' });
  // 李四 is left out while a new defendant appears, which looks like a second case of 张三.
  assert.ok('question' in findFor([draft], { 原告: '张三', 被告单位: '远山公司', 诉讼请求: '工资' }));
  for (const others of [{ 原告: '张三', 被告: '李四' }, {} as Values])
    assert.deepEqual(findFor([draft], { ...others, 被告单位: '远山公司' }), { draft });
});
