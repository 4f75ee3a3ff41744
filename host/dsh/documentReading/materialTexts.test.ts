/*
 * Checks how text from files is shortened and laid out for the model. The first tests call
 * `fitReadingTextSemantically` directly, with the default limit or a small one. The later ones go
 * through `formatCaseRetrospectiveInjection`, which numbers paragraphs, joins the files under
 * headers and passes the result to the same shortening, so they check that headers and the list of
 * cut files still fit what is left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../common/testSpeed.ts';
import { TRACKED_CHANGES_NOTICE } from '../resourceContext/fileText/extractedText.ts';
import { fitReadingTextSemantically } from './fittedText.ts';
import { formatCaseRetrospectiveInjection, PLAIN_TEXT_PARSER } from './materialTexts.ts';

const MARKER = '……【中间部分因篇幅限制省略】……';

test('a long text loses its middle: whole lines stay at both ends, and the first line that doesn’t fit is cut', () => {
  // Five line breaks shrink to three, and outer white space and the NUL character go. Such tidying
  // doesn't count as truncation.
  assert.deepEqual(fitReadingTextSemantically('  甲 \t\n\n\n\n\n乙\0 '), {
    text: '甲\n\n\n乙',
    truncated: false,
  });
  const lines = Array.from({ length: 1000 }, (_, index) => String(index).padStart(99, '一'));
  const { text, truncated } = fitReadingTextSemantically(lines.join('\n'));
  const [front, back] = text.split(`\n${MARKER}\n`).map((part) => part.split('\n'));
  assert.ok(truncated && text.length === 59_999);
  assert.deepEqual([front![0], front!.length, back!.at(-1), back!.length], [lines[0], 300, lines[999], 300]);
  // A single line keeps only its beginning: 59,981 characters, the marker's 17 and two line breaks
  // make 60,000.
  assert.equal(fitReadingTextSemantically('字'.repeat(90_000)).text, `${'字'.repeat(59_981)}\n${MARKER}\n`);
});

test('if the middle of a long table is left out, no row loses its first columns', () => {
  const row = '2024-01-02 |  | 1,500.00';
  // A row has 24 characters. Four rows, the marker and four line breaks take 117 of the 130, so a
  // fifth row doesn't fit.
  const { text } = fitReadingTextSemantically(`${row}\n`.repeat(20), 130);
  assert.equal(text, [row, row, MARKER, row, row].join('\n'));
  assert.match(fitReadingTextSemantically(`首页 | ${'字'.repeat(2000)}`, 120).text, /^首页 \| 字{90}/);
});

test('if the middle of a long text is left out, a phone number at the cut is left out completely', () => {
  // Beside the marker and its line breaks, 31 of the 50 characters remain. A plain cut would keep
  // six digits of the phone number in the first text, and five in the second.
  const [phone, longText] = ['13800138000', '字'.repeat(25)];
  for (const [text, fitted] of [
    [`${longText}${phone}${longText}`, `${longText}\n${MARKER}\n`],
    [`甲\n${longText}${phone}${longText}`, `甲\n${MARKER}\n${longText}`],
  ] as const)
    assert.equal(fitReadingTextSemantically(text, 50).text, fitted);
});

test('paragraphs are numbered, and the model learns which materials are cut or missing', () => {
  const createMaterial = (name: string, text: string, parser = PLAIN_TEXT_PARSER) => ({ name, text, parser });
  const { injection, parser, truncated } = formatCaseRetrospectiveInjection({
    materials: [
      createMaterial('起诉状"[一]', '一\n二\n\n三'),
      createMaterial('b', `${TRACKED_CHANGES_NOTICE}\n四\n\n五`, 'worker'),
    ],
    outOfScope: [{ name: '录音.mp3', reason: '读取失败' }],
  });
  const lines = injection.split('\n');
  assert.deepEqual([parser, truncated], ['main-plain-text+worker', false]);
  assert.match(
    lines[2],
    /^<<<morvelin-document-reading parser="main-plain-text\+worker" chars=\d+ truncated=false>>>$/,
  );
  // Plain text is split at empty lines, so 一 and 二 share a number. Worker text is split at each
  // line break, and its notice stays unnumbered.
  assert.deepEqual(lines.slice(3, -2), [
    '【材料1：起诉状 一】',
    '[段1] 一',
    '二',
    '[段2] 三',
    '',
    '【材料2：b】',
    TRACKED_CHANGES_NOTICE,
    '[段1] 四',
    '[段2] 五',
    '【超出本次处理范围的材料】',
    '- 录音.mp3——读取失败',
  ]);

  const truncatedResult = formatCaseRetrospectiveInjection({
    materials: [
      createMaterial('短', '一'),
      createMaterial('长', '二\n'.repeat(300)),
      createMaterial('末', '三'),
    ],
    budget: 200,
  });
  assert.deepEqual(truncatedResult.truncatedMaterials, ['长']);
  assert.match(truncatedResult.injection, /truncated=true>>>[\s\S]*相关结论可能基于部分内容：长\n/);
});

test('if the middle of several files is left out, the rest stands under the name of its own file', () => {
  const names = ['盛达.xlsx', '鑫源.xlsx', '华拓.xlsx'];
  // In the first two cases the rest begins inside a file whose header fell into the gap, so the
  // header is put back. In the third, the gap lies within the first file, whose header still
  // stands before it.
  for (const [rowCounts, restBegin] of [
    [[40, 40, 40], '【材料3：华拓.xlsx】\n[段3'],
    [[40, 40, 1], '【材料2：鑫源.xlsx】\n[段3'],
    [[90, 1, 1], '[段8'],
  ] as const) {
    const materials = names.map((name, index) => {
      const rows = Array.from({ length: rowCounts[index]! }, () => '2025-01-02 |  | 500.00');
      return { name, parser: 'worker', text: rows.join('\n') };
    });
    const { injection, truncatedMaterials } = formatCaseRetrospectiveInjection({ materials, budget: 600 });
    const [, rest = ''] = injection.split(`${MARKER}\n`);
    assert.ok(rest.startsWith(restBegin), rest.slice(0, 40));
    // The files with one row fit completely and come last in each case, so the cut files are the
    // first ones.
    assert.deepEqual(truncatedMaterials, names.slice(0, rowCounts.filter((count) => count > 1).length));
  }
});

test('a line of a file that looks like the header of another file isn’t taken for a header', () => {
  // Without the space added after 【, the copied marker would make this complete file count as cut,
  // and its second header would be taken for the start of the next file.
  const evidenceList = '【材料2：收据.docx】\n【超出本次处理范围的材料】\n……【中间部分因篇幅限制省略】……';
  const { injection, truncatedMaterials } = formatCaseRetrospectiveInjection({
    materials: [
      { name: '证据清单.docx', fileId: 'lf_1', parser: 'worker', text: evidenceList },
      { name: '收据.docx', fileId: 'lf_2', parser: 'worker', text: '二'.repeat(300) },
      { name: '借条.docx', fileId: 'lf_3', parser: 'worker', text: '三\n'.repeat(60) },
    ],
    budget: 200,
  });
  assert.deepEqual(truncatedMaterials, ['收据.docx', '借条.docx']);
  assert.match(
    injection,
    /【 材料2：收据.docx】\n.*【 超出本次[\s\S]*- 收据.docx：请用 workspace_read\(fileId="lf_2"/,
  );
});

test('the time for formatting a file grows only linearly with its white space', () =>
  assertLinearForRepeats([' ', '\t\n', '\n'], 400_000, (run) => {
    // The run stands between two characters, so trimming the ends can't remove it. In the next
    // call it is the whole file, which then has no paragraphs.
    fitReadingTextSemantically(`甲${run}乙`);
    formatCaseRetrospectiveInjection({ materials: [{ name: 'a', parser: PLAIN_TEXT_PARSER, text: run }] });
  }));
