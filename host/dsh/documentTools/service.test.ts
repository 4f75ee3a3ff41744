/*
 * Runs the document tool's service against a test workspace and a fake worker, and checks what
 * reaches the model, the permission card, the worker and the disk. Each test opens its own tool
 * with `openTool` and steers it through the shared `state` object: the worker's answer, the user's
 * decision, the signed-in user. Calls go through `call`, or through `refusal` where just the
 * status and code matter. `state` is read while a call runs, so a test can change it between two
 * calls or, with its hooks, in the middle of one.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { docx, xlsx } from '../../common/testDocuments.ts';
import { MATERIAL_SESSION, openTestMaterials } from '../documentWorker/testMaterials.ts';
import { DocumentWorkerError } from '../documentWorker/workerProcess.ts';
import { createTestExtraction } from '../resourceContext/fileText/testExtraction.ts';
import { registerDocumentExtraction } from '../resourceContext/index.ts';
import { MARKER_TOKENS, tokenOf } from '../tools/markerTokenStore.ts';
import { createDocumentToolService } from './service.ts';

/**
 * The text is 18 bytes long, and the conversion test expects exactly `bytes=18`. Its `%PDF-` start
 * matters too: an answer with the bytes `half` is refused as damaged.
 */
const PDF = Buffer.from('%PDF-1.7 converted');

/**
 * The checksum is bare lower-case hex. A generated document is refused if it's missing or in
 * capitals, so a test that wants a success needs this exact form.
 */
const createArtifactResult = (bytes: Buffer) => ({
  status: 'succeeded',
  artifact_b64: bytes.toString('base64'),
  artifact_sha256: hash('sha256', bytes),
});
/**
 * Most tests leave the checksum out, and the conversion still succeeds, unlike for generated
 * documents.
 */
const createPdfResult = (bytes: Buffer, checksum?: string) => ({
  status: 'succeeded',
  pdf_b64: bytes.toString('base64'),
  pdf_sha256: checksum,
});

/** Opens the document tool and a workspace with these files. The worker answers every task with `state.result`. */
function openTool(t: TestContext, files: Readonly<Record<string, string | Uint8Array>> = {}) {
  // `state` is declared further down. That works because the callback first touches it on an
  // `invoke`, which can't come before `openTool` has returned and a test makes a call.
  const materials = openTestMaterials(t, files, (method) => {
    if (method !== 'invoke') return {};
    // Runs before the answer is given, so a test can change something while the worker is still
    // busy, such as the signed-in user.
    state.onWork();
    // An `Error` stands for a worker that breaks down. A plain object with the status `failed`
    // stands for one that answers and reports a failure. The service handles the two on different
    // paths.
    if (state.result instanceof Error) throw state.result;
    return state.result;
  });
  const { deps, scope } = materials;
  // `Object.assign` returns the object it was given, so these fields are added to the very `state`
  // that the test materials hold. A copy would cut the tests off from them.
  const state = Object.assign(materials.state, {
    result: createPdfResult(PDF) as object | Error,
    onWork: () => {},
  });
  const reads: string[] = [];
  const noteRead = (sessionId: string) => void reads.push(sessionId);
  // A signed-out user is shown by an exception and not by a return value, so the service has to
  // turn the exception into a refusal.
  const ownerScope = () => {
    if (state.ownerScope === null) throw new Error('signed out');
    return state.ownerScope;
  };
  const service = createDocumentToolService({ ...deps, ownerScope, noteRead });

  let calls = 0;
  const call = async (input: object) => {
    calls += 1;
    // A repeated request id gets the stored answer instead of a new run, so each call needs its
    // own. The marker store is shared by the whole process and the counter starts anew in each
    // test, hence the workspace id in front.
    const requestId = `${scope.workspaceId}-${calls}`;
    // `input` is spread last, so a test can replace the tool, the conversation or the request id.
    const body = JSON.stringify({
      toolId: 'document_capability',
      sessionId: MATERIAL_SESSION,
      requestId,
      ...input,
    });
    const { status, body: answer } = await service.handleDocumentTool({
      authOk: true,
      body,
      isAbandoned: () => state.isGone,
    });
    const { marker, error } = JSON.parse(answer);
    // The answer holds just a marker, and the text for the model is looked up in the shared store
    // by the marker's token. A refusal becomes one string: status 404 with
    // `DOCUMENT_TOOL_NOT_FOUND` gives `404 NOT_FOUND`.
    return status === 200
      ? { marker, text: MARKER_TOKENS.documentTool.getSharedStore().lookup(tokenOf(marker))!.injection }
      : { marker: `${status} ${error.code.replace('DOCUMENT_TOOL_', '')}`, text: '' };
  };
  const refusal = async (input: object) => (await call(input)).marker;
  return { ...materials, service, call, refusal, reads, state };
}

