/*
 * Tests the resolver that turns references to workspace files into text for the model. Each test
 * opens a workspace with a few small files, builds references from the file list as it was at that
 * moment, and compares the whole answer: texts, dropped files, or a refusal with the position of
 * the file to blame. Many tests change the disk, the signed-in user or a fake clock from inside an
 * adapter or a page recogniser, because the order in which the resolver checks and reads files
 * matters most there. Scans and Word files need a registered document extraction, so the tests
 * that read them register one first.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { realClock } from '../../../common/clock.ts';
import { docx, pdf } from '../../../common/testDocuments.ts';
import { openTestWorkspace } from '../../../localWorkspace/testStore.ts';
import {
  type ExtractedText,
  type PromptOcrContext,
  registerDocumentExtraction,
} from './documentExtraction.ts';
import { createTestExtraction } from './testExtraction.ts';
import { resolveWorkspaceResourceRefs, type WorkspaceResourceRef } from './workspaceResourceResolver.ts';
import { createWorkspaceResourceStoreAdapter } from './workspaceStoreAdapter.ts';

/**
 * The resolver takes truncationLimit as consent to cut a text only if it equals
 * WORKSPACE_FILE_MAX_BYTES exactly, so the two numbers must stay equal. The number can be divided
 * by 3 and by 4, so texts of Chinese characters or emoji can be made to end exactly at the limit.
 */
const MAX_BYTES = 307_200;
/**
 * This wording is for files that aren't marked as needed. A needed file that changed gets a longer
 * text, which also says that the file may be gone.
 */
const CHANGED = '文件内容已发生变化，请移除后重新添加后再发送';

/** Creates a workspace with these files. `refTo` creates references to them, as the page does. */
function openWorkspaceWith(t: TestContext, files: Record<string, string | Uint8Array>) {
  const { store, scope, root, addFile } = openTestWorkspace(t);
  for (const [name, content] of Object.entries(files)) addFile(name, content);
  store.scanWorkspace(scope);
  // The list is taken only once. References made after a later write or scan still carry the old
  // hash, which is how the tests get outdated references.
  const listedFiles = store.listFiles(scope);
  const refTo = (name: string, changes: Partial<WorkspaceResourceRef> = {}): WorkspaceResourceRef => {
    // A name that wasn't passed to openWorkspaceWith throws here, so a typing error in a test
    // shows up at once.
    const { id, workspace_id, content_hash } = listedFiles.find((file) => file.name === name)!;
    const uri = `local://${workspace_id}/${id}`;
    return {
      kind: 'workspace-file',
      origin: 'local',
      uri,
      displayName: name,
      version: content_hash,
      ...changes,
    };
  };
  const access = { store, ownerScope: () => scope.ownerScope };
  // Needed after a direct write to the disk if the index should know about the new content.
  const scan = () => store.scanWorkspace(scope);
  return { access, adapter: createWorkspaceResourceStoreAdapter(access), refTo, root, scan, addFile };
}

