/*
 * Plays an agent that hands over files and checks which of them reach the workspace folders, which
 * wait for the user and which are named as missing when a turn ends. openBridge builds a bridge
 * with a workspace store and real folders on disk. The tests then script the engine through
 * `session` and read the folders, the waiting candidates or the notices sent to a page. The bridge
 * works asynchronously on a test clock, so a test has to advance that clock after the engine's
 * records and before it checks the outcome. Notices are worked out again for a page that opens
 * later, so several tests subscribe a second time to see the current state.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ArtifactCandidateView, ArtifactDecisionOutcome } from '#shared/protocol/agentRequests.ts';
import { eventsOfType } from '#shared/protocol/eventFields.ts';
import { openTestWorkspace } from '../../../localWorkspace/testStore.ts';
import { SidecarRpcError } from '../../sidecarProtocol.ts';
import { sessionFolderOf } from '../../sidecarSandbox.ts';
import { resetSharedToolServices } from '../../tools/toolServices.ts';
import type { DshIpcBridgeDeps, EngineClient } from '../deps.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';
import { createFilesListener } from './spawnAgent.ts';
import { registerTestCloudAgent } from './testServices.ts';

/** File contents by name. Null means: hand the file over without writing it first. */
type Files = Readonly<Record<string, string | null>>;

/**
 * `client` replaces single engine methods. `deps` is spread last into the bridge's dependencies,
 * so a test can override any default set here.
 */
function openBridge(
  t: TestContext,
  client: Partial<EngineClient> = {},
  deps: Partial<DshIpcBridgeDeps> = {},
) {
  const { store, scope, root, folder, clock: storeClock } = openTestWorkspace(t);
  const { ownerScope, workspaceId } = scope;
  const sandbox = path.join(folder, 'sandbox');
  const otherRoot = path.join(folder, 'other');
  const drafts = sessionFolderOf(sandbox, SESSION);
  // The order matters: mkdirSync without `recursive` fails if the parent folder is missing, so the
  // sandbox comes before the session's folder in it.
  for (const newFolder of [sandbox, drafts, otherRoot]) mkdirSync(newFolder);
  const { id: otherId } = store.createWorkspace({ ownerScope, name: '', rootPath: otherRoot });
  // The context reads this object at each call. A test can therefore switch the user or the
  // workspace in the middle of a turn by assigning to it, without a new bridge.
  const open = { id: workspaceId as string | null, ownerScope };
  const context = async () => ({
    ownerScope: () => {
      // Throws instead of returning null, so the bridge also has to cope with a context that
      // fails.
      if (open.ownerScope === '') throw new Error('nobody is signed in');
      return open.ownerScope;
    },
    activeWorkspaceId: () => open.id,
  });
  const bridge = createTestBridge({
    client,
    deps: {
      getSandboxRoot: () => sandbox,
      getArtifactLedger: async () => store,
      getArtifactContext: context,
      getApprovalWorkspaceContext: context,
      ...deps,
    },
  });
  const { session, clock, request, sent } = bridge;
  // Gives the value of a successful answer or the message of a failed one, so a test can compare
  // either of them in one assertion.
  const artifacts = async (payload: object) => {
    const answer = await request('dsh.artifacts', payload);
    return answer.ok ? answer.value : answer.error.message;
  };
  // Puts the drafts on disk before the engine's record names them, as the bridge may read them as
  // soon as it sees the record. It doesn't advance the clock, so callers can hand over more files
  // or end the turn before the bridge has dealt with these.
  function handOver(files: Files): void {
    for (const [name, content] of Object.entries(files))
      if (content !== null) writeFileSync(path.join(drafts, name), content);
    const names = Object.keys(files).map((name) => ({ path: name }));
    session.record('deliverables/presented', { turn: 1, callId: 'c1', files: names });
  }
  return {
    ...bridge,
    store,
    storeClock,
    open,
    otherId,
    sandbox,
    drafts,
    // The first list is the workspace that is open at the start, the second is the other one.
    // Sorting is needed because readdirSync promises no order.
    filesIn: () => [root, otherRoot].map((place) => readdirSync(place).sort()),
    handOver,
    // Uses each name as the file's content, so files with different names also differ in content.
    // Advancing by 0 lets the work that is already due finish, so the files are saved or waiting
    // when this returns.
    async present(...names: string[]) {
      handOver(Object.fromEntries(names.map((name) => [name, name])));
      await clock.advance(0);
    },
    artifacts,
    async waiting() {
      const { candidates } = (await artifacts({ op: 'list-candidates', sessionId: SESSION })) as {
        candidates: ArtifactCandidateView[];
      };
      return candidates;
    },
    /** The number and name of each saved file that the page was told about. */
    shown: (subscriptionId: string) =>
      sent
        .filter((envelope) => envelope.subscriptionId === subscriptionId)
        .flatMap(({ event }) =>
          event.kind === 'events' ? eventsOfType(event.events, 'artifact.created') : [],
        )
        .map(({ seq, artifact }) => `${seq} ${artifact.displayName}`),
  };
}

