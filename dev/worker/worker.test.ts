// Tests the stand-in document worker through the same manager that the application uses for the real worker.
import assert from 'node:assert/strict';
import type { ChildProcess } from 'node:child_process';
import { hash } from 'node:crypto';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import path from 'node:path';
import { after, test } from 'node:test';
import sharp from 'sharp';
import { docx, pdf, xlsx } from '../../host/common/testDocuments.ts';
import { temporaryFolder } from '../../host/common/testFolder.ts';
import { createDocumentWorkerManager } from '../../host/dsh/documentWorker/manager.ts';
import { createTestExtraction } from '../../host/dsh/resourceContext/fileText/testExtraction.ts';
import { textOf } from './reading.ts';
import { addSeal, photoOf, photoOfTable, turnSideways } from './testPhoto.ts';

/**
 * The tests share this one manager and so the worker behind it. A file name is also used as file
 * id and request id below, so a new test should pick names with that in mind.
 */
const manager = createDocumentWorkerManager({
  pythonBin: path.join(import.meta.dirname, 'start.sh'),
  pythonPath: '',
  rootDir: temporaryFolder({ after }),
  dshRoot: null,
});
after(() => manager.shutdown());

/**
 * A refused request still resolves: the failure stands in `error`, and the fields with results are
 * optional. Reading fills `snapshot`; for created files the bytes come as base64 in one of the two
 * last fields.
 */
interface WorkResult {
  readonly error?: { readonly code: string };
  readonly snapshot?: { readonly blocks: readonly { readonly text: string }[] };
  readonly pdf_b64?: string;
  readonly artifact_b64?: string;
}

/**
 * Takes two calls: the first hands over the bytes under `name`, the second names the work to be
 * done on them. Failures come back in the result's `error`, so callers compare codes instead of
 * catching.
 */
async function runCapability(
  name: string,
  bytes: Buffer,
  capability: string,
  extraParams = {},
): Promise<WorkResult> {
  const call = await manager.ensure();
  const fileIds = { workspace_id: 'w', file_id: name };
  // This has to be finished before `invoke`, which carries the ids and the hash of the file but
  // not its bytes.
  await call('register_workspace_file', {
    ...fileIds,
    filename: name,
    content_b64: bytes.toString('base64'),
  });
  // The format comes from the name: `付款.xlsx` gives `xlsx`. The request id is the name too, which
  // is what `manager.cancel` is given further down. `extraParams` are spread last so that a test
  // can replace the hash or the file id with a wrong one.
  return call('invoke', {
    capability,
    ...fileIds,
    filename: name,
    format: path.extname(name).slice(1),
    content_hash: hash('sha256', bytes),
    request_id: name,
    ...extraParams,
  });
}

/**
 * With neither field, as after an error, this gives an empty buffer; the failure then shows where
 * the content is compared.
 */
const fileInResult = ({ pdf_b64, artifact_b64 }: WorkResult) =>
  Buffer.from(pdf_b64 ?? artifact_b64 ?? '', 'base64');

const CONTRACT = docx(['买卖合同']);