test('readable files are returned in order, and all others are left out with a reason', async (t) => {
  // The readable files are the first two. The others fail at different checks: the type, the
  // extraction (this test registers none), a zero byte, and bytes that aren't valid UTF-8.
  const { adapter, refTo } = openWorkspaceWith(t, {
    '甲.txt': '甲方',
    '乙.md': '乙方',
    '照片.png': 'png',
    '合同.docx': 'PK',
    '程序.txt': 'a\0b',
    '旧稿.txt': Buffer.from([0xd6, 0xd0]),
  });
  const unnamed = { displayName: undefined };
  // Each row holds a reference, the name expected in the answer and the reason. The last row has
  // no name, so the resolver uses its position: it stands at index 7 behind the first readable
  // file and becomes 文件 8.
  const cases: [WorkspaceResourceRef, string, string][] = [
    [refTo('甲.txt', { version: undefined }), '甲.txt', CHANGED],
    [
      refTo('照片.png'),
      '照片.png',
      '该文件类型暂不支持发送：支持文本文档（txt/md/csv/json 等）与 Word（.docx）/PDF 的文字内容',
    ],
    [refTo('合同.docx'), '合同.docx', '该文件类型暂不支持提取文字内容'],
    [refTo('程序.txt'), '程序.txt', '文件内容包含二进制字节，无法作为文本发送'],
    [refTo('旧稿.txt'), '旧稿.txt', '文件内容不是有效的 UTF-8 文本，无法发送'],
    [
      refTo('甲.txt', { origin: 'cloud', displayName: ' 云端\n文件 ' }),
      '云端 文件',
      '该引用不是本地工作区文件，无法读取内容',
    ],
    [refTo('甲.txt', { uri: 'local://lws_1/lf_1', ...unnamed }), '文件 8', '文件引用格式无效，无法读取内容'],
  ];
  const unreadableRefs = cases.map(([ref]) => ref);
  const first = refTo('甲.txt');
  // The hash is written in upper case, because the resolver converts both hashes to lower case
  // before it compares them.
  const last = refTo('乙.md', { version: refTo('乙.md').version?.toUpperCase() });
  const resolution = await resolveWorkspaceResourceRefs([first, ...unreadableRefs, last], adapter);
  assert.ok(resolution.ok);
  // The Word file is read after the text files, but the dropped files are still listed in the
  // order of the references.
  assert.deepEqual(
    resolution.droppedFiles,
    cases.map(([, displayName, message]) => ({ displayName, message })),
  );
  // The second entry copies its own result, so only its position and text are checked. There are
  // nine references, and positions count from 1, hence 9. The byte length 6 comes from two Chinese
  // characters of three bytes each.
  assert.deepEqual(resolution.files, [
    {
      resourceIndex: 1,
      uri: first.uri,
      displayName: '甲.txt',
      mediaType: 'text/plain;charset=utf-8',
      contentVersion: `sha256:${first.version}`,
      content: '甲方',
      truncated: false,
      byteLength: 6,
      originalSizeBytes: 6,
    },
    { ...resolution.files[1], resourceIndex: 9, content: '乙方' },
  ]);

  // With no readable file left, the first failure becomes the answer to the whole call, and its
  // message then starts with the name of the file.
  assert.deepEqual(await resolveWorkspaceResourceRefs(unreadableRefs, adapter), {
    ok: false,
    code: 'resource-version-mismatch',
    message: `《甲.txt》：${CHANGED}`,
    fileIndex: 0,
  });
});

test('a needed file is read even if the index is outdated, but if the file has changed, the question is refused', async (t) => {
  const { adapter, refTo, root, addFile } = openWorkspaceWith(t, { '甲.txt': '甲方', '乙.txt': '乙方' });
  // The changes apply only to the second file, so a refusal must point to index 1.
  const resolve = (changes: Partial<WorkspaceResourceRef> = {}) => {
    const refs = [refTo('甲.txt', { isNeeded: true }), refTo('乙.txt', { isNeeded: true, ...changes })];
    return resolveWorkspaceResourceRefs(refs, adapter);
  };
  // The new content has the same size and modification time as the old content. This can happen on disks that store
  // times in steps of two seconds.
  addFile('乙.txt', '丙方');
  // The version is the hash of the new content, which the index doesn't know yet. For a needed
  // file, only the comparison with the disk counts, and the comparison with the index is skipped.
  const resolution = await resolve({ version: hash('sha256', '丙方') });
  assert.ok(resolution.ok);
  assert.deepEqual(
    resolution.files.map(({ content }) => content),
    ['甲方', '丙方'],
  );

  // An edited file and a deleted one get the same answer, because either way the user has to
  // attach the file again.
  const refusal = {
    ok: false,
    code: 'resource-version-mismatch',
    message: '《乙.txt》：文件内容已发生变化，或已不在原处，请移除后重新添加后再发送',
    fileIndex: 1,
  };
  const target = path.join(root, '乙.txt');
  for (const change of [() => writeFileSync(target, '乙方又改'), () => rmSync(target)]) {
    change();
    assert.deepEqual(await resolve(), refusal);
  }
  // The file is now too large for the index. Attaching the file again wouldn't help, so the message gives the real
  // reason.
  writeFileSync(target, Buffer.alloc(6 * 1024 * 1024));
  // The question isn't refused here: the large file is dropped, and 甲.txt still reaches the model.
  const grown = await resolve();
  assert.deepEqual(grown.ok && grown.droppedFiles, [
    { displayName: '乙.txt', message: '文件超出本地存储大小上限，无法读取' },
  ]);
  rmSync(target);
  // Without the need, a missing file is only dropped, because the check for changes is skipped for
  // such references.
  const resultWithoutNeed = await resolve({ isNeeded: false });
  assert.ok(resultWithoutNeed.ok);
  assert.deepEqual(
    resultWithoutNeed.droppedFiles.map(({ displayName }) => displayName),
    ['乙.txt'],
  );
  // This must stay the last step, because the workspace can't be read afterwards. The message must
  // blame the store and not claim that the files have changed.
  renameSync(root, `${root}2`);
  const away = await resolve();
  assert.equal(!away.ok && away.message, '本地工作区存储暂不可用，请稍后重试');
});