/** Simulates a cloud in which each file is a PDF of `size` bytes. */
const createCloudDeps = (size: number, onDownload = () => {}): Partial<DshIpcBridgeDeps> => ({
  cloudAgentConfig: {
    baseUrl: 'https://web.example',
    datacenterBaseUrl: '',
    voktTokenProvider: () => 'token',
  },
  async cloudArtifactBinaryDownload({ sandboxRoot, artifactId }) {
    // Runs before the file exists, so a test can change the signed-in user while the download is
    // under way.
    onDownload();
    const fileName = `${artifactId}.pdf`;
    writeFileSync(path.join(sandboxRoot, fileName), '%PDF-1.7');
    // Sets the exact size without building a large buffer. The header has 8 characters, so a size
    // of 8 leaves it as it is, and a larger size fills the rest with zero bytes.
    truncateSync(path.join(sandboxRoot, fileName), size);
    const file = { extension: '.pdf' as const, mediaType: 'application/pdf', sha256: '', sizeBytes: size };
    return { ok: true, staged: { relativePath: fileName, fileName, ...file } };
  },
});

test('the first three files of a turn are saved automatically, and the others wait for the user', async (t) => {
  const { prompt, session, subscribe, present, waiting, artifacts, filesIn, shown } = openBridge(t);
  const first = await subscribe();
  await prompt('r1');
  session.start();
  await present('1.md', '2.md', '3.md', '4.md', '5.md');
  assert.deepEqual(filesIn()[0], ['1.md', '2.md', '3.md']);
  // The candidates come in the order of the hand-over: 4.md, then 5.md.
  const [fourth, fifth] = await waiting();
  const decide = (candidateId: string, decision: string) =>
    artifacts({ op: 'decide', candidateId, decision });
  assert.partialDeepStrictEqual(await decide(fourth.candidateId, 'create'), {
    result: { outcome: 'created' },
  });
  assert.partialDeepStrictEqual(await decide(fifth.candidateId, 'reject'), {
    result: { outcome: 'rejected' },
  });
  // Three automatic files and the one that the user accepted make four. The rejected file leaves
  // the list too.
  assert.deepEqual([filesIn()[0].length, await waiting()], [4, []]);

  const second = await subscribe();
  // The number depends only on the file's row in the ledger: row 1 gives 2000000001, row 4 gives
  // 2000000004. Pages can thus recognise a file that they already know.
  const known = [1, 2, 3, 4].map((number) => `${2_000_000_000 + number} ${number}.md`);
  assert.deepEqual(shown(second), known);
  // The first page hears of each file when it is saved, and again when the second page opens,
  // because showArtifact sends to all pages that follow the session.
  assert.deepEqual(shown(first), [...known, ...known]);
});