test('an invalid call is refused before the user or the worker is asked', async (t) => {
  const { refusal, cards, asked } = openTool(t, { '合同.docx': docx(['甲方']) });
  // The workspace has one file, so `r2` is a well-formed id without a file and gives 404, while
  // `r10000` already fails as an id and gives 400. Formats are matched by case: `DOCX` is
  // unsupported.
  const refused: readonly (readonly [input: object, answer: string])[] = [
    [{ toolId: 'other', action: 'read', resourceId: 'r1' }, '400 BAD_REQUEST'],
    [{ action: 'shred', resourceId: 'r1' }, '400 BAD_REQUEST'],
    [{ action: 'read' }, '400 BAD_RESOURCE_ID'],
    [{ action: 'convert_to_pdf', resourceId: 'r10000' }, '400 BAD_RESOURCE_ID'],
    [{ action: 'read', resourceId: 'r2' }, '404 NOT_FOUND'],
    [{ action: 'generate', content: ' \n' }, '400 BAD_REQUEST'],
    [{ action: 'generate', content: '函', resourceId: 'r1' }, '400 BAD_REQUEST'],
    [{ action: 'generate', content: '函'.repeat(60_001) }, '400 BAD_REQUEST'],
    [{ action: 'generate', content: '函', format: 'DOCX' }, '415 UNSUPPORTED'],
    [{ action: 'generate', content: '函', fileName: '名'.repeat(81) }, '400 BAD_REQUEST'],
  ];
  for (const [input, answer] of refused) assert.equal(await refusal(input), answer, JSON.stringify(input));
  // Empty lists mean that no permission card was shown and no request was sent, not even for the
  // missing file.
  assert.deepEqual([cards, asked], [[], []]);
});

test('the worker gets the hash and the size of the file as it is now', async (t) => {
  const { call, asked, root } = openTool(t, { '合同.docx': docx(['甲方']) });
  const changed = docx(['甲方和乙方']);
  // The file changes after the workspace was opened, so a hash or size remembered from then would
  // be out of date.
  writeFileSync(path.join(root, '合同.docx'), changed);
  await call({ action: 'convert_to_pdf', resourceId: 'r1' });
  const { content_hash, size } = asked.at(-1)!.params;
  assert.deepEqual([content_hash, size], [hash('sha256', changed), changed.length]);
});

test('a Word file is converted to a PDF with the same name, and the same PDF isn’t saved twice', async (t) => {
  const { call, names, state, asked, cards, written, root, scope } = openTool(t, {
    '合同.docx': docx(['甲方']),
  });
  // The fixed id replaces the counted one, which makes the three calls below one and the same
  // request.
  const convert = { action: 'convert_to_pdf', resourceId: 'r1', requestId: `${scope.workspaceId}-same` };
  // The second call starts while the first is running and joins it. The third comes later and gets
  // the stored answer. So there is one card and one run of the worker for all three.
  const [first, overlapping] = await Promise.all([call(convert), call(convert)]);
  const repeated = await call(convert);
  assert.deepEqual([overlapping.marker, repeated.marker], [first.marker, first.marker]);
  assert.equal(cards.length, 1);
  assert.deepEqual(readFileSync(path.join(root, '合同.pdf')), PDF);
  assert.match(
    first.text,
    /name="合同.pdf" bytes=18 sha256=[0-9a-f]{64} saved="local-workspace">>>\nOffice 转 PDF/,
  );
  assert.deepEqual(
    asked.map(({ method }) => method),
    ['configure', 'register_workspace_file', 'invoke'],
  );
  assert.equal(asked[0].params.user_id, '7');
  assert.equal(written[0].fileName, '合同.pdf');

  // Without a fixed id, each of these calls is a new request that runs the worker again.
  const convertAgain = { action: 'convert_to_pdf', resourceId: 'r1' };
  // For a PDF, a checksum in an unknown form doesn't stop the file from being saved.
  state.result = createPdfResult(PDF, 'sha256:of another form');
  await call(convertAgain);
  // The second conversion finds the same bytes and reuses the file, yet it's still reported as
  // written: two reports, one name.
  assert.deepEqual([names(), written.length], [['合同.pdf'], 2]);
  // Reuse must depend on the file being on the disk. If a record of it were enough, the model
  // would be told of a PDF that is gone.
  rmSync(path.join(root, '合同.pdf'));
  await call(convertAgain);
  assert.ok(existsSync(path.join(root, '合同.pdf')));
  // Other bytes can't reuse `合同.pdf`, so a numbered name is taken.
  state.result = createPdfResult(Buffer.from('%PDF-1.7 other'));
  assert.match((await call(convertAgain)).text, /name="合同 2 .pdf"/);
});