test('if many files have changed, the message names only three of them, so that it stays short', async (t) => {
  // A name has 1 + 70 + 4 = 75 characters, more than the 64 that the resolver keeps. In UTF-8 it
  // takes 215 bytes, which still fits the usual limit of 255 bytes for a file name.
  const names = Array.from({ length: 10 }, (_, index) => `${index}${'长'.repeat(70)}.txt`);
  const { adapter, refTo } = openWorkspaceWith(t, Object.fromEntries(names.map((name) => [name, name])));
  const refuse = async (count: number) => {
    // The version '0' can't equal a hash, so every needed file counts as changed although nothing
    // was written.
    const refs = names.slice(0, count).map((name) => refTo(name, { isNeeded: true, version: '0' }));
    const resolution = await resolveWorkspaceResourceRefs(refs, adapter);
    assert.ok(!resolution.ok && resolution.message.length <= 300);
    // Removes the filler so that only the digit of each name is left. The ending .txt is missing
    // in the expected texts because the names were cut before it.
    return resolution.message.replaceAll(/长+/g, '');
  };
  const reasonText = '：文件内容已发生变化，或已不在原处，请移除后重新添加后再发送';
  assert.equal(await refuse(3), `《0》《1》《2》${reasonText}`);
  assert.equal(await refuse(10), `《0》《1》《2》和另外 7 份${reasonText}`);
});

test('if a file should only be masked, the model gets its name but not its text', async (t) => {
  const { refTo, adapter } = openWorkspaceWith(t, {
    '借条.txt': '张三 138',
    '扫描.pdf': pdf(['']),
    '页.html': '<p>',
  });
  const failOnRead = () => assert.fail('a file was opened');
  // Looking up a file still works, because only the two reading methods are replaced.
  const namesOnlyAdapter = { ...adapter, readTextPage: failOnRead, readBinaryFile: failOnRead };
  const refs = ['借条.txt', '扫描.pdf', '页.html'].map((name) => refTo(name));
  // The notice is returned before the file type is checked, so the type of a file doesn't matter
  // here.
  const resolution = await resolveWorkspaceResourceRefs(refs, namesOnlyAdapter, null, { namesOnly: true });
  assert.ok(resolution.ok);
  assert.deepEqual(
    resolution.files.map(({ displayName }) => displayName),
    ['借条.txt', '扫描.pdf', '页.html'],
  );
  // One distinct text for three different files shows that all of them got the same notice.
  assert.equal(new Set(resolution.files.map(({ content }) => content)).size, 1);
});

test('a question is refused if the store is unavailable, or if there are too many files or too much text', async (t) => {
  // The long text has 110,000 × 3 = 330,000 bytes, so it is over the limit for one file and can
  // only be sent cut.
  const { adapter, access, refTo } = openWorkspaceWith(t, {
    '甲.txt': '甲方',
    '长.txt': '长'.repeat(110_000),
  });
  const shortRef = refTo('甲.txt');
  const longRef = refTo('长.txt', { truncationLimit: MAX_BYTES });
  const unavailable = ['resource-not-found', '本地工作区存储暂不可用，请稍后重试'];
  // The first three lookups of the owner succeed. That is enough for the first file, so the store
  // fails in the middle of the call, at index 1, and the call is refused although one text was
  // already read.
  let ownerLookups = 0;
  const signingOut = createWorkspaceResourceStoreAdapter({
    ...access,
    ownerScope() {
      ownerLookups += 1;
      if (ownerLookups > 3) throw new Error('desktop customer identity unavailable');
      return access.ownerScope();
    },
  });
  // In the last row, two cut texts take at most 614,400 bytes and the short one 6, which is below
  // 640 KB (655,360 bytes). The third long text exceeds the total, so the refusal points to index
  // 3.
  const cases = [
    [[shortRef], null, ...unavailable, 0],
    [[shortRef, shortRef, shortRef], signingOut, ...unavailable, 1],
    [Array(21).fill(shortRef), adapter, 'resource-too-large', '单轮文件数超过上限', 0],
    [
      [longRef, longRef, shortRef, longRef],
      adapter,
      'resource-too-large',
      '《长.txt》：加入后本轮文件合计超过 640 KB 上限',
      3,
    ],
  ] as const;
  for (const [refs, store, code, message, fileIndex] of cases)
    assert.deepEqual(await resolveWorkspaceResourceRefs(refs, store), {
      ok: false,
      code,
      message,
      fileIndex,
    });
});