test('the end of a turn names the files that the user doesn’t get, even if no page was open', async (t) => {
  // With these settings, an answer that cites a law without a search result gets a notice of its
  // own. The sixth turn needs this to show that the notice about files follows it on a new line.
  const env = { MORVELIN_DSH_CITATION_GATE: '1', MORVELIN_DSH_CITATION_GATE_DEGRADE: '1' };
  const { prompt, session, subscribe, unsubscribe, handOver, ends, clock } = openBridge(t, {}, { env });
  const first = await subscribe();
  const filesNamed = (names: string[], content: string | null = 'text') =>
    Object.fromEntries(names.map((name) => [name, content]));
  // Of seven files, three are saved and two wait for the user, so only the sixth and the seventh
  // are named as missing.
  const letters = [...'一二三四五六七'].map((number) => `律师函${number}.md`);
  const manyNames = Array.from({ length: 40 }, (_, index) => `表${index}.csv`);
  const retryAdvice = '可以请助手只把没交付的再交付一次，或换一种格式';
  const unfoundedNotice = '有 1 处法条引用未能在本轮检索结果中核验，回答仅供参考，可重新生成获取更完整检索';
  // Each row is one turn: the answer, the batches of files in the order of their hand-over, and
  // the notice, which is empty if nothing is missing. The last version of a file decides, so an
  // empty draft that is filled later is fine, but not the reverse. Names are shortened to 60
  // characters, 《》 inside a name becomes 〈〉, and after five names only the total is given.
  const turns: [answer: string, handedOver: Files[], notice: string][] = [
    ['好的。', [filesNamed(letters)], `没有交付《律师函六.md》、《律师函七.md》。${retryAdvice}`],
    // The same files are handed over twice in one turn. The notice doesn't change.
    [
      '好的。',
      [filesNamed(letters), filesNamed(letters, null)],
      `没有交付《律师函六.md》、《律师函七.md》。${retryAdvice}`,
    ],
    ['好的。', [{ '函.md': '' }, { '函.md': '写好了' }], ''],
    ['好的。', [{ '函.md': '写好了' }, { '函.md': '' }], `没有交付《函.md》。${retryAdvice}`],
    // The file name is too long for the disk.
    [
      '好的。',
      [filesNamed([`${'长'.repeat(120)}.md`], null)],
      `没有交付《${'长'.repeat(60)}》。${retryAdvice}`,
    ],
    [
      '依据《民法典》第五条。',
      [filesNamed(['《函》.csv'])],
      `${unfoundedNotice}\n没有交付《〈函〉.csv》。${retryAdvice}`,
    ],
    [
      '好的。',
      [filesNamed(manyNames)],
      `没有交付《表0.csv》、《表1.csv》、《表2.csv》、《表3.csv》、《表4.csv》等 40 份文件。${retryAdvice}`,
    ],
  ];
  for (const [index, [answer, handedOver]] of turns.entries()) {
    // No page is open during the last turn.
    if (index === turns.length - 1) await unsubscribe(first);
    await prompt(`r${index}`, { selectedRuntime: 'dsh_agent' });
    session.start();
    for (const files of handedOver) {
      // The agent hands over the next files only after it has the result for the previous ones.
      await clock.advance(0);
      handOver(files);
    }
    session.answer(answer);
    session.end();
    await clock.advance(0);
  }
  // For a turn without a notice, trim removes the space after "completed", so the third turn gives
  // "3 completed".
  const expected = turns.map(([, , notice], index) => `${index + 1} completed ${notice}`.trim());
  // The first page left before the last turn, so it has one end fewer. The page opened below gets
  // all seven, including the one that nobody watched.
  assert.deepEqual(ends(first), expected.slice(0, -1));
  const second = await subscribe();
  await clock.advance(0);
  assert.deepEqual(ends(second), expected);
});

test('an answer ends before its files are saved, and the next page names a file that couldn’t be saved', async (t) => {
  const { store, prompt, session, subscribe, handOver, ends, clock, drafts } = openBridge(t);
  // Holds back each commit until the test resolves it, which keeps the saving unfinished while the
  // turn ends.
  const diskReady = Promise.withResolvers<void>();
  // Taken before the mock is installed. Otherwise the mock would call itself.
  const commit = store.commitArtifactCandidate;
  t.mock.method(store, 'commitArtifactCandidate', async (...given: Parameters<typeof commit>) => {
    await diskReady.promise;
    return commit(...given);
  });
  const first = await subscribe();
  await prompt('r1');
  session.start();
  handOver({ '1.md': '一', '2.md': '二', '3.txt': '' });
  session.end();
  await clock.advance(0);
  const retryAdvice = '可以请助手只把没交付的再交付一次，或换一种格式';
  // The end arrives although no commit has finished. Only the empty 3.txt is named, because it is
  // refused without a commit, while the other two may still succeed.
  assert.deepEqual(ends(first), [`1 completed 没有交付《3.txt》。${retryAdvice}`]);

  // The draft changes after it was handed over but before its commit runs, so the commit of 2.md
  // fails and that of 1.md succeeds.
  writeFileSync(path.join(drafts, '2.md'), '还没写完');
  diskReady.resolve();
  await clock.advance(0);
  const second = await subscribe();
  await clock.advance(0);
  assert.deepEqual(ends(second), [`1 completed 没有交付《2.md》、《3.txt》。${retryAdvice}`]);
});

