// Tests how the files of cloud tasks get from the backend into the workspace.
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { docx, pdf } from '../../host/common/testDocuments.ts';
import { CloudAgentHttpClient } from '../../host/dsh/cloudAgent/client.ts';
import { createCloudAgentToolService } from '../../host/dsh/cloudAgent/service.ts';
import { registerTestCloudAgent } from '../../host/dsh/ipcBridge/services/testServices.ts';
import { createTestBridge, SESSION } from '../../host/dsh/ipcBridge/testBridge.ts';
import { type DelegatedTaskOutcome, resetSharedToolServices } from '../../host/dsh/tools/toolServices.ts';
import { openTestWorkspace } from '../../host/localWorkspace/testStore.ts';
import { ACCOUNTS, tokenOf } from './accounts.ts';
import { startBackend } from './backend.ts';
import { putTaskArtifact } from './services/taskArtifacts.ts';

/**
 * The first account is the only one used here. The host's requests and the files put into the
 * backend must belong to the same account, or the host would look in another user's state.
 */
const [lin] = ACCOUNTS;

/**
 * Connects a test workspace, a running backend and a bridge to the host. The host remembers one
 * task, `task1`, with the given answer and artifacts. That list only names the artifacts: the
 * backend has no file for them until a test calls `putArtifact`.
 */
async function openArtifacts(t: TestContext, artifacts: DelegatedTaskOutcome['artifacts'], answerText = '') {
  const { store, scope, root, folder } = openTestWorkspace(t);
  const sandbox = path.join(folder, 'sandbox');
  // The folder must exist even if nothing is ever staged, because `countSandboxFiles` would throw
  // on a missing one.
  mkdirSync(sandbox);
  const backend = await startBackend();
  t.after(() => backend.close());
  const outcomes = new Map([['task1', { answerText, artifacts }]]);
  registerTestCloudAgent({
    // For any task but `task1` this is null, and the outcome then has to come from the backend
    // through `readTaskOutcome`.
    findTaskOutcome: (_, taskId) => outcomes.get(taskId) ?? null,
    activeTaskCount: () => 0,
    readTaskOutcome: createCloudAgentToolService({
      baseUrl: backend.origin,
      voktTokenProvider: () => tokenOf(lin),
    }).readTaskOutcome,
  });
  // The registered services are shared between tests, so they are reset before the next test
  // registers its own.
  t.after(resetSharedToolServices);
  const { request } = createTestBridge({
    deps: {
      getSandboxRoot: () => sandbox,
      getArtifactLedger: async () => store,
      getArtifactContext: async () => ({
        ownerScope: () => scope.ownerScope,
        activeWorkspaceId: () => scope.workspaceId,
      }),
      cloudAgentConfig: {
        baseUrl: `${backend.origin}/`,
        datacenterBaseUrl: '',
        voktTokenProvider: () => tokenOf(lin),
      },
    },
  });
  return {
    backend,
    putArtifact: (
      artifactId: string,
      file: Omit<Parameters<typeof putTaskArtifact>[1], 'taskId' | 'artifactId'>,
    ) => putTaskArtifact(backend.stateOf(lin), { taskId: 'task1', artifactId, ...file }),
    // `answer.ok` only says that the bridge handled the request. An artifact that can't be saved
    // also gives an ok answer, and the reason is in `result.outcome`.
    async stage(artifactId: string, taskId = 'task1') {
      const answer = await request('dsh.artifacts', {
        op: 'stage-cloud-artifact',
        sessionId: SESSION,
        taskId,
        artifactId,
      });
      assert.ok(answer.ok);
      return (answer.value as { result: Record<string, unknown> }).result;
    },
    saved: () => readdirSync(root).sort(),
    textOf: (name: string) => readFileSync(path.join(root, name), 'utf8'),
    // Counts files at any depth but ignores folders, so an empty folder left by staging doesn't
    // matter.
    countSandboxFiles: () =>
      readdirSync(sandbox, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile()).length,
  };
}

test('each artifact of a task is saved once, even if it is requested again', async (t) => {
  const { stage, putArtifact, saved, textOf, countSandboxFiles } = await openArtifacts(
    t,
    [
      { artifactId: 'a0', title: '审查意见', artifactType: 'markdown' },
      { artifactId: 'a1', title: '修订: 稿.docx', artifactType: 'docx' },
    ],
    '# 意见\n',
  );
  // Requested before the backend has the file. The same request succeeds after `putArtifact`, so a
  // failure must not be remembered as the final result.
  const gone = await stage('a1');
  putArtifact('a1', { fileName: '原件.docx', content: docx(['第一条']) });
  const second = await stage('a1');
  // No file is put for `a0`: its content is the answer text of the task.
  const first = await stage('a0');
  assert.deepEqual(
    [gone, second.outcome, first.outcome],
    [{ outcome: 'artifact-not-found' }, 'created', 'created'],
  );
  // Names come from the titles, not from the backend's 原件.docx. The colon in 修订: 稿.docx is
  // dropped, 审查意见 gets the extension .md, and the answer loses its final line break.
  assert.deepEqual([saved(), textOf('审查意见.md')], [['修订 稿.docx', '审查意见.md'], '# 意见']);
  // A repeated request returns the same result as the first one, including `created`, so the file
  // count below is what proves that nothing was saved twice.
  assert.deepEqual([await stage('a1'), await stage('a0')], [second, first]);
  assert.deepEqual([saved().length, countSandboxFiles()], [2, 0]);
});