test('a long text is cut if the user has agreed, and otherwise read in segments', async (t) => {
  // These 76,800 emoji take exactly 307,200 bytes. One more letter in front makes the text a
  // single byte too long.
  const emoji = '😀'.repeat(MAX_BYTES / 4);
  // 短.txt stays one byte below the limit. 通讯录.txt has 102,398 × 3 = 307,194 bytes before the phone
  // number and 307,205 with it, so the limit falls inside the number.
  const { adapter, refTo } = openWorkspaceWith(t, {
    '短.txt': 'a'.repeat(MAX_BYTES - 1),
    '长.txt': `a${emoji}`,
    '通讯录.txt': `${'长'.repeat(MAX_BYTES / 3 - 2)}13800138000`,
    '聊天记录.txt': `${'长'.repeat(800_000)}最后一行`,
    '更长.txt': `a${'😀'.repeat(1_100_000)}`,
  });
  const resolve = async (ref: WorkspaceResourceRef, segment?: number) => {
    const resolution = await resolveWorkspaceResourceRefs([ref], adapter, null, { segment });
    assert.ok(resolution.ok);
    return resolution.files[0];
  };
  const short = await resolve(refTo('短.txt'));
  assert.deepEqual([short.content.length, short.truncated], [MAX_BYTES - 1, false]);

  const cutFile = await resolve(refTo('长.txt', { truncationLimit: MAX_BYTES }));
  // The letter shifts the emoji, so the last one doesn't fit: 1 + 76,799 × 4 = 307,197 bytes,
  // which is the limit minus 3. An emoji takes two UTF-16 units, so slice(2) removes one.
  assert.equal(cutFile.content, `a${emoji.slice(2)}`);
  assert.deepEqual(
    [cutFile.byteLength, cutFile.truncated, cutFile.referenceOnly],
    [MAX_BYTES - 3, true, undefined],
  );

  // The text is cut before the phone number, because half a number wouldn't be masked.
  const beforeNumber = await resolve(refTo('通讯录.txt', { truncationLimit: MAX_BYTES }));
  // Six digits would still have fitted, and exactly these six bytes are given up.
  assert.deepEqual([beforeNumber.byteLength, beforeNumber.content.at(-1)], [MAX_BYTES - 6, '长']);

  const ref = refTo('长.txt');
  const noteOnLongFile = await resolve(ref);
  // The note must contain the id of the file, because the model passes it to the tool that reads
  // the segments.
  const [, fileId] = /(lf_\w+)$/.exec(ref.uri)!;
  assert.equal(
    noteOnLongFile.content,
    `《长.txt》为超长文档，未随本条消息注入全文（提取文字 307201 字节）。
该文件已就绪：可用 workspace_read(fileId="${fileId}", segment=k) 分段读取，共 5 段（每段约 2 万字）。
请按回答需要逐段读取（先读 segment=1），勿凭不完整内容作答。`,
  );
  // The note isn't a cut text. The full text can still be read in segments, so the file doesn't
  // count as truncated.
  assert.equal(noteOnLongFile.truncated, false);
  const segments = await Promise.all([1, 2, 3, 4, 5].map((segment) => resolve(ref, segment)));
  const texts = segments.map(({ content }, index) => content.replace(`【分段 ${index + 1}/5】\n`, ''));
  // The joined segments must equal the text exactly, so no character may be lost or repeated at a
  // border.
  assert.equal(texts.join(''), `a${emoji}`);
  assert.ok(segments.every(({ byteLength }) => byteLength <= 65_536));
  // A segment number beyond the last one gives the note again and not an error.
  assert.equal((await resolve(ref, 6)).content, noteOnLongFile.content);

  // The text has 2,400,012 bytes. Segments of at most 65,536 bytes make that 37 segments, and the
  // last one must contain the end of the text.
  assert.match((await resolve(refTo('聊天记录.txt'), 37)).content, /最后一行$/);
  // Only the beginning of an even longer text is read. It must not end with half an emoji, and must say that the file
  // continues.
  const { onDemandFullText = '' } = await resolve(refTo('更长.txt'));
  assert.ok(onDemandFullText.isWellFormed());
  // The notice takes 10 of the 20 units with its line break, so the slice begins exactly between
  // two emoji and shows five of them.
  assert.match(onDemandFullText.slice(-20), /^(?:😀)+\n（其后内容未读取）$/);
});