test('a file that the agent hands over is reported as missing unless a file with its name has been saved', async (t) => {
  const { store, storeClock, open, prompt, session, subscribe, handOver, ends, clock } = openBridge(t);
  // Writes to the store directly, as a tool would, so the bridge gets no record of the file.
  const put = (relativePath: string, area: 'my_file' | 'output_file') =>
    store.createBinaryDocument({
      ownerScope: open.ownerScope,
      workspaceId: open.id!,
      relativePath,
      bytes: Buffer.from(relativePath),
      area,
    });
  const missingNotice = (name: string) =>
    ` 没有交付《${name}》。可以请助手只把没交付的再交付一次，或换一种格式`;
  // Each row is a turn: the files handed over, the file that a tool saves meanwhile, and the
  // notice. Differences in punctuation are ignored, so 附件 1-2 matches 附件_1_2. A separator between
  // digits still counts, though: 证据1-1 doesn't match the saved 证据11.
  const turns: [handedOver: Files, toolWrites: string | null, notice: string][] = [
    [{ '律师函.md': '函' }, null, ''],
    [{ '律师函.md': null }, null, ''],
    // A tool saves the file under a similar name: with other punctuation, or with an added number. It may do so after
    // the agent has handed the file over.
    [{ '起诉状(一).md': null }, '起诉状 一.md', ''],
    [{ '答辩状.md': null }, '答辩状 (2).md', ''],
    [{ '身份（脱敏）.md': null }, '身份_脱敏.md', ''],
    [{ '合同.md': null }, null, missingNotice('合同.md')],
    [{ '附件 1-2.md': null }, '附件_1_2.md', ''],
    [{ '证据11.md': '证' }, null, ''],
    [{ '证据1-1.md': null }, null, missingNotice('证据1-1.md')],
    // The new version is empty, so it can't be saved. The old version doesn't count.
    [{ '律师函.md': '' }, null, missingNotice('律师函.md')],
    // The agent's file isn't a valid .docx file. In this turn a tool saves a valid one, but not in the next turn.
    [{ '协议.docx': '第一稿' }, '协议.docx', ''],
    [{ '协议.docx': '第二稿' }, null, missingNotice('协议.docx')],
  ];
  // Files in `my_file` don't count as delivered. 合同.md is there from the start, yet its turn
  // reports it as missing.
  await put('答辩状.md', 'my_file');
  await put('合同.md', 'my_file');
  const view = await subscribe();
  for (const [index, [files, made]] of turns.entries()) {
    // Gives each turn its own time, in the store's records too. Without this, the 协议.docx from the
    // turn before the last couldn't be told apart by time from one made in the last turn.
    await clock.advance(1);
    storeClock.now = clock.now();
    await prompt(`r${index}`);
    session.start();
    handOver(files);
    await clock.advance(0);
    // Comes after the hand-over and before the end, so only a check made at the end of the turn
    // can find the file.
    if (made) await put(made, 'output_file');
    session.end();
    await clock.advance(0);
  }
  assert.deepEqual(
    ends(view),
    turns.map(([, , notice], index) => `${index + 1} completed${notice}`),
  );
});

test('if too many files are handed over at once, they count as missing until they are handed over again', async (t) => {
  const { prompt, session, subscribe, handOver, ends, clock } = openBridge(t);
  const createEvidence = (count: number, content: string) =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => [`证据${index + 1}.md`, content]));
  // The second item lists the notices of all turns so far, as a new page sees them. With 33 files
  // at once none is saved, not even the first three. The next turn hands over three of them with
  // the same text, so the notice of the second turn shrinks from 33 files to 30 and starts at 证据4.
  const turns: [handedOver: Files, notices: string[]][] = [
    [createEvidence(3, '第一稿'), ['']],
    [
      createEvidence(33, '第二稿'),
      ['', '《证据1.md》、《证据2.md》、《证据3.md》、《证据4.md》、《证据5.md》等 33 份文件'],
    ],
    [
      createEvidence(3, '第二稿'),
      ['', '《证据4.md》、《证据5.md》、《证据6.md》、《证据7.md》、《证据8.md》等 30 份文件', ''],
    ],
  ];
  for (const [index, [files, notices]] of turns.entries()) {
    await prompt(`r${index}`);
    session.start();
    handOver(files);
    session.end();
    await clock.advance(0);
    const view = await subscribe();
    await clock.advance(0);
    // Keeps only the list of files: from the first 《 up to the 。 that ends the sentence. An end
    // without a notice becomes an empty text.
    assert.deepEqual(
      ends(view).map((end) => /《.*(?=。)/.exec(end)?.[0] ?? ''),
      notices,
    );
  }
});