test('documents are read, created from Markdown and converted to PDF', async (t) => {
  const { extract } = createTestExtraction(t);
  // Hides the imported `textOf` within this test. Runs of white space become one space, so line
  // breaks play no part in the comparisons, and a failed extraction returns its reason, which then
  // appears in the assertion's message.
  const textOf = async (format: string, file: Buffer) => {
    const extraction = await extract(format, file);
    return extraction.ok ? extraction.text.replace(/\s+/g, ' ') : extraction.reason;
  };
  const sheet = xlsx([{ name: '付款', rows: [['一期', 100]] }]);
  assert.deepEqual((await runCapability('付款.xlsx', sheet, 'read')).snapshot?.blocks.at(-1), {
    text: '一期 | 100',
  });

  // Each part is something that Markdown readers easily get wrong: bold text that ends in a
  // full-width colon with a letter right after it, single tildes between amounts, which could pair
  // up and strike out what lies between, and `[1]:`, which looks like the definition of a link and
  // would vanish.
  const letter = Buffer.from(
    '# 催款函\n\n请**尽快：**付清3~5万元，或10~20万元。\n\n1. 本金\n\n[1]: 《民法典》\n\n| 期次 | 金额 |\n|---|---|\n| 一期 | 100 |\n',
  );
  const write = async (format: string) =>
    fileInResult(await runCapability('函.md', letter, 'generate', { output_format: format }));
  const words = '催款函 请尽快：付清3~5万元，或10~20万元。 1. 本金 [1]: 《民法典》 期次 金额 一期 100';
  const word = await write('docx');
  // Text read from Word and Excel files has a bar between the cells of a row; text read from a PDF
  // has only white space there.
  const rows = words.replace('期次 金额 一期 100', '期次 | 金额 一期 | 100');
  assert.equal(await textOf('docx', word), rows);
  assert.equal(await textOf('xlsx', await write('xlsx')), `## Sheet: 内容 ${rows}`);
  assert.equal(await textOf('pdf', fileInResult(await runCapability('函.docx', word, 'convert'))), words);
  assert.match(await textOf('pdf', await write('pdf')), /请尽快：付清3~5万元，或10~20万元。/);

  // The paragraph refers to a numbering but doesn't contain its label, so the converter has to
  // work the label out.
  const clause = (text: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  // `%1` stands for the counter, which starts at 1 and is written in Chinese numerals: the first
  // paragraph gets 第一条, the second 第二条.
  const clauses = docx([{ xml: clause('标的') + clause('价款') }], {
    'word/numbering.xml':
      '<w:numbering xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:abstractNum w:abstractNumId="0">' +
      '<w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="chineseCounting"/><w:lvlText w:val="第%1条"/></w:lvl>' +
      '</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>',
  });
  assert.equal(
    await textOf('pdf', fileInResult(await runCapability('合同.docx', clauses, 'convert'))),
    '第一条 标的 第二条 价款',
  );
});

test('a spreadsheet made from Markdown also contains the text around the tables, one row per line', async () => {
  // The `<br>` must become a space, or the row would take two lines. The account number has 19
  // digits, more than a JavaScript number holds exactly, so it has to stay text.
  const table = '| 期次 | 账号 |\n|---|---|\n| 一期<br>二期 | 6222021234567890123 |\n';
  // The first table is followed by the sum without a blank line, which in Markdown makes the sum a
  // row of the table: it is expected with an empty second cell. After the second table a blank
  // line ends it, so that sum is a line with one cell.
  const text = `甲方：张三\n乙方：李四\n\n${table}合计：30000元\n\n- 二〇二四年\n\n${table}\n合计：**53000**元\n5日内付清`;
  const sheet = fileInResult(
    await runCapability('明细.md', Buffer.from(text), 'generate', { output_format: 'csv' }),
  );
  const tableRows = ['"期次","账号"', '"一期 二期","6222021234567890123"'];
  assert.deepEqual(sheet.toString().replace('\ufeff', '').trim().split('\r\n'), [
    '"甲方：张三"',
    '"乙方：李四"',
    ...tableRows,
    '"合计：30000元",""',
    '"• 二〇二四年"',
    ...tableRows,
    '"合计：53000元"',
    '"5日内付清"',
  ]);
  const sum = Buffer.from('| 期次 | 金额 |\n|---|---|\n合计：30000元');
  const excel = fileInResult(await runCapability('合计.md', sum, 'generate', { output_format: 'xlsx' }));
  const rows = [
    ['期次', '金额'],
    ['合计：30000元', null],
  ];
  // Compares the bytes of the whole file, so the worker and the test helper must write the same
  // workbook down to the last byte.
  assert.deepEqual(excel, xlsx([{ name: '内容', rows }]));
});

test('list items keep their numbers, check boxes and further paragraphs', async (t) => {
  const { extract } = createTestExtraction(t);
  // Markdown would count on from 3 to 4, so the 7 shows whether the number from the source is
  // kept. The indentation keeps the further paragraphs and the bullet inside the first item.
  const list = Buffer.from(
    '3. 付款\n\n   逾期计息。\n\n   - 首期\n\n   均为工作日。\n7. 违约\n\n核实：\n\n- [x] 主体\n- [ ] 账户\n',
  );
  for (const format of ['docx', 'pdf']) {
    const read = await extract(
      format,
      fileInResult(await runCapability('条款.md', list, 'generate', { output_format: format })),
    );
    // `read.ok &&` turns a failed extraction into `false`, which is unequal to the text; the last
    // argument tells which format failed.
    assert.equal(
      read.ok && read.text.replace(/\s+/g, ' '),
      '3. 付款 逾期计息。 • 首期 均为工作日。 7. 违约 核实： ☑ 主体 ☐ 账户',
      format,
    );
  }
});

test('a PDF keeps the line breaks of its source, and long web addresses and wide tables aren’t cut off', async (t) => {
  const { extract } = createTestExtraction(t);
  // 293 characters without a space, so a line can break only inside the address.
  const address = `https://example.com/${'abcdefghi/'.repeat(30)}end`;
  const letter = Buffer.from(`甲方：张三\n乙方：李四\n\n${address}\n\n| 网址 |\n|---|\n| ${address} |\n`);
  const read = await extract('pdf', fileInResult(await runCapability('函.md', letter, 'convert')));
  const text = read.ok ? read.text : '';
  assert.match(text, /^甲方：张三\n乙方：李四\n/);
  // The address may be broken over lines, so white space is taken out first. Three pieces after
  // the split mean that it occurs twice, once in the paragraph and once in the table.
  assert.equal(text.replace(/\s/g, '').split(address).length, 3);

  const rows = [
    ['网址', '金额'],
    [address, '30,000.00'],
  ];
  for (const [name, bytes] of [
    ['清单.docx', docx([{ table: rows }])],
    ['清单.xlsx', xlsx([{ name: '清单', rows }])],
  ] as const) {
    const list = await extract('pdf', fileInResult(await runCapability(name, bytes, 'convert')));
    const shown = list.ok ? list.text : '';
    // The address may be wrapped, but the amount is looked for in the untouched text and so must
    // stay in one piece.
    assert.ok(shown.replace(/\s/g, '').includes(address) && shown.includes('30,000.00'), name);
  }

  // Sixteen columns, from 10,000,000.00 to 25,000,000.00. The text must come back with single
  // spaces between the values, so none may be broken, dropped or put on another line.
  const months = Array.from({ length: 16 }, (_, index) => `${index + 10},000,000.00`);
  const wide = await extract(
    'pdf',
    fileInResult(await runCapability('年表.docx', docx([{ table: [months] }]), 'convert')),
  );
  assert.equal(wide.ok && wide.text, months.join(' '));
});

test('a PDF made from a Word file contains the text of its fields and formulas', async (t) => {
  const { extract } = createTestExtraction(t);
  const run = (content: string) => `<w:r>${content}</w:r>`;
  const words = (text: string) => run(`<w:t>${text}</w:t>`);
  // The field has a beginning, an instruction and an end, but no stored result. What it shows must
  // be derived from the instruction or the settings.
  const field = (instruction: string, settings = '') =>
    run(`<w:fldChar w:fldCharType="begin">${settings}</w:fldChar>`) +
    run(`<w:instrText> ${instruction} </w:instrText>`) +
    run('<w:fldChar w:fldCharType="end"/>');
  // The result counts from 0, so 1 chooses the second entry, 诉讼.
  const list =
    '<w:ffData><w:ddList><w:result w:val="1"/><w:listEntry w:val="仲裁"/><w:listEntry w:val="诉讼"/></w:ddList></w:ffData>';
  const box = '<w:ffData><w:checkBox><w:checked/></w:checkBox></w:ffData>';
  const formula =
    '<m:oMath xmlns:m="urn:schemas-microsoft-com:math"><m:r><m:t>本金×利率</m:t></m:r></m:oMath>';
  // Four paragraphs give five lines, because the last one contains a line break. The `eq` field
  // lays a tick over an empty box, which is expected as the single character ☑, the same as the
  // checked form box.
  const xml = [
    `${words('委托人：')}<w:fldSimple w:instr="MERGEFIELD 姓名">${words('张三')}</w:fldSimple>`,
    words('争议解决：') + field('FORMDROPDOWN', list),
    field('eq \\o\\ac(□,√)') + words('特别授权') + field('FORMCHECKBOX', box) + words('一般代理'),
    words('利息=') + formula + run('<w:br/>') + words('按日计算'),
  ];
  const form = docx([{ xml: xml.map((content) => `<w:p>${content}</w:p>`).join('') }]);
  const read = await extract('pdf', fileInResult(await runCapability('委托书.docx', form, 'convert')));
  assert.deepEqual(read.ok && read.text.split('\n'), [
    '委托人：张三',
    '争议解决：诉讼',
    '☑特别授权☑一般代理',
    '利息=本金×利率',
    '按日计算',
  ]);
});

test('an exported conversation shows the user’s text unchanged and formats the assistant’s Markdown', async (t) => {
  const { extract } = createTestExtraction(t);
  const call = await manager.ensure();
  // Full of characters that Markdown or HTML would use up: underscores, a rule, tildes, a list
  // number, asterisks, a tag and an entity. The user typed them, so they must come out as they
  // are.
  const question = '案卷__HT__2024\n---\n~~30~~60日\n1. *甲* | <br>&nbsp;';
  // Placeholders such as `<YYYY>` look like tags but must stay, while `<br>` and `&nbsp;` must
  // take effect.
  const answer =
    '签字日期：<YYYY>年<MM>月<DD>日\n\n**甲**&nbsp;乙\n\n| 付款 |\n|---|\n| 一期<br>二期&nbsp;尾款 |';
  const messages = [
    // This answer was stopped inside a code block.
    { role: 'assistant', content: '```\n草稿' },
    { role: 'user', content: question },
    { role: 'assistant', content: answer },
  ];
  const shown = ['签字日期：<YYYY>年<MM>月<DD>日', '甲 乙', '付款', '一期', '二期 尾款'];
  for (const [format, extension] of [
    ['word', 'docx'],
    ['pdf', 'pdf'],
  ] as const) {
    const { content_b64 } = await call('export_conversation', { title: '对话', format, messages });
    const read = await extract(extension, Buffer.from(String(content_b64), 'base64'));
    // The unfinished code block of the first message must end with that message; otherwise the
    // headings and texts after it would be taken for code. Non-breaking spaces count as spaces
    // here, and empty lines are ignored.
    assert.deepEqual(
      read.ok && read.text.replaceAll('\u00a0', ' ').split(/\n+/),
      ['对话', '助手', '草稿', '用户', ...question.split('\n'), '助手', ...shown],
      format,
    );
  }
  const text = fileInResult(
    await runCapability('函.md', Buffer.from(answer), 'generate', { output_format: 'txt' }),
  );
  assert.equal(text.toString().replaceAll('\u00a0', ' '), shown.join('\n'));
});

test('a masked copy contains the same text as its source, apart from the masked characters', async (t) => {
  const { extract } = createTestExtraction(t);
  // Here the bytes travel in the call itself, so nothing is registered first.
  const mask = async (filename: string, bytes: Buffer, more = {}) => {
    const call = await manager.ensure();
    return fileInResult(
      await call('desensitize', { filename, content_b64: bytes.toString('base64'), ...more }),
    );
  };
  const list = '姓名,电话\n\n张三,13800138000\n';
  const masked = list.replace('13800138000', '*'.repeat(11));
  assert.equal((await mask('名单.csv', Buffer.from(list))).toString(), `\ufeff${masked}`);
  const sheet = xlsx([{ name: '名单', rows: [['张三', '13800138000']] }]);
  assert.partialDeepStrictEqual(await extract('xlsx', await mask('名单.xlsx', sheet)), {
    text: `## Sheet: 名单\n张三 | ${'*'.repeat(11)}`,
  });
  // The last row spreads one phone number over three cells: 138, 0013 and 8000. Each part has to
  // be masked in its own cell, with 3, 4 and 4 asterisks. The `null` cells check that columns
  // don't move.
  const payments = xlsx([
    {
      name: '付款',
      rows: [
        ['期次', '应付', '已付', '付款人'],
        ['一期', null, 100, '张三\n李四'],
        [null, 300, null, '王五'],
        ['电话', '138', '0013', '8000'],
      ],
    },
  ]);
  const written = await mask('付款.xlsx', payments, { extra_terms: ['张三'], output_format: 'txt' });
  assert.equal(
    written.toString(),
    '\ufeff## Sheet: 付款\n期次 | 应付 | 已付 | 付款人\n一期 |  | 100 | ** 李四\n | 300 |  | 王五\n电话 | *** | **** | ****',
  );
  // Without `extra_terms` the name isn't looked for and stays readable, and without
  // `output_format` the copy is a workbook again.
  const copy = await mask('付款.xlsx', payments);
  assert.equal(
    (await runCapability('副本.xlsx', copy, 'read')).snapshot?.blocks[2]?.text,
    '一期 |  | 100 | 张三 李四',
  );
  // Sheet names can't contain asterisks and must differ within a workbook. Both names mask to the
  // same two boxes, so the second gets a number.
  const clients = xlsx(['张三', '李四'].map((name) => ({ name, rows: [['已付']] })));
  const named = await extract('xlsx', await mask('客户.xlsx', clients, { extra_terms: ['张三', '李四'] }));
  assert.deepEqual(named.ok && named.text.match(/(?<=## Sheet: ).*/g), ['□□', '□□ 2']);

  const letter = docx(['13800138000', '    1. 张三丰公司的法务张三', '+86 138-0013-8000']);
  // The terms overlap: 张三丰公司 and 公司的 together cover six characters, which become six asterisks,
  // and 138 must not keep the whole phone number from being found. In the last paragraph the mask
  // takes in the country code, space and hyphens: 17 characters.
  const words = { extra_terms: ['138', '张三', '公司的', '张三丰公司'] };
  assert.partialDeepStrictEqual(await extract('docx', await mask('函.docx', letter, words)), {
    text: ['*'.repeat(11), '\u00a0\u00a0\u00a0\u00a01. ******法务**', '*'.repeat(17)].join('\n\n'),
  });
  // The name is split over two runs, the second struck out. It must be found across them, and the
  // formatting must stay on its half.
  const corrected = docx([
    { xml: '<w:p><w:r><w:t>张</w:t></w:r><w:r><w:rPr><w:strike/></w:rPr><w:t>三</w:t></w:r></w:p>' },
  ]);
  assert.partialDeepStrictEqual(await extract('docx', await mask('函.docx', corrected, words)), {
    text: '*~~*~~',
  });
});

test('a notice about tracked changes appears when a file is read, but not in documents created from it', async () => {
  const call = await manager.ensure();
  const changed = docx([
    { xml: '<w:p><w:ins w:id="1" w:author="乙方"><w:r><w:t>甲方</w:t></w:r></w:ins></w:p>' },
  ]);
  // The notice is a block of its own before the text, so the document's first paragraph is block
  // 1.
  const { snapshot } = await runCapability('合同.docx', changed, 'read');
  assert.match(snapshot?.blocks[0]?.text ?? '', /^（原文件有修订或批注：/);
  assert.equal(snapshot?.blocks[1]?.text, '甲方');
  const given = { filename: '合同.docx', content_b64: changed.toString('base64'), output_format: 'txt' };
  const copies = [
    await call('desensitize', given),
    await runCapability('合同.docx', changed, 'generate', { output_format: 'txt' }),
  ];
  for (const copy of copies) assert.equal(fileInResult(copy).toString().replace('\ufeff', ''), '甲方');
});

test('in a PDF, names and numbers across line breaks are masked, and a note tells if the copy is incomplete', async () => {
  const call = await manager.ensure();
  const mask = async (pages: readonly string[]) => {
    const content_b64 = pdf(pages).toString('base64');
    const words = { extra_terms: ['张三', 'John Smith'], output_format: 'txt' };
    const answer = await call('desensitize', { filename: '笔录.pdf', content_b64, ...words });
    // An answer without notes counts as an empty list, so that the checks below can work on a
    // string.
    const { condition_notes: notes = [] } = answer as { readonly condition_notes?: readonly string[] };
    return { text: fileInResult(answer).toString(), notes: notes.join() };
  };
  // A line may end within a name.
  const record = await mask(['证人张\n三与John\nSmith到庭']);
  // The line break stands in for the space in the second name. Breaks are kept and only the
  // characters around them are masked.
  assert.equal(record.text, '\ufeff证人*\n*与****\n*****到庭');
  assert.doesNotMatch(record.notes, /前一部分/);
  // The phone number is cut into 6 and 5 digits, the identity number into 14 and 4 characters, the
  // card number into two halves of 8 digits. Spaces inside the card number are masked as well,
  // giving 9 asterisks on each side; the amount must stay.
  const numbers = await mask([
    '电话138001\n38000，身份证11010519491231\n002X，卡号4111 1111\n1111 1111，共30,000元',
  ]);
  assert.equal(
    numbers.text,
    '\ufeff电话******\n*****，身份证**************\n****，卡号*********\n*********，共30,000元',
  );
  // More pages than are read: the text must end by saying so, and the notes must say it too, along
  // with what was searched for.
  const long = await mask(Array(1001).fill('页'));
  assert.match(long.text, /页\n（其后内容未读取）$/);
  assert.match(long.notes, /前一部分/);
  assert.match(long.notes, /只查找了身份证号、银行卡号、手机号、电子邮箱、指定的词，/);
});

test('a pleading contains the values exactly as they were entered', async (t) => {
  const { extract } = createTestExtraction(t);
  const call = await manager.ensure();
  const values = { claim: '*十万元*\n1. 利息' };
  // The first group has a list nested in it, the second leaves that list out; its heading must
  // then be followed directly by the name.
  const repeat_groups = [{ plaintiff_name: '王五', 住所: [{ 市: '上海*' }] }, { plaintiff_name: '赵六' }];
  const filled = { template_id: 'sales-contract-complaint', values, repeat_groups };
  const read = await extract('docx', fileInResult(await call('element_render', filled)));
  assert.match(
    read.ok ? read.text : '',
    /诉讼请求：\*十万元\*\s*1\. 利息[\s\S]*（1）\s*原告姓名：王五\s*市：上海\*\s*其他当事人（2）\s*原告姓名：赵六/,
  );
});

test('impossible, outdated and cancelled requests fail with the right error codes', async () => {
  // Gives `undefined` when the request succeeds, so an unexpected success fails the comparison as
  // well.
  const codeOf = async (...asked: Parameters<typeof runCapability>) =>
    (await runCapability(...asked)).error?.code;
  assert.equal(
    await codeOf('a.docx', CONTRACT, 'read', { content_hash: 'other' }),
    'source_version_conflict',
  );
  // Only `invoke` gets the other id; the file was registered under its own name.
  assert.equal(await codeOf('a.docx', CONTRACT, 'read', { file_id: 'other' }), 'source_not_found');
  assert.equal(await codeOf('a.docx', Buffer.from('no zip'), 'read'), 'parse_failed');
  assert.equal(await codeOf('a.ppt', CONTRACT, 'read'), 'unsupported_format');
  // Not awaited yet, so that it can be cancelled while it runs. The request is made only after the
  // file is registered, and a single cancellation could come before that; hence the timer repeats
  // it.
  const converted = codeOf('long.docx', CONTRACT, 'convert');
  const cancelTimer = setInterval(() => manager.cancel('long.docx'), 5);
  assert.equal(await converted, 'cancelled');
  clearInterval(cancelTimer);
});

/**
 * Returns the lines or, on failure, the error code, so one comparison covers both outcomes.
 */
const readPictureLines = async (name: string, picture: Buffer) => {
  const { snapshot, error } = await runCapability(name, picture, 'read');
  return snapshot?.blocks.map(({ text }) => text) ?? error?.code;
};

test('text is recognised on dark, sideways, stamped and multi-page pictures', async () => {
  const lines = ['贵司尚欠货款333,201.96元', '请于七日内付清'];
  const pages = lines.map((line) => photoOf([line]));
  // The same two lines are expected from each picture, so the letters of the seal, printed over
  // the first line, must not turn up in the text. The TIFF has one line on each of its two pages,
  // which also checks the order of the pages.
  const pictures = {
    '照片.png': photoOf(lines),
    '横拍.jpeg': await turnSideways(photoOf(lines)),
    '黑板.jpeg': await turnSideways(photoOf(lines, 2)),
    '转账.png': photoOf(lines, 1),
    '盖章.png': await addSeal(photoOf(lines)),
    '扫描.tiff': await sharp(pages, { join: { animated: true } })
      .tiff()
      .toBuffer(),
  };
  for (const [name, picture] of Object.entries(pictures))
    assert.deepEqual(await readPictureLines(name, picture), lines, name);
});

test('a table on a picture is read row by row, even if its heading is white on black', async () => {
  const rows = [
    ['项目', '五月', '六月'],
    ['基本工资', '6500.00', '6800.00'],
    ['加班工资', '1120.50', '940.00'],
    ['实发合计', '7620.50', '7740.00'],
  ];
  for (const hasDarkHeading of [false, true]) {
    // The flag in the name gives the two pictures different ids.
    const read = await readPictureLines(`工资条${hasDarkHeading}.png`, photoOfTable(rows, hasDarkHeading));
    assert.deepEqual(
      read,
      rows.map((cells) => cells.join(' ')),
    );
  }
});

test('a picture is still read after a cancelled picture and after pictures that can’t be read', async () => {
  const letter = photoOf(['催款函']);
  // 100,010,000 pixels, which the worker is expected to refuse with `parse_failed`.
  const huge = await sharp(letter).resize(10_001, 10_000, { kernel: 'nearest' }).png().toBuffer();
  const cancelTimer = setInterval(() => manager.cancel('取消.png'), 5);
  // The four requests are started together, without waiting for one another, so the last picture
  // has to get through while the others are cancelled or fail.
  const read = ['取消.png', '过大.png', '损坏.png', '函.png'].map((name, index) =>
    readPictureLines(name, [letter, huge, Buffer.from('table'), letter][index]),
  );
  assert.deepEqual(await Promise.all(read), ['cancelled', 'parse_failed', 'parse_failed', ['催款函']]);
  clearInterval(cancelTimer);
});

test('if the process that reads pictures is killed, the error doesn’t blame the document', async () => {
  const picture = photoOf(['催款函']);
  // A PDF made from the picture, so that the test covers both ways to the process that reads
  // pictures.
  const scan = fileInResult(await runCapability('函.png', picture, 'convert'));
  // Node reports each child process that this process creates on the channel. Arguments and
  // process id are there once it has spawned, so the check waits for that, and children without
  // `pictureText` in their arguments are left alone.
  const killReader = (message: unknown) => {
    const { process: program } = message as { readonly process: ChildProcess };
    program.once('spawn', () => program.spawnargs.join().includes('pictureText') && program.kill('SIGKILL'));
  };
  subscribe('child_process', killReader);
  // Calls `textOf` directly instead of going through the manager: the channel only tells of
  // children started by the test's own process.
  for (const [format, bytes] of Object.entries({ png: picture, pdf: scan }))
    await assert.rejects(textOf({ name: '', format, bytes }, new AbortController().signal), {
      code: 'provider_unavailable',
    });
  unsubscribe('child_process', killReader);
});