test('a PDF of a spreadsheet lacks its hidden parts, and the model hears of them and of tracked changes', async (t) => {
  // The registration takes effect at once and returns the function that undoes it, which `t.after`
  // runs at the end. Otherwise this extraction would stay in place for the tests that follow.
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const insertion = { xml: '<w:p><w:ins w:id="1" w:author="乙方"><w:r><w:t>免责</w:t></w:r></w:ins></w:p>' };
  const price = { name: '报价', rows: [['单价', 9]] };
  const { call, asked } = openTool(t, {
    '报价.xlsx': xlsx([price, { name: '底线', rows: [['最低', 7]], hidden: true }]),
    '合同.docx': docx(['甲方', insertion]),
    '定稿.docx': docx(['甲方']),
    '旧报价.xls': Buffer.from('d0cf11e0a1b11ae1', 'hex'),
  });
  const convert = async (resourceId: string) => (await call({ action: 'convert_to_pdf', resourceId })).text;
  assert.match(await convert('r1'), /隐藏的工作表、行和列没有放进新文件/);
  // `find` takes the first registration, which belongs to the spreadsheet because nothing else has
  // been converted yet.
  const sentFile = asked.find(({ method }) => method === 'register_workspace_file')!.params;
  const bytes = Buffer.from(`${sentFile.content_b64}`, 'base64');
  // The worker gets a reduced copy, so the hash in the request must be that of the copy and not of
  // the file on the disk.
  assert.equal(asked.at(-1)!.params.content_hash, hash('sha256', bytes));
  // A zip archive keeps the names of its entries uncompressed, so searching the raw bytes shows
  // whether the hidden second sheet is still inside.
  assert.doesNotMatch(bytes.toString('latin1'), /sheet2/);
  assert.match(await convert('r2'), /对方的修改看起来像已经同意。请提醒用户/);
  // The counterpart to the cases above: a file with nothing hidden and no tracked changes must not
  // cause a warning.
  assert.doesNotMatch(await convert('r3'), /隐藏|修订/);
  assert.match(await convert('r4'), /没有检查其中隐藏的内容和修订/);
});

test('a new document gets the next free name, even if existing files aren’t in the index yet', async (t) => {
  const { call, names, state, cards, root, asked } = openTool(t);
  state.result = createArtifactResult(Buffer.from('PK new'));
  // Written straight to the disk, so the index doesn't know these files. A free name found through
  // the index alone would overwrite `催款函.docx`. With that name and `(2)` taken, `(3)` is next.
  for (const taken of ['催款函.docx', '催款函 (2).docx']) writeFileSync(path.join(root, taken), 'old');
  const first = await call({ action: 'generate', content: '# 催款函', fileName: '催款函.DOCX' });
  assert.deepEqual(names(), ['催款函 (3).docx']);
  assert.equal(readFileSync(path.join(root, '催款函.docx'), 'utf8'), 'old');
  // The card shows the name as the model gave it, while the saved file gets a lower-case
  // extension.
  assert.deepEqual([cards[0].action, cards[0].target], ['generate', '催款函.DOCX']);
  // The placeholder stands for a personal detail that was removed from the text. The model is told
  // to warn the user that such gaps must be filled in.
  const withPlaceholder = await call({ action: 'generate', content: '证件号码：[已脱敏:身份证]' });
  assert.match(withPlaceholder.text, /明确告诉用户，交付前要把这些位置填写完整/);
  assert.doesNotMatch(first.text, /填写完整/);
  const { filename, media_type, output_format } = asked.at(-1)!.params;
  // The worker gets the model's text as a Markdown file named after the first eight hex digits of
  // its hash. No format was given, so `docx` is used.
  assert.match(`${filename}`, /^生成素材-[0-9a-f]{8}\.md$/);
  assert.deepEqual([media_type, output_format], ['text/markdown', 'docx']);
});

