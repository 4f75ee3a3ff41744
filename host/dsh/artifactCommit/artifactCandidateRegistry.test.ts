/*
 * Checks how an ArtifactCandidateRegistry takes files that the engine presents, keeps them waiting
 * for the user's decision and saves, rejects or expires them. Each test gets a real sandbox
 * folder, a workspace and a store from openRegistry, with a clock and an engine instance that it
 * can change by hand. The usual path is to write a file, wrap it in an event, call notePresented
 * for the ids, then decide. Results are read back from the store's rows, the registry's lists and
 * the files on disk.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { encodeDurableResourceMarkerV2 } from '#shared/resourceMarker.ts';
import { openTestWorkspace } from '../../localWorkspace/testStore.ts';
import { ArtifactCandidateRegistry } from './artifactCandidateRegistry.ts';
import type { ArtifactDecisionRequest, PresentedArtifactFile, PresentedArtifacts } from './candidates.ts';

const SESSION = 'dshs_1';

function openRegistry(t: TestContext) {
  const opened = openTestWorkspace(t);
  const { store, clock, scope, folder } = opened;
  const sandbox = path.join(folder, 'sandbox');
  mkdirSync(sandbox);
  const engine = { instance: '1' };
  const announced: string[] = [];
  const log: string[] = [];
  // Can be called more than once: each registry shares the store, sandbox and log of the first, as
  // after a restart of the host.
  const open = () => {
    const registry = new ArtifactCandidateRegistry({
      ledger: store,
      sandboxRoot: () => sandbox,
      currentInstanceId: () => engine.instance,
      clock: () => clock.now,
      logger: { info: (line) => void log.push(line), warn: (line) => void log.push(line) },
      onArtifactCreated: (_, { displayName }) => void announced.push(displayName!),
    });
    t.after(() => registry.dispose());
    return registry;
  };
  // Each call of event takes the next number and so stands for a new event. To present the same
  // event twice, a test must pass the same object again or set presentedEventSeq itself.
  let seq = 0;
  const event = (files: readonly PresentedArtifactFile[], more: Partial<PresentedArtifacts> = {}) => ({
    ownerScope: scope.ownerScope,
    sessionId: SESSION,
    turnId: 'dshs_1:turn:1',
    turnNumber: 1,
    presentedEventSeq: seq++,
    callId: 'c1',
    files,
    ...more,
  });
  const registry = open();
  return {
    ...opened,
    sandbox,
    engine,
    announced,
    log,
    registry,
    reopen: open,
    event,
    // By default a file contains its own name, so the saved content shows which file it came from.
    write(name: string, content: string | Uint8Array = name): PresentedArtifactFile {
      writeFileSync(path.join(sandbox, name), content);
      return { path: name, description: null };
    },
    decide: (candidateId: string, decision: Partial<ArtifactDecisionRequest> = {}, context = {}) =>
      registry.decide(
        { requestId: 'r', candidateId, decision: 'create', ...decision },
        { ownerScope: scope.ownerScope, activeWorkspaceId: scope.workspaceId, ...context },
      ),
    // Status and error code in one string, such as 'expired TTL'; without a code just the status,
    // such as 'created'.
    statusOf: (candidateId: string) => {
      const row = store.getArtifactCandidateRecord({ ownerScope: scope.ownerScope, candidateId });
      return [row?.status, row?.error_code].filter(Boolean).join(' ');
    },
    listed: () => registry.listCandidates(scope.ownerScope, SESSION).map(({ displayName }) => displayName),
  };
}

test('a presented file is registered once, saved once and announced once', async (t) => {
  const { registry, event, write, decide, statusOf, listed, root, sandbox, announced, scope } =
    openRegistry(t);
  const presented = event([write('催款要点.md')]);
  const [id] = registry.notePresented(presented);
  assert.deepEqual([listed(), registry.notePresented(presented)], [['催款要点.md'], []]);

  // Both calls start before either has finished, so the second finds the candidate claimed. Once
  // it is saved, a further decision gets not-found, because the candidate no longer waits.
  const outcomes = await Promise.all([decide(id), decide(id)]);
  assert.deepEqual(
    outcomes.map(({ outcome }) => outcome),
    ['created', 'busy'],
  );
  assert.equal(readFileSync(path.join(root, '催款要点.md'), 'utf8'), '催款要点.md');
  assert.deepEqual([listed(), readdirSync(sandbox), announced], [[], [], ['催款要点.md']]);
  assert.deepEqual(await decide(id), { outcome: 'not-found' });
  assert.equal(statusOf(id), 'created');
  const [created] = registry.listCreatedArtifacts(scope.ownerScope, SESSION);
  assert.partialDeepStrictEqual(outcomes[0], { artifact: created.artifact });
});

test('a file that the agent writes under the same name during a save isn’t deleted', async (t) => {
  const { registry, event, write, decide, root, sandbox } = openRegistry(t);
  const file = write('函.md', 'one');
  // Both contents are three bytes long, so the size can't tell them apart. The time set here, one
  // second after the epoch, makes sure that the second write changes the modification time.
  utimesSync(path.join(sandbox, '函.md'), 1, 1);
  const [id] = registry.notePresented(event([file]));
  const saved = decide(id);
  write('函.md', 'two');
  assert.partialDeepStrictEqual(await saved, { outcome: 'created' });
  const texts = [root, sandbox].map((folder) => readFileSync(path.join(folder, '函.md'), 'utf8'));
  assert.deepEqual(texts, ['one', 'two']);
});

test('in a saved text, file markers are replaced by the files’ names, and nothing else changes', async (t) => {
  const { registry, event, write, decide, root, sandbox, store, scope } = openRegistry(t);
  const marker = encodeDurableResourceMarkerV2({
    resourceIndex: 1,
    displayName: '合同.docx',
    contentVersion: `sha256:${'ab'.repeat(32)}`,
    truncated: false,
    uri: `local://lws_${'1'.repeat(32)}/lf_${'2'.repeat(32)}`,
  });
  // The second text only resembles a marker and must stay as it is. The byte order marks and CRLF
  // line ends are there to show that they survive the replacement.
  const texts = { '函.md': `\ufeff依据${marker}第三条\r\n`, '表.txt': '\ufeff[morvelin-local-file]\r\n' };
  const ids = registry.notePresented(event(Object.entries(texts).map(([name, text]) => write(name, text))));
  for (const id of ids) assert.partialDeepStrictEqual(await decide(id), { outcome: 'created' });
  const saved = Object.keys(texts).map((name) => readFileSync(path.join(root, name), 'utf8'));
  assert.deepEqual(saved, ['\ufeff依据合同.docx第三条\r\n', texts['表.txt']]);
  assert.deepEqual(readdirSync(sandbox), []);
  // The recorded size is that of the saved text, not of the file in the sandbox: 31 bytes for the
  // first, counting 3 for the byte order mark, and 26 for the second.
  const sizes = ids.map(
    (candidateId) => store.getArtifactCandidateRecord({ ...scope, candidateId })?.size_bytes,
  );
  assert.deepEqual(
    sizes,
    saved.map((text) => Buffer.byteLength(text)),
  );
});

test('if a file can’t be saved with the chosen name or place, the user can decide again', async (t) => {
  const { registry, event, write, decide, statusOf, root, sandbox, store, scope, addFile } = openRegistry(t);
  addFile('函.md', 'old');
  addFile('函.txt', 'old');
  await store.scanWorkspace(scope);
  const [id, other] = registry.notePresented(event([write('函.md', 'new'), write('b.md')]));
  const fileNamed = (name: string) => store.listFiles(scope).find((file) => file.name === name)!;
  const { id: overwriteFileId, version } = fileNamed('函.md');
  const replacing = { decision: 'overwrite', overwriteFileId, overwriteContentVersion: version } as const;
  const cases: [Partial<ArtifactDecisionRequest>, object, object][] = [
    [{}, {}, { outcome: 'name-conflict', suggestedName: '函 (2).md' }],
    [{}, { activeWorkspaceId: null }, { outcome: 'workspace-unavailable' }],
    [{ displayName: '函.pdf' }, {}, { outcome: 'validation-failed', reason: 'DISPLAY_NAME_INVALID' }],
    [{ ...replacing, overwriteContentVersion: 'seen' }, {}, { outcome: 'version-mismatch' }],
    [{ ...replacing, overwriteFileId: `lf_${'0'.repeat(32)}` }, {}, { outcome: 'not-found' }],
    [
      { ...replacing, overwriteFileId: fileNamed('函.txt').id },
      {},
      { outcome: 'validation-failed', reason: 'FORMAT_MISMATCH' },
    ],
  ];
  // All run on the same candidate, one after the other, so each case also shows that the one
  // before it hasn't used the candidate up.
  for (const [decision, context, outcome] of cases)
    assert.deepEqual(await decide(id, decision, context), outcome);
  assert.equal(statusOf(id), 'proposed');
  assert.partialDeepStrictEqual(await decide(id, replacing), { outcome: 'created', fileId: overwriteFileId });
  assert.equal(readFileSync(path.join(root, '函.md'), 'utf8'), 'new');

  assert.deepEqual(await decide(other, { decision: 'reject' }), { outcome: 'rejected' });
  assert.deepEqual([statusOf(other), readdirSync(sandbox)], ['rejected USER_REJECT', []]);
});

test('each refused file has an error code, and a turn can present at most five files', async (t) => {
  const { registry, event, write, decide, store, scope } = openRegistry(t);
  // In order: one byte over 5 MiB, a .docx without the content of one, a path that leaves the
  // sandbox, and three good files. Refused files count towards the five, so the sixth is over the
  // limit although only two have been accepted.
  const files = [
    write('a.md', Buffer.alloc(5 * 1024 * 1024 + 1, 'a')),
    write('b.docx', 'text'),
    { path: '../state.sqlite', description: null },
    ...['1.md', '2.md', '3.md'].map((name) => write(name)),
  ];
  const presented = event(files);
  const ids = registry.notePresented(presented);
  const rows = store.findArtifactCandidatesForEvent(presented);
  assert.deepEqual(
    rows.map((row) => row.error_code),
    ['FILE_TOO_LARGE', 'MAGIC_MISMATCH', 'VALIDATION_REJECTED', null, null, 'TURN_CANDIDATE_LIMIT'],
  );
  write('1.md', 'longer than before');
  // notePresented returns only the ids of accepted files, so the first id belongs to 1.md. Its
  // content no longer matches what was registered, and after the failed decision only 2.md is
  // still listed.
  assert.deepEqual(await decide(ids[0]), { outcome: 'validation-failed', reason: 'CONTENT_MUTATED' });
  assert.equal(registry.listCandidates(scope.ownerScope, SESSION).length, 1);
});

test('if the agent corrects a waiting file, the new version replaces the old one', async (t) => {
  const { registry, event, write, decide, root, sandbox, listed } = openRegistry(t);
  const letters = ['1.md', '2.md', '3.md', '4.md', '5.md'].map((name) => write(name));
  for (const { path: name } of letters) utimesSync(path.join(sandbox, name), 1, 1);
  registry.notePresented(event(letters));
  // The first five fill the turn's limit. The corrected 4.md is accepted all the same, since it
  // takes the place of the old one and moves to the end of the list, while the unchanged 5.md
  // gives no new id.
  const [corrected, ...others] = registry.notePresented(event([write('4.md', '第二稿'), letters[4]]));
  assert.deepEqual([others, listed()], [[], ['1.md', '2.md', '3.md', '5.md', '4.md']]);
  assert.partialDeepStrictEqual(await decide(corrected), { outcome: 'created' });
  assert.equal(readFileSync(path.join(root, '4.md'), 'utf8'), '第二稿');
});

test('a waiting file isn’t saved if a later answer has overwritten it', async (t) => {
  const { registry, event, write, decide, root, listed } = openRegistry(t);
  const [first] = registry.notePresented(event([write('收费合同.md', '委托人：张三')]));
  // Both texts take 18 bytes, so the size doesn't show the change. Being from another turn, the
  // new candidate doesn't replace the old one.
  const contract = write('收费合同.md', '委托人：李四');
  const [next] = registry.notePresented(event([contract], { turnId: 'dshs_1:turn:2' }));
  assert.deepEqual(listed(), ['收费合同.md', '收费合同.md']);
  assert.deepEqual(await decide(first), { outcome: 'validation-failed', reason: 'CONTENT_MUTATED' });
  assert.partialDeepStrictEqual(await decide(next), { outcome: 'created' });
  assert.equal(readFileSync(path.join(root, '收费合同.md'), 'utf8'), '委托人：李四');
});

test('the files of one event can be registered one by one, in any order', (t) => {
  const { registry, event, write, store } = openRegistry(t);
  const { presentedEventSeq } = event([]);
  const registerAt = (name: string, presentedFileIndex: number) =>
    registry.notePresented(event([{ ...write(name), presentedFileIndex }], { presentedEventSeq })).length;
  assert.deepEqual([registerAt('b.md', 1), registerAt('a.md', 0), registerAt('a.md', 0)], [1, 1, 0]);
  const rows = store.findArtifactCandidatesForEvent(event([], { presentedEventSeq }));
  assert.deepEqual(
    rows.map((row) => row.display_name),
    ['a.md', 'b.md'],
  );
});

test('a candidate expires after half an hour or with its engine, unless it is being saved', async (t) => {
  const { registry, event, write, decide, statusOf, listed, clock, engine, store, scope } = openRegistry(t);
  const other = { ownerScope: 'vokt-customer:8' };
  const [early] = registry.notePresented(event([write('a.md')]));
  const [foreign] = registry.notePresented(event([write('b.md')], other));
  // Reaching exactly 30 minutes is enough to expire.
  clock.now += 30 * 60_000;
  const [late, saved] = registry.notePresented(event([write('c.md'), write('d.md')]));
  assert.deepEqual(listed(), ['c.md', 'd.md']);
  assert.equal(statusOf(early), 'expired TTL');
  // Expiry works per owner: what is done for one leaves the other's candidate proposed until that
  // owner's list is read.
  const foreignRow = () => store.getArtifactCandidateRecord({ ...other, candidateId: foreign })?.status;
  assert.equal(foreignRow(), 'proposed');
  registry.listCandidates(other.ownerScope, SESSION);
  assert.equal(foreignRow(), 'expired');

  const commit = Promise.withResolvers<void>();
  // Taken out before the mock is set, or the wrapper would call itself. The wrapper holds the save
  // open until commit resolves.
  const { commitArtifactCandidate } = store;
  t.mock.method(
    store,
    'commitArtifactCandidate',
    async (...given: Parameters<typeof commitArtifactCandidate>) => {
      await commit.promise;
      return commitArtifactCandidate(...given);
    },
  );
  const saving = decide(saved);
  clock.now += 30 * 60_000;
  engine.instance = '2';
  // Both c.md and d.md are now 30 minutes old and from an earlier engine instance; only the one
  // being saved survives.
  assert.deepEqual(listed(), ['d.md']);
  commit.resolve();
  assert.partialDeepStrictEqual(await saving, { outcome: 'created', workspaceId: scope.workspaceId });
  // When age and engine change both apply, the age gives the code.
  assert.equal(statusOf(late), 'expired TTL');

  const [stale] = registry.notePresented(event([write('e.md')], { turnId: 'dshs_1:turn:2' }));
  // The clock stands still here, so only the new instance can be the reason.
  engine.instance = '3';
  assert.deepEqual(
    [await decide(stale), statusOf(stale)],
    [{ outcome: 'expired' }, 'expired INSTANCE_STALE'],
  );
});

test('after a restart, undecided files have expired and refused files are deleted from the sandbox', (t) => {
  const { registry, reopen, event, write, statusOf, scope, sandbox, log } = openRegistry(t);
  const presented = event([write('a.md'), write('b.docx', 'text')]);
  const [id] = registry.notePresented(presented);
  // The second registry expires what was waiting in the store. That is the one row counted in the
  // log, as b.docx had already been refused.
  const reopenedRegistry = reopen();
  assert.deepEqual(reopenedRegistry.listCandidates(scope.ownerScope, SESSION), []);
  assert.deepEqual([statusOf(id), reopenedRegistry.notePresented(presented)], ['expired', []]);
  assert.deepEqual(readdirSync(sandbox), ['a.md']);
  assert.ok(log.includes('artifact pending expired at startup: 1'));
});

test('no file is deleted through a sandbox folder that has become a link', async (t) => {
  const { registry, event, decide, sandbox, folder } = openRegistry(t);
  const sandboxFolder = path.join(sandbox, 'out');
  const outside = path.join(folder, 'cases');
  for (const place of [sandboxFolder, outside]) {
    mkdirSync(place);
    writeFileSync(path.join(place, 'a.md'), 'text');
  }
  const [id] = registry.notePresented(event([{ path: 'out/a.md', description: null }]));
  rmSync(sandboxFolder, { recursive: true });
  symlinkSync(outside, sandboxFolder);
  // Rejecting would normally delete the file. Since the out folder now leads to the cases folder,
  // the decision still succeeds but the file there must remain.
  assert.deepEqual(await decide(id, { decision: 'reject' }), { outcome: 'rejected' });
  assert.ok(existsSync(path.join(outside, 'a.md')));
});