test('files that have waited too long for the user count as missing until they are handed over again', async (t) => {
  const { prompt, session, subscribe, present, waiting, ends, clock } = openBridge(t);
  await subscribe();
  // Each turn takes its files to the end of their processing before it ends, so the next turn
  // starts with nothing pending.
  const runTurnWith = async (requestId: string, ...names: string[]) => {
    await prompt(requestId);
    session.start();
    await present(...names);
    session.end();
    await clock.advance(0);
  };
  const readEnds = async () => {
    const view = await subscribe();
    await clock.advance(0);
    return ends(view);
  };
  // 4.md was also saved in the first turn. That file doesn't count as the new 4.md, which waits for the user.
  await runTurnWith('r1', '4.md');
  await runTurnWith('r2', '1.md', '2.md', '3.md', '4.md', '5.md');
  // 4.md and 5.md still wait for a decision here, and a waiting file isn't missing.
  assert.deepEqual(await readEnds(), ['1 completed', '2 completed']);
  // Lets the waiting files expire: from here on they are no longer offered, and the second turn
  // reports them.
  await clock.advance(31 * 60_000);
  const retryAdvice = '可以请助手只把没交付的再交付一次，或换一种格式';
  assert.deepEqual(await readEnds(), [
    '1 completed',
    `2 completed 没有交付《4.md》、《5.md》。${retryAdvice}`,
  ]);
  assert.deepEqual(await waiting(), []);
  // As the first file of a new turn, 4.md is saved at once. This also takes it off the notice of
  // the second turn, which then names only 5.md.
  await runTurnWith('r3', '4.md');
  assert.deepEqual(await readEnds(), [
    '1 completed',
    `2 completed 没有交付《5.md》。${retryAdvice}`,
    '3 completed',
  ]);
});

test('a file that is handed over twice in one turn is saved once', async (t) => {
  const { store, open, prompt, session, subscribe, handOver, filesIn, waiting, artifacts, ends, clock } =
    openBridge(t);
  const view = await subscribe();
  await prompt('r1');
  session.start();
  const letters = { '1.md': '一', '2.md': '二', '3.md': '三', '4.md': '四' };
  handOver(letters);
  // Null leaves the disk alone, so both hand-overs mean the same drafts. A second copy would show
  // up as "1 (2).md" in the folder or as a second candidate for 4.md.
  handOver({ '1.md': null, '4.md': null });
  session.end();
  await clock.advance(0);
  assert.deepEqual(filesIn()[0], ['1.md', '2.md', '3.md']);
  const [fourth, ...others] = await waiting();
  assert.deepEqual([others, ends(view)], [[], ['1 completed']]);
  // The user refuses one file and deletes the others. These files aren't reported as missing.
  await artifacts({ op: 'decide', candidateId: fourth.candidateId, decision: 'reject' });
  const workspace = { ownerScope: open.ownerScope, workspaceId: open.id! };
  for (const { id: fileId } of store.listFiles({ ...workspace, area: 'output_file' }))
    await store.deleteDocument({ ...workspace, fileId });
  // In the next turn, the user asks for two of the files again. They have left the sandbox, so they are reported as
  // missing.
  await prompt('r2');
  session.start();
  handOver({ '1.md': null, '4.md': null });
  session.end();
  const later = await subscribe();
  await clock.advance(0);
  assert.deepEqual(ends(later), [
    '1 completed',
    '2 completed 没有交付《1.md》、《4.md》。可以请助手只把没交付的再交付一次，或换一种格式',
  ]);
});

test('while the next answer rewrites a file, the previous answer doesn’t report the file as missing', async (t) => {
  const { prompt, session, subscribe, handOver, ends, clock, drafts } = openBridge(t);
  await subscribe();
  await prompt('r1');
  session.start();
  // The first round writes and saves the file. The second hands it over again after its draft has
  // left the sandbox, so the turn depends on the saved copy.
  for (const content of ['第一稿', null]) {
    handOver({ '函.md': content });
    await clock.advance(0);
  }
  session.end();
  await clock.advance(0);
  await prompt('r2');
  session.start();
  // The new draft is on disk but not handed over yet. It differs from the saved copy, and the
  // first turn mustn't be judged by it.
  writeFileSync(path.join(drafts, '函.md'), '第二稿');
  const view = await subscribe();
  await clock.advance(0);
  // The second turn is still running, so it has no end in the list.
  assert.deepEqual(ends(view), ['1 completed']);
});

