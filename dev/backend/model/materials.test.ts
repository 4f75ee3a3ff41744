/*
 * Tests the rows for contracts and evidence without a model or a host, by handing them turns with
 * made-up tool results. The results stand in the order in which the rows would have asked for
 * them: first the list or search of files, then the text that was read. Further cases call the
 * helpers for file names and passages directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatCaseRetrospectiveInjection } from '../../../host/dsh/documentReading/materialTexts.ts';
import { TRACKED_CHANGES_NOTICE } from '../../../host/dsh/resourceContext/fileText/extractedText.ts';
import { listEvidence, reviewContract } from './materials.ts';
import { filesNamedIn } from './meantFiles.ts';
import { passagesOn, pointsNamedIn } from './passages.ts';
import type { ToolResult } from './taskRow.ts';

/**
 * No file is attached, so the rows have to find their files through the first result.
 */
const createTurn = (task: string, ...results: readonly ToolResult[]) => ({
  task,
  question: task,
  files: [],
  results,
});
/**
 * The two tools put their files under different keys, and filesInResult accepts both. The name
 * doubles as the id, so the tests can compare the requested resources with file names.
 */
const createFilesResult = (tool: string, ...names: readonly string[]) => {
  const files = names.map((fileName) => ({ fileId: fileName, fileName }));
  return { tool, text: JSON.stringify(tool === 'workspace_list' ? { files } : { candidates: files }) };
};

test('a review reads the file that the question means, and no file if that isn’t clear', () => {
  const [contract, lease] = ['采购合同.docx', '租赁合同 终稿.pdf'];
  for (const [task, names, reviewed] of [
    ['审查合同', [contract, '借条.txt'], contract],
    ['审核一下', [contract], contract],
    ['审核合同', [contract, lease], null],
    ['看看租赁合同', [contract, lease], lease],
    ['审核租赁合同', [contract], null],
    ['帮我审一下采购合同', ['采购合同补充协议.docx', contract], contract],
    ['审核付款协议.docx', [contract], null],
    ['审核《合同》', [contract, lease], null],
    ['审核《合同》', [contract, '合同.docx'], '合同.docx'],
  ] as const) {
    // The first call has no results and returns the lookup step. Its tool, a search for a name in
    // 《》 and otherwise a list, decides the form of the result for the second call.
    const [search] = reviewContract.next(createTurn(task));
    const { call } = search as { call: { name: string } };
    const steps = reviewContract.next(createTurn(task, createFilesResult(call.name, ...names)));
    const resources = steps.map(
      (step) => 'call' in step && (step.call.args as { resources: unknown }).resources,
    );
    assert.deepEqual(resources, reviewed ? [[reviewed]] : [], `${task}: ${names}`);
  }
  // The repeated sentence has 7 characters, so 150 of them make 1050, above the limit of 1000 in
  // hasPastedText. Not even a list of the files is requested then.
  assert.deepEqual(
    reviewContract.next(createTurn(`审核合同：${'甲方按期付款。'.repeat(150)}`)),
    [],
    'no file is read if the contract was pasted into the question',
  );
  const [question] = reviewContract.answer!(
    createTurn('审核合同', createFilesResult('workspace_list', contract, lease)),
  );
  assert.equal(question, `这里有《${contract}》、《${lease}》。您指的是哪一份？请写出文件名。`);
});