test('text files are read before scans, and no scan is recognised if a text is too long for the cloud', async (t) => {
  // The function that the registration returns runs when the test ends.
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const { adapter, refTo, root, scan } = openWorkspaceWith(t, {
    '扫描.pdf': pdf(['']),
    '笔记.txt': '甲方',
    '长.txt': '长'.repeat(110_000),
  });
  let recognized = 0;
  const ocr: PromptOcrContext = {
    createPageRecognizer: () => async () => {
      recognized += 1;
      // If the notes were read after the scan, their hash in the index would no longer match the
      // reference, and they would be dropped. Their old text in the result therefore proves the
      // order of reading.
      writeFileSync(path.join(root, '笔记.txt'), '甲方继续写');
      // These references aren't marked as needed, so the resolver compares them only with the
      // index. Without this scan, it wouldn't notice the edit.
      scan();
      return { ok: true, text: '本合同自双方签字盖章之日起生效，一式两份，双方各执一份。' };
    },
    maxOcrPages: 20,
    timeoutMs: 120_000,
    budgetMsPerTurn: 180_000,
    cache: null,
  };
  const resolve = (...refs: WorkspaceResourceRef[]) =>
    resolveWorkspaceResourceRefs(refs, adapter, ocr, { isForCloud: true });
  const scanned = refTo('扫描.pdf');
  const notes = refTo('笔记.txt');
  assert.deepEqual(await resolve(scanned, notes, refTo('长.txt')), {
    ok: false,
    code: 'resource-too-large',
    message: '《长.txt》太长，云端读不到全文，请分成几份再附上',
    fileIndex: 2,
  });
  // The refusal came from the long text before the scan was opened for recognition, so the user
  // doesn't wait for nothing.
  assert.equal(recognized, 0);
  // The user's consent to cut the text lifts the refusal, even for the cloud.
  const resolution = await resolve(scanned, notes, refTo('长.txt', { truncationLimit: MAX_BYTES }));
  assert.ok(resolution.ok);
  assert.deepEqual(
    resolution.files.map(({ resourceIndex, displayName, content }) => [
      resourceIndex,
      displayName,
      content.slice(-2),
    ]),
    [
      [1, '扫描.pdf', '份。'],
      [2, '笔记.txt', '甲方'],
      [3, '长.txt', '长长'],
    ],
  );
  assert.equal(recognized, 1);
});