test('deleting a conversation removes its unsaved files from the sandbox, and forgets its saved files', async (t) => {
  const { prompt, session, subscribe, present, request, clock, drafts, store, open } = openBridge(t);
  await subscribe();
  await prompt('r1');
  session.start();
  await present('1.md', '2.md', '3.md', '4.md');
  // Saving moves a file out of the sandbox, so only the one that waits for the user is left.
  assert.deepEqual(readdirSync(drafts), ['4.md']);
  await request('dsh.purgeSession', { sessionId: SESSION });
  await clock.advance(0);
  assert.equal(existsSync(drafts), false);
  const { ownerScope } = open;
  const records = { ownerScope, sessionId: SESSION, statuses: ['created', 'rejected'] };
  // Asks for decided records too, because a leftover one would still link the deleted conversation
  // to its files.
  assert.deepEqual(store.listArtifactCandidateRecords(records), []);
});

test('the file of another conversation isn’t saved, even through a path or link that leads to it', async (t) => {
  const { prompt, session, subscribe, clock, sandbox, drafts, filesIn } = openBridge(t);
  // A second conversation's folder in the same sandbox, so a check against the sandbox root alone
  // wouldn't keep its files out.
  const foreign = sessionFolderOf(sandbox, 'dshs_2');
  mkdirSync(foreign);
  writeFileSync(path.join(foreign, '函.md'), 'text');
  await subscribe();
  await prompt('r1');
  session.start();
  const absolute = path.join(foreign, '函.md');
  // Records the names without writing anything, unlike the helper of openBridge, which would
  // create the drafts itself.
  const present = async (...names: string[]) => {
    const files = names.map((name) => ({ path: name }));
    session.record('deliverables/presented', { turn: 1, callId: 'c1', files });
    await clock.advance(0);
    // Checks the other folder as well, because saving a file would remove it from there.
    assert.deepEqual([filesIn()[0], readdirSync(foreign)], [[], ['函.md']]);
  };
  await present(`../${path.basename(foreign)}/函.md`, absolute);
  rmSync(drafts, { recursive: true });
  // Now the session's own folder leads to the other conversation, so even the plain name 函.md
  // reaches the foreign file. The real folder had to go first, since symlinkSync fails if the path
  // exists.
  symlinkSync(foreign, drafts);
  await present('函.md', absolute);
});

test('a file is saved in the workspace in which the question was asked, and replaces no other file', async (t) => {
  const { prompt, session, subscribe, present, filesIn, open, otherId } = openBridge(t);
  await subscribe();
  await prompt('r1');
  session.start();
  // The user switches after asking but before the file arrives. The file still has to go to the
  // first workspace.
  open.id = otherId;
  await present('函.md');
  session.end();
  assert.deepEqual(filesIn(), [['函.md'], []]);
  open.id = null;
  await prompt('r2');
  session.start();
  await present('函.md');
  // The file goes to the first workspace even though none is open, and takes a free name beside
  // the existing file. "函 (2).md" sorts first because a space comes before a dot.
  assert.deepEqual(filesIn(), [['函 (2).md', '函.md'], []]);
});

test('files that the user saves later go to the workspace in which the question was asked', async (t) => {
  const { prompt, session, subscribe, present, waiting, artifacts, filesIn, open, otherId } = openBridge(t);
  await subscribe();
  await prompt('r1');
  session.start();
  await present('1.md', '2.md', '3.md', '4.md', '5.md');
  // Switches while two files wait, so the decisions below are made with another workspace open.
  open.id = otherId;
  const [fourth, fifth] = await waiting();
  const decide = async (choice: object) => {
    // Overwriting also answers with "created", so one check serves both kinds of decision.
    const { result } = (await artifacts({ op: 'decide', ...choice })) as { result: ArtifactDecisionOutcome };
    assert.ok(result.outcome === 'created');
    return result;
  };
  const saved = await decide({ candidateId: fourth.candidateId, decision: 'create' });
  // The answer to the first decision names the file and its version, which the overwrite has to
  // pass back to say what it replaces.
  const { fileId: overwriteFileId, contentVersion: overwriteContentVersion } = saved;
  const original = { overwriteFileId, overwriteContentVersion };
  const replaced = await decide({ candidateId: fifth.candidateId, decision: 'overwrite', ...original });
  assert.equal(replaced.fileId, saved.fileId);
  // 5.md took the place of the content of 4.md, so there is no fifth name.
  assert.deepEqual(filesIn(), [['1.md', '2.md', '3.md', '4.md'], []]);
});

