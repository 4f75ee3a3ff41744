import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getSharedSkillToolTokenStore } from '../outsideNames.ts';
import { callerOf, createTestCloud, refusalOf, SESSION } from '../tools/testRetrieval.ts';
import { createSkillToolService } from './service.ts';

function start() {
  const cloud = createTestCloud();
  const load = callerOf('load_skill', createSkillToolService(cloud.deps).handleSkillLoad);
  const textOf = (requestId: string) =>
    getSharedSkillToolTokenStore().find(SESSION, requestId)?.injection.split('\n').slice(3, -2).join('\n');
  return { ...cloud, load, textOf };
}

test('the model gets the instructions of a skill, and is told if the skill needs the cloud', async () => {
  const { state, load, textOf, requests } = start();
  const skill = {
    skill_id: 'letter',
    execution_hint: 'local',
    name: '名'.repeat(250),
    instructions: '按步骤写。',
    workflow_steps: ['核对欠款', 5, { act: '写函' }],
    input_schema: { amount: 'number' },
  };
  state.reply = { body: { status: 'ok', skill } };
  const { answer } = await load({ skillId: ' letter ', requestId: 'local' });
  assert.equal('hint' in answer, false);
  assert.deepEqual(requests[0].body, {
    request_id: 'local',
    session_id: SESSION,
    runtime: 'dsh_agent',
    skill_id: 'letter',
  });
  assert.equal(
    textOf('local'),
    `技能名称：${'名'.repeat(200)}
（内容过长已截断）

操作指令：
按步骤写。

执行步骤：
1. 核对欠款
3. {"act":"写函"}

输入参数：
{"amount":"number"}

执行方式提示：该技能可在本地按上述步骤执行。`,
  );

  const cloudOnly = { skill_id: 'letter', execution_hint: 'cloud_delegate', name: '审查', input_schema: 5 };
  state.reply = { body: { status: 'ok', skill: cloudOnly } };
  const hint = '该技能引用了本地无法执行的能力，请改调 cloud_delegate 工具完成，不要在本地照做。';
  for (let times = 0; times < 2; times += 1)
    assert.equal((await load({ skillId: 'letter', requestId: 'cloud' })).answer.hint, hint);
  assert.equal(requests.length, 2);
  assert.equal(textOf('cloud'), `技能名称：审查\n\n执行方式提示：${hint}`);
});

test('if the backend returns an error or an invalid skill card, the agent gets the matching error code', async () => {
  const skill = { skill_id: 'letter', execution_hint: 'local', name: '函' };
  const error = (code: string, status = 200) => ({ status, body: { status: 'ok', skill, error: { code } } });
  const card = (changes: object) => ({ body: { status: 'ok', skill: { ...skill, ...changes } } });
  const unavailable = '502 SKILL_LOAD_BACKEND_UNAVAILABLE';
  const replies: [ReturnType<typeof start>['state']['reply'], string][] = [
    [error('SKILL_NOT_FOUND'), '404 SKILL_LOAD_NOT_FOUND'],
    [error('SKILL_NOT_ACCESSIBLE', 403), '403 SKILL_LOAD_NOT_ACCESSIBLE'],
    [error('INVALID_RUNTIME', 400), '403 SKILL_LOAD_RUNTIME_NOT_ALLOWED'],
    [error('TOOL_DISABLED', 500), '503 SKILL_LOAD_DISABLED'],
    [error('SOMETHING_ELSE'), unavailable],
    [{ status: 404, body: '' }, unavailable],
    [{ body: { status: 'busy', skill } }, unavailable],
    [card({ skill_id: 'other' }), unavailable],
    [card({ execution_hint: 'anywhere' }), unavailable],
    [card({ name: 5 }), unavailable],
  ];
  for (const [reply, expected] of replies) {
    const { state, load } = start();
    state.reply = reply;
    assert.equal(refusalOf(await load({ skillId: 'letter' })), expected);
  }
  assert.equal(refusalOf(await start().load({ skillId: 'a/b' })), '400 SKILL_LOAD_BAD_SKILL_ID');
});