test('paid work refuses a scan of which pages are unread, but a question gets the part with a notice', async (t) => {
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  // With at most two pages per file, the third page of 卷宗.pdf stays unread. The other file has one
  // page with text and one empty page.
  const { adapter, refTo } = openWorkspaceWith(t, {
    '卷宗.pdf': pdf(['', '', '']),
    '末页空白.pdf': pdf(['本合同自双方签字盖章之日起生效，一式两份，双方各执一份。'.repeat(3), '']),
  });
  // Null stands for a recogniser that isn't available. An empty string stands for a page that was
  // read but has no text.
  const createOcr = (text: string | null): PromptOcrContext => ({
    createPageRecognizer: () => async () =>
      text === null ? { ok: false, kind: 'unavailable' } : { ok: true, text },
    maxOcrPages: 2,
    timeoutMs: 120_000,
    budgetMsPerTurn: 180_000,
    cache: null,
  });
  const resolve = (name: string, ocr: PromptOcrContext, isForCloud: boolean) =>
    resolveWorkspaceResourceRefs([refTo(name)], adapter, ocr, { isForCloud });
  const reader = createOcr('庭审笔录第一页，审判长宣布开庭，核对双方当事人的身份。');
  const refused = await resolve('卷宗.pdf', reader, true);
  assert.equal(
    !refused.ok && refused.message,
    '《卷宗.pdf》有扫描页没有读取，云端看不到全文。请拆成每份不超过 2 页，或稍后重试',
  );
  const answered = await resolve('卷宗.pdf', reader, false);
  assert.match(
    answered.ok ? (answered.files[0]?.content ?? '') : '',
    /^【扫描件本地识别不完整：第 3 页没有读取/,
  );
  // An empty page that was read leaves nothing unread, so the file is accepted for the cloud.
  assert.ok((await resolve('末页空白.pdf', createOcr(''), true)).ok);
  assert.ok(!(await resolve('卷宗.pdf', createOcr(null), true)).ok);
});

test('a question is refused if a scan changes while the scan before it is being recognised', async (t) => {
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const { adapter, refTo, root } = openWorkspaceWith(t, { '一.pdf': pdf(['']), '二.pdf': pdf(['', '']) });
  const ocr: PromptOcrContext = {
    createPageRecognizer: () => async () => {
      // Both files pass the check at the start of the call. This write happens while the first one
      // is recognised, so only the second check, just before a file is read, can notice it.
      writeFileSync(path.join(root, '二.pdf'), pdf(['']));
      return { ok: true, text: '本合同自双方签字盖章之日起生效，一式两份，双方各执一份。' };
    },
    maxOcrPages: 20,
    timeoutMs: 120_000,
    budgetMsPerTurn: 180_000,
    cache: null,
  };
  const refs = ['一.pdf', '二.pdf'].map((name) => refTo(name, { isNeeded: true }));
  const resolution = await resolveWorkspaceResourceRefs(refs, adapter, ocr);
  assert.ok(!resolution.ok);
  assert.deepEqual([resolution.code, resolution.fileIndex], ['resource-version-mismatch', 1]);
});

test('a question is refused if a text file changes while the file before it is being read', async (t) => {
  const { adapter, refTo, root } = openWorkspaceWith(t, { '甲.txt': '甲方', '乙.txt': '乙方' });
  const savingAdapter: typeof adapter = {
    ...adapter,
    readTextPage(page) {
      // The write comes with the first page of 甲.txt, after both files were found unchanged.
      // Without the check before each file, the model would get a text that the user didn't
      // attach.
      writeFileSync(path.join(root, '乙.txt'), '乙方又改');
      return adapter.readTextPage(page);
    },
  };
  const refs = ['甲.txt', '乙.txt'].map((name) => refTo(name, { isNeeded: true }));
  const resolution = await resolveWorkspaceResourceRefs(refs, savingAdapter);
  assert.ok(!resolution.ok);
  assert.deepEqual([resolution.code, resolution.fileIndex], ['resource-version-mismatch', 1]);
});

test('if a text file changes while a Word file is being read, its old text is sent, in the original order', async (t) => {
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const { adapter, refTo, root } = openWorkspaceWith(t, { '合同.docx': docx(['甲方']), '笔记.txt': '乙方' });
  const writingAdapter: typeof adapter = {
    ...adapter,
    readBinaryFile(file) {
      // The text file was already read at this point, because Word files come later. If the files
      // were read in the given order, the check before 笔记.txt would refuse the question.
      writeFileSync(path.join(root, '笔记.txt'), '乙方又改');
      return adapter.readBinaryFile!(file);
    },
  };
  const refs = ['合同.docx', '笔记.txt'].map((name) => refTo(name, { isNeeded: true }));
  const resolution = await resolveWorkspaceResourceRefs(refs, writingAdapter);
  assert.deepEqual(resolution.ok && resolution.files.map(({ content }) => content), ['甲方', '乙方']);
});