test('if two sub-agents make a file with the same name, both files are saved', async (t) => {
  const { bridge, prompt, session, subscribe, filesIn, drafts, open, otherId, clock, ends } = openBridge(t);
  const view = await subscribe();
  await prompt('r1');
  session.start();
  // One listener for each sub-agent. Both work in the same session folder and report the same turn
  // and call, so only the listener tells their files apart.
  const listeners = [createFilesListener(bridge, SESSION), createFilesListener(bridge, SESSION)];
  open.id = otherId;
  for (const [index, listener] of listeners.entries()) {
    writeFileSync(path.join(drafts, '函.md'), `第 ${index} 份`);
    writeFileSync(path.join(drafts, '表.csv'), '表');
    listener({ turn: 1, callId: 'c1', files: [{ path: '函.md' }, { path: '表.csv' }] });
    // The first 函.md must be saved before the second sub-agent writes over the same path.
    await clock.advance(0);
  }
  session.end();
  await clock.advance(0);
  assert.deepEqual(filesIn(), [['函 (2).md', '函.md'], []]);
  // Both sub-agents handed over 表.csv, but the notice names it once.
  assert.deepEqual(ends(view), [
    '1 completed 没有交付《表.csv》。可以请助手只把没交付的再交付一次，或换一种格式',
  ]);
});

test('unsaved files of sub-agents are still reported as missing after a restart', async (t) => {
  const { bridge, prompt, session, subscribe, request, drafts, clock, ends } = openBridge(t, {
    sessionCreate: async () => ({ sessionId: SESSION }),
  });
  await subscribe();
  await prompt('r1');
  session.start();
  const files = ['1.md', '2.md', '3.md', '4.md'].map((name) => ({ path: name }));
  for (const file of files) writeFileSync(path.join(drafts, file.path), '函');
  createFilesListener(bridge, SESSION)({ turn: 1, callId: 'c1', files });
  await clock.advance(0);
  session.end();
  // Three files were saved and 4.md waits. This pause lets its waiting time run out before the
  // restart.
  await clock.advance(31 * 60_000);

  // Drops what the bridge remembers about turns, as a restart would. The notice can then only come
  // from what was stored.
  bridge.turnsBySession.clear();
  await request('dsh.createSession', { sessionId: SESSION });
  const view = await subscribe();
  await clock.advance(0);
  assert.deepEqual(ends(view), [
    '1 completed 没有交付《4.md》。可以请助手只把没交付的再交付一次，或换一种格式',
  ]);
});

test('a file that arrives while no page is open is saved in the workspace of its own question', async (t) => {
  const { prompt, session, subscribe, unsubscribe, present, filesIn, open, otherId, clock } = openBridge(t);
  const view = await subscribe();
  await prompt('r1');
  session.start();
  open.id = otherId;
  // The second question is asked in the other workspace while the first answer is running. The
  // file belongs to the first, so the latest question is the wrong one to go by.
  await prompt('r2');
  await unsubscribe(view);
  await present('函.md');
  session.end();
  // The next turn is already running when a page opens, so the file has to be matched with its own
  // turn and not with the current one.
  session.start();
  await subscribe();
  await clock.advance(0);
  assert.deepEqual(filesIn(), [['函.md'], []]);
});

test('if sending a question failed but the engine got it, its file is saved in the question’s workspace', async (t) => {
  // The connection broke before an answer came, which leaves open whether the engine has the
  // question.
  const sessionPrompt = () => Promise.reject(new SidecarRpcError('transport-unreachable', 'no answer'));
  const { prompt, session, subscribe, present, filesIn, open, otherId } = openBridge(t, { sessionPrompt });
  await subscribe();
  assert.equal((await prompt('r1')).ok, false);
  open.id = otherId;
  // The same request is sent again from another workspace. The workspace of the first attempt has
  // to stay, because the engine may be answering that one.
  await prompt('r1');
  session.start();
  await present('函.md');
  assert.deepEqual(filesIn(), [['函.md'], []]);
});

test('if sending the next question fails, the files of the running answer are still saved', async (t) => {
  const sendings = [
    Promise.resolve({ accepted: true }),
    Promise.reject(new SidecarRpcError('http-error', '')),
  ];
  const { prompt, session, subscribe, present, filesIn } = openBridge(t, {
    // Each call takes the next result: the first question is accepted, the second is refused.
    sessionPrompt: () => sendings.shift()!,
  });
  await subscribe();
  await prompt('r1');
  session.start();
  // Cleaning up after the failed question mustn't remove what is known about the first one, whose
  // answer still needs its workspace.
  assert.equal((await prompt('r2')).ok, false);
  await present('函.md');
  assert.deepEqual(filesIn()[0], ['函.md']);
});

