import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { openTestWorkspace } from '../../../localWorkspace/testStore.ts';
import {
  type ExtractedText,
  type PromptOcrContext,
  registerDocumentExtraction,
} from './documentExtraction.ts';
import { resolveWorkspaceResourceRefs, type WorkspaceResourceRef } from './workspaceResourceResolver.ts';
import { createWorkspaceResourceStoreAdapter } from './workspaceStoreAdapter.ts';

const MAX_BYTES = 307_200;
const CHANGED = '文件内容已发生变化，请移除后重新添加后再发送';

/** A workspace with these files, and the references that the page makes to them. */
function openFiles(t: TestContext, files: Record<string, string | Uint8Array>) {
  const { store, scope, addFile } = openTestWorkspace(t);
  for (const [name, content] of Object.entries(files)) addFile(name, content);
  store.scanWorkspace(scope);
  const listed = store.listFiles(scope);
  const refTo = (name: string, changes: Partial<WorkspaceResourceRef> = {}): WorkspaceResourceRef => {
    const { id, workspace_id, content_hash } = listed.find((file) => file.name === name)!;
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
  return { access, adapter: createWorkspaceResourceStoreAdapter(access), refTo };
}

test('readable files go along in their order, each other one is left out with its reason', async (t) => {
  const { adapter, refTo } = openFiles(t, {
    '甲.txt': '甲方',
    '乙.md': '乙方',
    '照片.png': 'png',
    '合同.docx': 'PK',
    '程序.txt': 'a\0b',
    '旧稿.txt': Buffer.from([0xd6, 0xd0]),
  });
  const unnamed = { displayName: undefined };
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
  const failing = cases.map(([ref]) => ref);
  const first = refTo('甲.txt');
  const last = refTo('乙.md', { version: refTo('乙.md').version?.toUpperCase() });
  const resolution = await resolveWorkspaceResourceRefs([first, ...failing, last], adapter);
  assert.ok(resolution.ok);
  assert.deepEqual(
    resolution.droppedFiles,
    cases.map(([, displayName, message]) => ({ displayName, message })),
  );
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

  assert.deepEqual(await resolveWorkspaceResourceRefs(failing, adapter), {
    ok: false,
    code: 'resource-version-mismatch',
    message: `《甲.txt》：${CHANGED}`,
    fileIndex: 0,
  });
});

test('a store that goes away, too many files and too much text refuse the whole question', async (t) => {
  const { adapter, access, refTo } = openFiles(t, { '甲.txt': '甲方', '长.txt': '长'.repeat(110_000) });
  const short = refTo('甲.txt');
  const long = refTo('长.txt', { truncationLimit: MAX_BYTES });
  const unavailable = ['resource-not-found', '本地工作区存储暂不可用，请稍后重试'];
  let looks = 0;
  const signingOut = createWorkspaceResourceStoreAdapter({
    ...access,
    ownerScope() {
      looks += 1;
      if (looks > 3) throw new Error('desktop customer identity unavailable');
      return access.ownerScope();
    },
  });
  const cases = [
    [[short], null, ...unavailable, 0],
    [[short, short, short], signingOut, ...unavailable, 1],
    [Array(21).fill(short), adapter, 'resource-too-large', '单轮文件数超过上限', 0],
    [
      [long, long, short, long],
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

test('a long text is cut where the user agreed, and otherwise read in segments', async (t) => {
  const emoji = '😀'.repeat(MAX_BYTES / 4);
  const { adapter, refTo } = openFiles(t, {
    '短.txt': 'a'.repeat(MAX_BYTES - 1),
    '长.txt': `a${emoji}`,
    '更长.txt': `a${emoji}${emoji}`,
  });
  const resolve = async (ref: WorkspaceResourceRef, segment?: number) => {
    const resolution = await resolveWorkspaceResourceRefs([ref], adapter, null, { segment });
    assert.ok(resolution.ok);
    return resolution.files[0]!;
  };
  const short = await resolve(refTo('短.txt'));
  assert.deepEqual([short.content.length, short.truncated], [MAX_BYTES - 1, false]);

  const cut = await resolve(refTo('长.txt', { truncationLimit: MAX_BYTES }));
  assert.equal(cut.content, `a${emoji.slice(2)}`);
  assert.deepEqual([cut.byteLength, cut.truncated, cut.referenceOnly], [MAX_BYTES - 3, true, undefined]);

  const ref = refTo('长.txt');
  const note = await resolve(ref);
  const [, fileId] = /(lf_\w+)$/.exec(ref.uri)!;
  assert.equal(
    note.content,
    `《长.txt》为超长文档，未随本条消息注入全文（提取文字 307201 字节）。
该文件已就绪：可用 workspace_read(fileId="${fileId}", segment=k) 分段读取，共 5 段（每段约 2 万字）。
请按回答需要逐段读取（先读 segment=1），勿凭不完整内容作答。`,
  );
  assert.equal(note.truncated, false);
  const segments = await Promise.all([1, 2, 3, 4, 5].map((segment) => resolve(ref, segment)));
  const texts = segments.map(({ content }, index) => content.replace(`【分段 ${index + 1}/5】\n`, ''));
  assert.equal(texts.join(''), `a${emoji}`);
  assert.ok(segments.every(({ byteLength }) => byteLength <= 65_536));
  assert.equal((await resolve(ref, 6)).content, note.content);

  // Only the beginning of a still longer text is read, and its end may fall within a character.
  const { onDemandFullText } = await resolve(refTo('更长.txt'));
  assert.ok(onDemandFullText?.isWellFormed());
});

test('scanned documents share the time for reading them, and a weak text gives way to a better one', async (t) => {
  const log: string[] = [];
  for (const level of ['info', 'warn'] as const)
    t.mock.method(console, level, (line: string) => void log.push(line));
  const names = ['一.pdf', '二.pdf', '三.pdf', '文字.pdf', '弱.pdf'];
  const { adapter, refTo } = openFiles(t, Object.fromEntries(names.map((name) => [name, name])));
  let now = 0;
  const cache = new Map<string, ExtractedText>();
  const cloudAnswers = ['更完整的云端文字', '短'];
  const ocr: PromptOcrContext = {
    createPageRecognizer:
      ({ entry }) =>
      async () => {
        now += 100_000;
        return { ok: true, text: `${entry.name}第一页` };
      },
    maxOcrPages: 20,
    timeoutMs: 120_000,
    budgetMsPerTurn: 180_000,
    cache: { get: (key) => cache.get(key) ?? null, put: (key, outcome) => void cache.set(key, outcome) },
    cloudOcrFallback: async () => cloudAnswers.shift() ?? null,
  };
  t.after(
    registerDocumentExtraction({
      async extractDocumentText({ bytes, pdfOcrFallback }) {
        const name = Buffer.from(bytes).toString();
        const counts = { stoppedEarly: false, pagesProcessed: 1, pageCount: 1 };
        if (name === '文字.pdf' || name === '弱.pdf') return { ok: true, text: `${name}的文字层`, ...counts };
        const { recognizePage, cache, cacheKey } = pdfOcrFallback!;
        const page = await recognizePage({ pngBytes: bytes, pageNumber: 1 });
        if (page.ok) return { ok: true, text: `【扫描件本地识别（OCR）】\n${page.text}`, ...counts };
        cache?.put(cacheKey, { text: '未能识别出文字', ...counts });
        return { ok: false, reason: 'ocr-failed' };
      },
      needsCloudOcrFallback: ({ text }) => (/二|弱/.test(text) ? 'fragmented' : null),
    }),
  );
  const read = async () => {
    const refs = names.map((name) => refTo(name));
    const resolution = await resolveWorkspaceResourceRefs(refs, adapter, ocr, { now: () => now });
    assert.ok(resolution.ok);
    assert.deepEqual(resolution.droppedFiles, [
      { displayName: '三.pdf', message: '本轮识别时长已达上限，该文件未识别' },
    ]);
    return resolution.files.map(({ content }) => content);
  };
  const texts = [
    '【扫描件本地识别（OCR）】\n一.pdf第一页',
    '【扫描件本地识别（OCR）】\n更完整的云端文字',
    '文字.pdf的文字层',
    '弱.pdf的文字层',
  ];
  assert.deepEqual(await read(), texts);
  assert.deepEqual(
    [...cache.values()].map(({ text }) => text),
    texts.slice(1, 2),
  );
  // Once more, without a further answer of the cloud.
  assert.deepEqual(await read(), texts);
  assert.deepEqual(
    log.map((line) => /degraded|source=\w+/.exec(line)?.[0]),
    ['source=live', 'degraded', 'source=cache', 'degraded'],
  );
});