test('the host records which conversations have written a new document', async (t) => {
  const { call, state, store, scope } = openTool(t);
  const authors = [MATERIAL_SESSION, 'dshs_another'];
  // Gives one row for each conversation and one column for each file. A null means that this
  // conversation has no name recorded for the file.
  const namesByAuthor = () =>
    authors.map((sessionId) => [...store.listNamesByAgent({ ...scope, sessionId }).values()]);
  // The worker's bytes are derived from the text, so the same text gives the same file again.
  const generate = (text: string, sessionId?: string) => {
    state.result = createArtifactResult(Buffer.from(`PK ${text}`));
    return call({ action: 'generate', content: text, fileName: '辩护意见', ...(sessionId && { sessionId }) });
  };
  await generate('张三系从犯');
  await generate('李四系从犯', authors[1]);
  assert.deepEqual(namesByAuthor(), [
    ['辩护意见.docx', null],
    [null, '辩护意见.docx'],
  ]);
  // The same text isn't saved again, so the file belongs to both conversations.
  await generate('张三系从犯', authors[1]);
  assert.deepEqual(namesByAuthor(), [
    ['辩护意见.docx', null],
    ['辩护意见.docx', '辩护意见.docx'],
  ]);
  // Anonymizing removes the names but keeps the entries, so the rows are still two long.
  for (const sessionId of authors) store.anonymizeArtifactRecords({ ...scope, sessionId });
  assert.deepEqual(namesByAuthor(), [
    [null, null],
    [null, null],
  ]);
});

test('in a new document, the markers of files are replaced by the files’ names', async (t) => {
  const { call, asked, state, deps } = openTool(t, { '合同.docx': docx(['甲方']) });
  const [marker] = deps.resourceContextStore.findLatestBySession(MATERIAL_SESSION)!.markerLines;
  state.result = createArtifactResult(Buffer.from('PK new'));
  await call({ action: 'generate', content: `依据${marker}第三条` });
  // The marker must be replaced before the text is sent to the worker, so the registered content
  // is checked and not the finished document.
  const { content_b64 } = asked.find(({ method }) => method === 'register_workspace_file')!.params;
  assert.equal(Buffer.from(`${content_b64}`, 'base64').toString(), '依据合同.docx第三条');
});

test('damaged, empty or too large files from the worker aren’t saved', async (t) => {
  const { refusal, names, state } = openTool(t, { '合同.docx': docx(['甲方']) });
  // Begins like a proper PDF and is 18 bytes over 20 MiB, so its size is what gets it refused.
  const tooLarge = Buffer.concat([PDF, Buffer.alloc(20 * 1024 * 1024)]);
  for (const answer of [createPdfResult(Buffer.from('half')), createPdfResult(tooLarge), {}]) {
    state.result = { status: 'succeeded', ...answer };
    assert.equal(await refusal({ action: 'convert_to_pdf', resourceId: 'r1' }), '500 WRITE_FAILED');
  }
  const word = createArtifactResult(Buffer.from('PK'));
  // The first case has a correct checksum but doesn't start like a zip archive, which a Word file
  // is. The next two spoil just the checksum. In the text case, `0xc3` opens a two-byte UTF-8
  // character that `0x28` can't complete. The last file is empty.
  const broken: readonly (readonly [format: string, answer: object])[] = [
    ['docx', createArtifactResult(Buffer.from('no zip'))],
    ['docx', { ...word, artifact_sha256: undefined }],
    ['docx', { ...word, artifact_sha256: word.artifact_sha256.toUpperCase() }],
    ['txt', createArtifactResult(Buffer.from([0xc3, 0x28]))],
    ['md', createArtifactResult(Buffer.alloc(0))],
  ];
  for (const [format, answer] of broken) {
    state.result = answer;
    assert.equal(await refusal({ action: 'generate', content: '函', format }), '500 WRITE_FAILED');
  }
  assert.deepEqual(names(), []);
});