test('a file from the cloud isn’t saved if another user has signed in since it was requested', async (t) => {
  let duringDownload = () => {};
  const { artifacts, filesIn, open, sandbox, clock } = openBridge(
    t,
    {},
    createCloudDeps(8, () => {
      downloads += 1;
      duringDownload();
    }),
  );
  let downloads = 0;
  let isTaskRunning = true;
  const artifact = { artifactId: 'a1', title: '函', artifactType: 'pdf' };
  // The registered cloud agent is shared by the whole process, so it would leak into later tests
  // without this.
  t.after(resetSharedToolServices);
  registerTestCloudAgent({
    findTaskOutcome: () => (isTaskRunning ? null : { answerText: '', artifacts: [artifact] }),
    activeTaskCount: () => Number(isTaskRunning),
  });
  const stage = () =>
    artifacts({ op: 'stage-cloud-artifact', sessionId: SESSION, taskId: 't1', artifactId: 'a1' });
  const { ownerScope } = open;
  const signInOther = () => {
    open.ownerScope = 'vokt-customer:8';
  };
  const waiting = stage();
  await clock.advance(0);
  signInOther();
  isTaskRunning = false;
  // Gives the waiting request time to look at the task again. It finds the task finished but
  // another user signed in.
  await clock.advance(500);
  assert.partialDeepStrictEqual(await waiting, { result: { outcome: 'failed' } });
  assert.equal(downloads, 0);

  open.ownerScope = ownerScope;
  duringDownload = signInOther;
  assert.partialDeepStrictEqual(await stage(), { result: { outcome: 'failed' } });
  // This time the user changes during the download. One download took place, but its file is
  // removed from the sandbox and nothing reaches a workspace.
  assert.deepEqual([downloads, existsSync(path.join(sandbox, 'a1.pdf')), filesIn()], [1, false, [[], []]]);

  open.ownerScope = ownerScope;
  duringDownload = () => {};
  // The same file can still be saved for the user who asked, so the two failures leave no lasting
  // mark.
  assert.partialDeepStrictEqual(await stage(), { result: { outcome: 'created' } });
});

test('all files of a paid cloud task are saved, even if they are many, large and have the same name', async (t) => {
  // Seven files of 8 MiB make 56 MiB, and seven is more than the three that are saved
  // automatically from an agent's turn.
  const { artifacts, filesIn } = openBridge(t, {}, createCloudDeps(8 * 1024 * 1024));
  const artifactsInCloud = [...'1234567'].map((artifactId) => ({
    artifactId,
    title: '意见',
    artifactType: 'pdf',
  }));
  t.after(resetSharedToolServices);
  registerTestCloudAgent({ findTaskOutcome: () => ({ answerText: '', artifacts: artifactsInCloud }) });
  const task = { op: 'stage-cloud-artifact', sessionId: SESSION, taskId: 't1' };
  // Two pages may request the same file.
  const asked = [...artifactsInCloud, ...artifactsInCloud].map(({ artifactId }) =>
    artifacts({ ...task, artifactId }),
  );
  // All fourteen requests succeed, but each file is asked for twice, so the folder holds only
  // seven. The shared title doesn't make them replace each other.
  for (const stored of await Promise.all(asked))
    assert.partialDeepStrictEqual(stored, { result: { outcome: 'created' } });
  assert.equal(filesIn()[0].length, artifactsInCloud.length);
});

test('no file is saved if nobody is signed in or there is no workspace store', async (t) => {
  const { prompt, session, subscribe, present, artifacts, filesIn, open, log } = openBridge(t);
  await subscribe();
  await prompt('r1');
  session.start();
  open.ownerScope = '';
  await present('1.md');
  const list = { op: 'list-candidates', sessionId: SESSION };
  assert.equal(await artifacts(list), 'local identity unavailable');
  // Being signed out is an expected state, so it leaves no line about artifacts in the log.
  assert.deepEqual([filesIn()[0], log.filter((line) => line.includes('artifact'))], [[], []]);

  // Without a ledger, loadArtifactService gives null, and the page gets the same message as when
  // the engine is unavailable.
  const { request } = createTestBridge({ deps: { getArtifactLedger: async () => null } });
  assert.partialDeepStrictEqual(await request('dsh.artifacts', list), {
    error: { message: 'dsh sidecar runtime unavailable' },
  });
});