test('the text of a Word file with tracked changes begins with a notice about them', async (t) => {
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  // The inserted words are part of the expected text, because the insertion counts as accepted.
  const changed = '<w:p><w:ins w:id="1" w:author="乙方"><w:r><w:t>甲方</w:t></w:r></w:ins></w:p>';
  const { adapter, refTo } = openWorkspaceWith(t, { '合同.docx': docx([{ xml: changed }]) });
  const resolution = await resolveWorkspaceResourceRefs([refTo('合同.docx')], adapter);
  const notice = '（原文件有修订或批注：以下是接受全部修订后的正文，不含批注。）';
  assert.equal(resolution.ok && resolution.files[0]?.content, `${notice}\n甲方`);
});

test('if the end of a file wasn’t read, the text says so, even if it begins with a notice about scans', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const text = '【扫描件本地识别（OCR）：第 2 页为扫描页，已本地识别】\n第一条';
  const counts = { stoppedEarly: true, pagesProcessed: 2, pageCount: 9 };
  // This extraction ignores the file and reports that it stopped after 2 of 9 pages, so a few
  // bytes are enough as the content of the PDF file.
  const extractDocumentText = async () => ({ ok: true, text, ...counts }) as const;
  t.after(registerDocumentExtraction({ extractDocumentText, removeHiddenParts: async () => null }));
  const { adapter, refTo } = openWorkspaceWith(t, { '合同.pdf': '%PDF' });
  const resolution = await resolveWorkspaceResourceRefs([refTo('合同.pdf')], adapter);
  // The text is short enough for a prompt, so the resolver adds the notice about the unread rest
  // itself, after the last line.
  assert.equal(resolution.ok && resolution.files[0]?.content, `${text}\n（其后内容未读取）`);
});