test('a review quotes what the contract says on each point', () => {
  const text = `设备采购合同
第一条 合同价款
总价一百万元。
第二条 付款方式
甲方于验收合格后三十日内付清。
第三条 交付
乙方送货上门。
第四条 违约责任
甲方迟延付款的，每日支付万分之五。
甲方（盖章）：`;
  const reviewOf = (read: string) => {
    const framed = `<<<morvelin-document-reading name="合同.docx">>>\n${read}\n<<</morvelin-document-reading>>>`;
    const review = { tool: 'contract_review', text: framed };
    return reviewContract.answer!(
      createTurn('审核合同', createFilesResult('workspace_list', '合同.docx'), review),
    );
  };
  // The slice drops the introduction and the closing remark on the extent, which is empty here. 付款
  // gets the lines below the headings with 价款 and 付款. No heading mentions 验收, so that point falls
  // back to lines containing the word.
  assert.deepEqual(reviewOf(text).slice(1, -1), [
    '**付款**：“总价一百万元。”“甲方于验收合格后三十日内付清。”\n\n',
    '**验收**：“甲方于验收合格后三十日内付清。”\n\n',
    '**违约**：“甲方迟延付款的，每日支付万分之五。”\n\n',
    '**争议解决**：没有找到。\n\n',
  ]);
  assert.deepEqual(passagesOn(pointsNamedIn('采购合同第三条写的什么'), text.split('\n')), [
    '**第三条**：“乙方送货上门。”\n\n',
  ]);
  // The notice must be skipped when the opening line is quoted, because it comes from the host and
  // not from the contract.
  assert.equal(reviewOf(`${TRACKED_CHANGES_NOTICE}\n保密协议`).at(-1), '它的开头是：“保密协议”\n\n');
});

test('a file is found by its name, but 写一份律师函 doesn’t mean the file 律师函.docx', () => {
  const files = ['借条.txt', '律师函.docx', '合同.docx'].map((name) => ({ id: name, name }));
  for (const [task, ...names] of [
    ['根据借条写一份律师函', '借条.txt'],
    ['根据律师函写一份答辩状', '律师函.docx'],
    ['看看对方写的律师函', '律师函.docx'],
    ['合同怎么约定付款'],
  ]) {
    // The request is cut out before names are compared: 写一份律师函 disappears, while in 根据律师函写一份答辩状
    // the first 律师函 remains and matches. 合同 alone is too general to name 合同.docx.
    const named = filesNamedIn(task!, files);
    assert.deepEqual(
      named.map(({ name }) => name),
      names,
      task,
    );
  }
});

test('a list of evidence says when it covers only some of the files', () => {
  const answerFor = (count: number) => {
    const listed = createFilesResult(
      'workspace_list',
      ...Array.from({ length: count }, (_, index) => `${index}号收据.txt`),
    );
    // The text mentions a single file on purpose: the remark depends on the number of listed
    // files, not on what was read.
    const text = '<<<morvelin-document-reading >>>\n【材料1：0号收据.txt】\n<<</morvelin-document-reading>>>';
    const asked = createTurn('梳理证据', listed, { tool: 'evidence_organization', text });
    return listEvidence.answer!(asked).join('');
  };
  assert.doesNotMatch(answerFor(8), /不止/);
  assert.match(answerFor(9), /文件不止这些，这次只看了 8 份/);
});

test('a list of evidence names all files in their order, and says which were not read completely', () => {
  const long = '经审理查明。\n'.repeat(10_000);
  const texts = { '判决书.pdf': long, '收据.png': '收到五万元', '流水.xlsx': long, '欠条.txt': '欠十万元' };
  // The host's own formatter builds the text, so this test also notices if its note on incomplete
  // files no longer fits the pattern in listEvidence. The long texts have 70,000 characters each.
  const { injection: text } = formatCaseRetrospectiveInjection({
    materials: Object.entries(texts).map(([name, text]) => ({ name, parser: '', text })),
  });
  const asked = createTurn('梳理证据', createFilesResult('workspace_list', ...Object.keys(texts)), {
    tool: 'evidence_organization',
    text,
  });
  assert.deepEqual(listEvidence.answer!(asked).slice(0, 4), [
    '1. 《判决书.pdf》（没有读全）\n',
    '2. 《收据.png》（没有读全）\n',
    '3. 《流水.xlsx》（没有读全）\n',
    '4. 《欠条.txt》\n',
  ]);
});