test('the model gets the text that the worker has read, and learns how to read the rest of a long text', async (t) => {
  const { call, state, asked, cards, reads } = openTool(t, { '笔录.md': '# 笔录', '旧合同.doc': 'doc' });
  // Holds a block without text, an empty cell and a row that isn't a list. Both blocks are
  // counted, the empty cell keeps its place between the bars, and the row `x` is left out.
  const snapshot = {
    parser: 'md',
    blocks: [{ text: '笔录' }, {}],
    tables: [{ rows: [['一', null, 3], 'x'] }],
  };
  state.result = { status: 'succeeded', snapshot };
  const readRequest = { action: 'read', resourceId: 'r1' };
  const { text } = await call(readRequest);
  assert.match(
    text,
    /<<<morvelin-doc-read name="笔录.md" parser="md" blocks=2 tables=1>>>\n笔录\n一 \| {2}\| 3\n<<</,
  );
  assert.equal(asked[1].params.content_b64, Buffer.from('# 笔录').toString('base64'));
  assert.deepEqual(cards[0].dataEgress, { contentClass: 'full-content' });
  assert.equal(cards[0].target, '《笔录.md》');
  assert.deepEqual(reads, [MATERIAL_SESSION], 'reading a file is reported once');

  // Each `笔` takes three bytes in UTF-8, so this text has 180,000 bytes and must be cut to stay
  // below 66,500. The pattern below also checks that the cut leaves whole characters.
  state.result = { status: 'succeeded', snapshot: { blocks: [{ text: '笔'.repeat(60_000) }] } };
  const { text: long } = await call(readRequest);
  assert.ok(Buffer.byteLength(long) < 66_500);
  assert.match(
    long,
    /笔\n（以上不是全文.*workspace_read\(fileId="lf_[0-9a-f]{32}", segment=k\).*）\n<<<\/morvelin-doc-read>>/,
  );
  // `workspace_read` can't read .doc files, so the model isn't told to use it.
  const { text: longDoc } = await call({ ...readRequest, resourceId: 'r2' });
  assert.match(longDoc, /笔\n（以上不是全文[^（）]*未列出。）\n/);
});

test('no PDF is made if the user refuses or another user signs in', async (t) => {
  const { refusal, names, state, asked } = openTool(t, { '合同.docx': docx(['甲方']) });
  const convert = { action: 'convert_to_pdf', resourceId: 'r1' };
  state.decision = 'rejected';
  assert.equal(await refusal(convert), '403 REJECTED');
  state.decision = 'allowed-once';
  // The other user stays signed in after the hook has run, so each step below first restores the
  // owner scope.
  const signInOther = () => {
    state.ownerScope = 'vokt-customer:8';
  };
  // The user changes while the card is open. The call ends after the decision, before the file is
  // read.
  state.onCard = signInOther;
  assert.equal(await refusal(convert), '503 UNAVAILABLE');
  state.ownerScope = 'vokt-customer:7';
  state.onCard = () => {};
  // The user changes while the worker starts. The first request to the worker is then blocked,
  // which is why `asked` is still empty below.
  state.onWorkerStart = signInOther;
  assert.equal(await refusal(convert), '503 WORKER_FAILED');
  assert.deepEqual(asked, []);
  state.ownerScope = 'vokt-customer:7';
  state.onWorkerStart = () => {};
  // The user changes while the worker is busy. Its result is dropped before anything is saved.
  state.onWork = signInOther;
  assert.equal(await refusal(convert), '503 UNAVAILABLE');
  state.ownerScope = null;
  assert.equal(await refusal(convert), '503 UNAVAILABLE');
  assert.deepEqual(names(), []);
});

test('each failure of the worker is answered with its own status and code', async (t) => {
  const { refusal, state, cancelled } = openTool(t, { '合同.docx': docx(['甲方']) });
  const convert = { action: 'convert_to_pdf', resourceId: 'r1' };
  // Without an argument the code is undefined, which must be answered like an unknown code.
  const failed = (code?: string) => ({ status: 'failed', error: { code } });
  const answers: readonly (readonly [answer: object, refusal: string])[] = [
    [failed('source_version_conflict'), '409 VERSION_MISMATCH'],
    [failed('provider_unavailable'), '503 WORKER_FAILED'],
    [failed('unheard_of'), '500 WORKER_FAILED'],
    [failed(), '500 WORKER_FAILED'],
    [new DocumentWorkerError('DOCUMENT_TOOL_WORKER_EXITED'), '503 WORKER_FAILED'],
    [new DocumentWorkerError('worker-error'), '500 INTERNAL'],
  ];
  for (const [answer, refused] of answers) {
    state.result = answer;
    assert.equal(await refusal(convert), refused);
  }
  // The call is given up before the worker is invoked, so the last `state.result` plays no part.
  // The worker's manager is told once to cancel.
  state.isGone = true;
  assert.equal(await refusal(convert), '499 CANCELLED');
  assert.equal(cancelled.length, 1);
});

test('the service returns how many permission requests are open, and can cancel a running call', (t) => {
  const { service, cancelled } = openTool(t);
  // The number comes from the test materials' permission channel. The service passes it on and
  // counts nothing itself.
  assert.equal(service.pendingApprovals(), 2);
  service.cancelActive('request');
  assert.deepEqual(cancelled, ['request']);
});