test('an artifact isn’t saved if its status, headers, name or content are wrong', async (t) => {
  const artifact = { artifactId: 'a0', title: '意见', artifactType: 'pdf' };
  const { stage, putArtifact, saved, countSandboxFiles } = await openArtifacts(t, [artifact]);
  const content = pdf(['意见']);
  // The target of the redirect in the first fault. Its list of calls must stay empty, which shows
  // that the host doesn't follow redirects.
  const otherBackend = await startBackend();
  t.after(() => otherBackend.close());
  // Each entry replaces part of a valid PDF file, so only that part can cause the failure. For
  // example, the size header is one byte too small, and the last content is just over 20 MiB.
  const faultyFiles: Partial<Parameters<typeof putArtifact>[1]>[] = [
    { status: 302, headers: { location: otherBackend.origin } },
    { status: 410 },
    { status: 404, headers: { 'content-type': 'text/html' } },
    { fileName: '../意见.pdf' },
    { fileName: '意见.exe' },
    { headers: { 'content-type': 'application/octet-stream' } },
    { content: docx(['意见']) },
    { headers: { 'x-artifact-size': `${content.length - 1}` } },
    { headers: { 'x-artifact-sha256': '0'.repeat(64) } },
    { content: Buffer.concat([content, Buffer.alloc(20 * 1024 * 1024)]) },
  ];
  // All faults use the same artifact id, so each file must be staged before the next one is put.
  for (const fault of faultyFiles) {
    putArtifact('a0', { fileName: '意见.pdf', content, ...fault });
    // Only 410 means that the artifact is gone. A 404 with an HTML page counts as a failure, since
    // it needn't come from the service.
    assert.deepEqual(
      await stage('a0'),
      { outcome: fault.status === 410 ? 'artifact-not-found' : 'failed' },
      JSON.stringify(fault.headers ?? fault.fileName),
    );
  }
  assert.deepEqual([saved(), countSandboxFiles(), otherBackend.calls], [[], 0, []]);
});

test('if the host has forgotten a task, its artifacts are read from the cloud, with the whole text', async (t) => {
  const { stage, backend, textOf } = await openArtifacts(t, [
    { artifactId: 'a0', title: '', artifactType: 'md' },
  ]);
  // The host still remembers `task1`. Its answer is empty, so `a0` has no content, and `a9` isn't
  // in its list.
  assert.deepEqual(
    [await stage('a0'), await stage('a9')],
    [{ outcome: 'empty-answer' }, { outcome: 'artifact-not-found' }],
  );
  // The task is created directly with the client, so the host's map of outcomes never learns of
  // it.
  const cloud = new CloudAgentHttpClient({ baseUrl: backend.origin });
  const { taskId } = await cloud.delegate(tokenOf(lin), {
    requestId: 'r',
    capabilityId: 'legal.contract.review',
    question: '审核',
  });
  // Asks again until the task has ended, because its files are requested right afterwards.
  while (!(await cloud.getTask(tokenOf(lin), taskId)).isTerminal);
  assert.equal((await stage('1', taskId)).outcome, 'created');
  // The host makes this file from the task's answer. The cloud doesn't list it.
  assert.equal((await stage(taskId, taskId)).outcome, 'created');
  // Without the `m` flag, `^` and `$` stand for the start and end of the whole file, so a
  // shortened text doesn't match.
  assert.match(textOf('合同审核.md'), /^# 合同审核意见\n\n示例：.*没有读过[\s\S]*并保留履行记录。$/);

  assert.deepEqual(await stage('a0', 'unknown'), { outcome: 'task-not-found' });
  for (const fault of [{ status: 503 }, { status: 404, body: 'a page of the gateway' }]) {
    // The fault lasts for one call, so the request below uses it up. `{task}` is part of the
    // service's name and isn't replaced by an id.
    backend.faults.set('GET /morvelin/api/cloud-agent/tasks/{task}', fault);
    const outcome = await stage('a0', 'unknown');
    assert.deepEqual(outcome, { outcome: 'failed' }, 'a failed request doesn’t mean that the task is gone');
  }
});
