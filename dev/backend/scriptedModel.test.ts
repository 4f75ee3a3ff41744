/*
 * Checks which tool call or answer the model with fixed rules gives for a conversation. The tests
 * build a list of messages, run `answerSteps` to its end and look at the calls or texts among the
 * steps. No tool runs here: where a result is needed, the test writes the assistant's call and the
 * tool's message itself, joined by the same id. The whole conversation is passed in each time, so
 * the tests depend on no earlier request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ROWS } from './model/taskRows.ts';
import { answerSteps, type ChatMessage } from './scriptedModel.ts';

/**
 * Offers each tool that a row needs, because `rowFor` skips a row whose tool isn't offered.
 */
const TOOLS = ROWS.flatMap(({ tool }) => (tool ? [{ function: { name: tool } }] : []));

/** Returns the name of the first tool that the model calls. If it calls none, returns its answer. */
function stepFor(question: string, ...before: readonly ChatMessage[]): string {
  const messages = [...before, { role: 'user', content: question }];
  const steps = [...answerSteps({ model: 'any', messages, tools: TOOLS })];
  const [call] = steps.flatMap((step) => ('call' in step ? step.call.name : []));
  return call ?? steps.map((step) => ('text' in step ? step.text : '')).join('');
}

test('the model can do each task that it lists, if the question is just the name of the task', () => {
  const general = stepFor('你好');
  for (const { name } of ROWS) {
    if (!name) continue;
    assert.ok(general.includes(name));
    // `generalAnswer` begins with 关于“, so any other beginning, even a tool's name, shows that a
    // row has taken the question.
    assert.doesNotMatch(stepFor(name), /^关于“/, name);
  }
});

test('a question that only mentions the subject of a task doesn’t start the task', () => {
  for (const question of [
    '违约责任怎么写',
    '知识产权库怎么建',
    '物联网公司欠款怎么办',
    '职业技能培训合同能解除吗',
    '收到起诉状怎么办',
    '发了律师函对方不理怎么办',
    '法院怎么审查合同效力',
    '二审一般多久',
    '起草一份保密协议',
    '起草一份针对甲公司催款函的回函',
    '文件写成Word以后怎么加页码',
    '审查起诉阶段多久',
    '不要写起诉状，先告诉我要准备哪些材料',
    '对方给我们发律师函怎么办',
  ])
    assert.match(stepFor(question), /^关于“.+”，我没法回答/, question);
});

test('a request is found after pages of facts, and facts alone aren’t taken for a request', () => {
  // 20 characters × 50 are 1000 on each side. The misleading words in the middle are thus outside
  // the first and last 100 characters of the line, where `rowFor` looks for a request.
  const unpaid = '原告已经送货，被告签收以后一直没有付款。'.repeat(50);
  const facts = `${unpaid}被告称法律规定的期限已过，又说要审核合同。${unpaid}`;
  assert.equal(stepFor(`${facts}请据此写一份答辩状`), 'write');
  assert.equal(stepFor(`${facts}\n写一份答辩状`), 'write');
  assert.match(stepFor(facts), /^关于“/);
  assert.equal(stepFor('请审查一下'), 'workspace_list');
});

test('if the model has asked which file is meant, the name of a file is taken as the reply', () => {
  const before = [
    { role: 'user', content: '审核合同' },
    {
      role: 'assistant',
      content: '这里有《采购合同.docx》、《租赁合同.docx》。您指的是哪一份？请写出文件名。',
    },
  ];
  // These 4 characters are within the limit for 采购合同.docx (9 + 2 = 11), so the earlier request is
  // put before them: 审核合同，采购合同.
  assert.equal(stepFor('采购合同', ...before), 'workspace_list');
  assert.match(stepFor('诉讼时效多长', ...before), /^关于“/);
  // With 12 characters, this is over the limit of 11 and counts as a new request, not as a reply.
  assert.equal(stepFor('根据采购合同写一份律师函', ...before), 'workspace_list');
  assert.equal(stepFor('写一份律师函，采购合同的对方没付款', ...before), 'write');
});

test('an attached letter is not replaced by an empty one when the user wants it as a Word file', () => {
  // The line break keeps the marker out of the first line, which is all that `turnOf` takes as the
  // task.
  const attached = '\n<<<morvelin-local-file resourceId=r1 name="律师函.pdf"';
  for (const task of ['把这份律师函改成Word', '把对方的起诉状写成Word'])
    assert.match(stepFor(`${task}${attached}`), /我会写这几种：律师函/, task);
  for (const task of ['写一份律师函，改成Word', '把这份材料写成Word版的律师函', '把付款状况写成Word版律师函'])
    assert.equal(stepFor(`${task}${attached}`), 'document_capability', task);
});

test('if a file may not be sent to the cloud, the answer says why', () => {
  const refusal = '{"error":{"code":"CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE"}}';
  // The tool's name also serves as the id of the call, so a conversation may contain each tool
  // only once.
  const call = (name: string, content: string): readonly ChatMessage[] => [
    { role: 'assistant', tool_calls: [{ id: name, function: { name } }] },
    { role: 'tool', tool_call_id: name, content },
  ];
  const refused = call('cloud_delegate', refusal);
  const skill = call('load_skill', '请改调 cloud_delegate');
  const masked = '附件的正式意见\n（用户只要求在本机对该文件脱敏，正文不发送。）';
  for (const [content, results, said] of [
    ['附件的正式意见', refused, /请勾选/],
    ['用审查报告技能看附件', [...skill, ...refused], /请勾选/],
    [masked, refused, /只在本机脱敏/],
  ] as const) {
    const messages = [{ role: 'user', content }, ...results];
    const steps = [...answerSteps({ model: 'any', messages, tools: TOOLS })];
    assert.match(JSON.stringify(steps), said, content);
  }
});

test('a draft is saved as a Word file without changes, and the answer says that a test model wrote it', () => {
  const draft = '# 催款函\n\n致：李四\n';
  // `turnOf` finds earlier drafts by parsing the arguments of calls, so they have to be JSON text
  // with a filled `content`.
  const written = { name: 'write', arguments: JSON.stringify({ path: '草稿.md', content: draft }) };
  const before: ChatMessage[] = [
    { role: 'user', content: '起草催款函，对方李四' },
    { role: 'assistant', tool_calls: [{ id: '1', function: written }] },
    { role: 'tool', tool_call_id: '1', content: '已写入' },
  ];
  // Another recipient or another kind of letter asks for a new text, so the old draft must not be
  // used.
  for (const [question, isDraft] of [
    ['改成Word', true],
    ['好的，把催款函写成 Word', true],
    ['给王芳写一份催款函，写成Word', false],
    ['律师函写成Word', false],
  ] as const) {
    const messages = [...before, { role: 'user', content: question }];
    const steps = [...answerSteps({ model: 'any', messages, tools: TOOLS })];
    const [content] = steps.flatMap((step) =>
      'call' in step ? (step.call.args as { content: string }).content : [],
    );
    assert.equal(content === draft, isDraft, question);
    const call = { id: '2', function: { name: 'document_capability' } };
    // These messages come after the question. Only there does `turnOf` take them as results, which
    // lets the model go on from the call to its answer.
    const done = [
      { role: 'assistant', tool_calls: [call] },
      { role: 'tool', tool_call_id: '2', content: '' },
    ];
    const last = [...answerSteps({ model: 'any', messages: [...messages, ...done], tools: TOOLS })].at(-1);
    assert.match(JSON.stringify(last), /我是试用模型/);
  }
});