test('scanned files share the time for recognition, and a better text from the cloud replaces a poor one', async (t) => {
  const log: string[] = [];
  for (const level of ['info', 'warn'] as const)
    t.mock.method(console, level, (line: string) => void (line.includes('cloud') && log.push(line)));
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const clause = '本合同自双方签字盖章之日起生效，一式两份，双方各执一份。';
  const amounts = `${clause}\n地址 192.168.1.100.1 和 10.100.2.200.3`;
  // 三.pdf contains a space so that its content differs from that of 一.pdf. The two copies have the
  // same content as their originals and differ only in name.
  const { adapter, refTo, root } = openWorkspaceWith(t, {
    '一.pdf': pdf(['']),
    '二.pdf': pdf(['', '']),
    '三.pdf': pdf([' ']),
    '末页空白.pdf': pdf([clause, '']),
    '碎片.pdf': pdf([[...clause].join('\n')]),
    '地址.pdf': pdf([amounts]),
    '地址副本.pdf': pdf([amounts]),
    '照片.pdf': pdf(['照片', '']),
    '照片副本.pdf': pdf(['照片', '']),
  });
  // The time moves only when the recogniser moves it, so the budget can be calculated exactly.
  let now = 0;
  let signedIn = '甲';
  const cache = new Map<string, ExtractedText>();
  const cloudAnswers: string[] = [];
  const ocr: PromptOcrContext = {
    ownerScope: () => signedIn,
    createPageRecognizer:
      ({ entry }) =>
      async ({ pageNumber }) => {
        if (entry.name === '末页空白.pdf') return { ok: false, kind: 'failed' };
        // 一.pdf uses 100,000 ms, and the first page of 二.pdf brings the sum to 200,000 ms. That is
        // over the budget of 180,000 ms, so nothing is left for 三.pdf.
        now += 100_000;
        return { ok: true, text: entry.name === '一.pdf' ? clause : `${pageNumber}` };
      },
    maxOcrPages: 20,
    timeoutMs: 120_000,
    budgetMsPerTurn: 180_000,
    clock: { ...realClock, now: () => now },
    cache: { get: (key) => cache.get(key) ?? null, put: (key, outcome) => void cache.set(key, outcome) },
    cloudOcrFallback: async ({ filename }) => {
      cloudAnswers.push(filename);
      // The empty answer for 照片.pdf stays empty, because ?? replaces only null and undefined.
      // Files that aren't listed get the clause.
      return { '二.pdf': '更完整的云端文字', '照片.pdf': '' }[filename] ?? clause;
    },
  };
  // Returns the texts first and then the reasons for dropped files. Each call starts with an
  // unused time budget, while the cache is kept between calls.
  const read = async (...names: string[]) => {
    const refs = names.map((name) => refTo(name));
    const resolution = await resolveWorkspaceResourceRefs(refs, adapter, ocr);
    assert.ok(resolution.ok);
    const { files, droppedFiles } = resolution;
    return [...files.map(({ content }) => content), ...droppedFiles.map(({ message }) => message)];
  };
  const scanned = '【扫描件本地识别（OCR）】';
  const texts = [`${scanned}\n${clause}`, `${scanned}\n更完整的云端文字`];
  assert.deepEqual(await read('一.pdf', '二.pdf', '三.pdf'), [
    ...texts,
    '本轮识别时长已达上限，该文件未识别',
  ]);
  // Texts that were recognised before come from the cache. This takes no time, and the cloud isn't asked again.
  assert.deepEqual(await read('一.pdf', '二.pdf'), texts);
  assert.deepEqual(cloudAnswers, ['二.pdf']);

  // A short document with an empty page isn't treated as a long one. The addresses look like misread amounts, but the
  // good local text is kept.
  assert.deepEqual(await read('末页空白.pdf', '地址.pdf'), [
    `【扫描件本地识别：第 2 页为扫描页，未能识别出文字】\n${clause}`,
    amounts,
  ]);
  assert.deepEqual(
    log.map((line) => /degraded|source=\w+/.exec(line)?.[0]),
    ['source=live', 'source=cache', 'degraded'],
  );

  // Each line of the local text has only one character. Line breaks don't count when the lengths of the local text and
  // of the cloud's text are compared.
  assert.deepEqual(await read('碎片.pdf'), [clause]);

  // The cloud isn't asked again for a copy of a file, even if the cloud's text was poor or empty.
  cloudAnswers.length = 0;
  const photos = await read('地址副本.pdf', '照片.pdf');
  assert.deepEqual(await read('地址副本.pdf', '照片副本.pdf'), photos);
  // 地址.pdf was already sent to the cloud in an earlier read, so only 照片.pdf is asked about here,
  // and neither copy is.
  assert.deepEqual([photos[0], cloudAnswers], [amounts, ['照片.pdf']]);

  // The file has changed, so the cached text isn't used, although the file index isn't updated yet.
  writeFileSync(path.join(root, '一.pdf'), pdf(['甲']));
  const recognize = ocr.createPageRecognizer;
  // The cached text would begin with the notice about recognition. The clause without it is the
  // cloud's new answer to the poor local text.
  assert.deepEqual(await read('一.pdf'), [clause]);
  // If another user signs in while a file is being read, the file isn't sent to the cloud.
  const contextOfLeavingUser = {
    ...ocr,
    cache: null,
    createPageRecognizer: (...file: Parameters<typeof recognize>) => {
      // The resolver remembers the user from the start of the call, so a change at this point
      // makes the two differ before the cloud is asked.
      signedIn = '乙';
      return recognize(...file);
    },
  };
  const resolution = await resolveWorkspaceResourceRefs([refTo('一.pdf')], adapter, contextOfLeavingUser);
  // The short local text is kept, since the cloud's better one can't be requested any more.
  assert.equal(resolution.ok && resolution.files[0]?.content, '甲');

  // If another user signs in or the question is stopped, the remaining pages aren't recognised.
  let isStopped = false;
  // The first round changes only the user. In the second round the user is already 丙 and stays so,
  // which leaves the stopped question as the only reason to end.
  for (const leave of [() => (signedIn = '丙'), () => (isStopped = true)]) {
    const recognized: number[] = [];
    cloudAnswers.length = 0;
    const leavingMeanwhile: PromptOcrContext = {
      ...ocr,
      cache: null,
      // Without a cache, the page has to be recognised again. The event happens during page 1 of
      // 2, so page 2 must not appear in the list.
      createPageRecognizer: () => async (page) => {
        recognized.push(page.pageNumber);
        leave();
        return { ok: true, text: '1' };
      },
    };
    const options = { isStopped: () => isStopped };
    await resolveWorkspaceResourceRefs([refTo('二.pdf')], adapter, leavingMeanwhile, options);
    assert.deepEqual([recognized, cloudAnswers], [[1], []]);
  }
});
