/*
 * Runs the masking tool on small made-up files with a canned worker answer, then checks which
 * words the worker was sent and what the model is told. Each test registers a document extraction
 * before it calls `mask`, and hands the result to `t.after` so that it doesn't leak into the next
 * test. `sought` and `asked` show only the calls recorded so far, so they are read after `mask`
 * has finished.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { docx, xlsx } from '../../common/testDocuments.ts';
import { MATERIAL_SESSION, openTestMaterials } from '../documentWorker/testMaterials.ts';
import { normalizeDesensitizeTurnSettings } from '../fileDesensitization/turnSettings.ts';
import { createTestExtraction } from '../resourceContext/fileText/testExtraction.ts';
import { registerDocumentExtraction } from '../resourceContext/index.ts';
import { createDocumentReadingToolService } from './service.ts';

/**
 * Opens a workspace with these files. `mask` masks the words in all files. `sought` returns the words that the worker
 * got for each file.
 */
function openMasking(
  t: TestContext,
  files: Readonly<Record<string, string | Uint8Array>>,
  extraTerms: string[],
) {
  // The answer decodes to one byte. An empty artifact would make the tool report the file as
  // failed.
  const { deps, asked, state } = openTestMaterials(t, files, () => ({ artifact_b64: 'eA==' }));
  const { handleDocumentReading } = createDocumentReadingToolService({
    ...deps,
    noteLocalTool: () => {},
    settingsOf: () => normalizeDesensitizeTurnSettings({ extraTerms }),
    draftFolder: () => '',
  });
  // The files are requested as r1, r2 and so on in the order of `files`, so `sought` lists its
  // results in that order too.
  const body = JSON.stringify({
    toolId: 'file_desensitization',
    sessionId: MATERIAL_SESSION,
    requestId: 'request-1',
    resources: Object.keys(files).map((_, index) => `r${index + 1}`),
  });
  const mask = () => handleDocumentReading({ authOk: true, body, isAbandoned: () => false });
  const sought = () =>
    asked
      .filter(({ method }) => method === 'desensitize')
      .map(({ params }) => params.extra_terms as readonly string[]);
  return { mask, sought, state, asked };
}

test('the worker gets the words to mask as the user typed them, followed by their spellings in the file', async (t) => {
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  // 35平方米 must not match 3.5平方米, and the small "an" is dropped because the worker would also mask
  // it inside other words.
  const text =
    '李 建 国住建国路 88 号，买买提吐尔逊与Wang  Wei的车是粤B·12K34，面积3.5平方米。An signs an act.';
  const words = ['李建国', '建国路88号', '买买提·吐尔逊', 'wang wei', '粤B12K34', '35平方米', 'An'];
  const { mask, sought } = openMasking(t, { '函.docx': docx([text]), '函.txt': text }, words);
  await mask();
  const found = ['李 建 国', '建国路 88 号', '买买提吐尔逊', 'Wang  Wei', '粤B·12K34'];
  const [inDocument = [], inText] = sought();
  // The 7 words and 5 found spellings make 12. Only the Word file gets usual spellings after them,
  // as it may hold text that the host can't search.
  assert.deepEqual(inDocument.slice(0, 12), [...words, ...found]);
  assert.deepEqual(inText, [...words, ...found]);
});

test('for a file that the host can’t search completely, the worker gets the usual spellings of each name, and the model learns if there were too many', async (t) => {
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const names = Array.from('甲乙丙丁戊己庚辛壬癸子丑寅', (letter) => `王${letter}`);
  // The first file can't be read, and the second is one character longer than the searched part.
  // Both get usual spellings, cut to 50. The third is searched whole: 13 names and 王 甲 make 14.
  const files = { '坏.docx': 'PK', '长.txt': 'a'.repeat(4 * 1024 * 1024 + 1), '短.txt': '王 甲' };
  const { mask, sought } = openMasking(t, files, names);
  const { body } = await mask();
  assert.deepEqual(
    sought().map((words) => words.length),
    [50, 50, 14],
  );
  const { desensitized } = JSON.parse(body) as { desensitized: object[] };
  assert.deepEqual(
    desensitized.map((copy) => JSON.stringify(copy).includes('写法太多')),
    [true, true, false],
  );
});

test('the masked copy of a spreadsheet lacks its hidden parts, and the model hears of them and of tracked changes', async (t) => {
  t.after(registerDocumentExtraction(createTestExtraction(t).extraction));
  const sheets = [
    { name: '清单', rows: [['张三', 5]] },
    { name: '内部意见', rows: [['李 四', 7]], hidden: true },
  ];
  const insertion = { xml: '<w:p><w:ins w:id="1" w:author="乙方"><w:r><w:t>免责</w:t></w:r></w:ins></w:p>' };
  const files = { '债权.xlsx': xlsx(sheets), '函.txt': '李 四', '合同.docx': docx([insertion]) };
  const { mask, asked } = openMasking(t, files, ['李四']);
  const { desensitized } = JSON.parse((await mask()).body) as { desensitized: object[] };
  assert.deepEqual(
    desensitized.map(
      (copy) =>
        /隐藏的工作表、行和列没有放进新文件|对方的修改看起来像已经同意/.exec(JSON.stringify(copy))?.[0],
    ),
    ['隐藏的工作表、行和列没有放进新文件', undefined, '对方的修改看起来像已经同意'],
  );
  // A ZIP archive stores the names of its entries uncompressed, so a leftover hidden sheet would
  // show up in the raw bytes.
  for (const { params } of asked)
    assert.doesNotMatch(Buffer.from(`${params.content_b64}`, 'base64').toString('latin1'), /sheet2/);
});

test('a file isn’t handed to the worker if the user signs out while the host reads it', async (t) => {
  const { mask, sought, state } = openMasking(t, { '函.docx': docx(['张三']) }, ['张三']);
  const extractDocumentText = async () => {
    // The failed read alone wouldn't stop the call, because unreadable text counts as empty. The
    // 503 comes from the check between the search for spellings and the call to the worker.
    state.ownerScope = null;
    return { ok: false, reason: 'corrupt' } as const;
  };
  t.after(registerDocumentExtraction({ extractDocumentText, removeHiddenParts: async () => null }));
  assert.equal((await mask()).status, 503);
  assert.deepEqual(sought(), []);
});
