/*
 * Checks how instructions are understood: which files they name, and whether they ask for a
 * document or about the workspace. The tests are mainly tables of instructions with expected
 * results. No files on disk are needed, because `findNamedFiles` gets plain objects with a
 * `relative_path`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asksAboutWorkspace, findFileNameTokens, findNamedFiles, wantsDocument } from './instruction.ts';

test('file names are found in an instruction', () => {
  // Spaces inside a name are removed, words directly before it stay attached, a repeated name is
  // given once, and an extension alone is no name.
  const cases: [string, string[]][] = [
    ['请阅读 合同 补充.DOCX，再看《证据.markdown》', ['请阅读合同补充.DOCX', '证据.markdown']],
    ['对比a.pdf、a.pdf、a.pdf，.txt', ['对比a.pdf', 'a.pdf']],
    ['没有提到文件', []],
  ];
  for (const [text, expected] of cases) assert.deepEqual(findFileNameTokens(text), expected);
  // 40 characters and the four of `.pdf`: however long the text before the extension is, the name
  // stays short.
  assert.equal(findFileNameTokens('字'.repeat(100_000) + '.pdf')[0].length, 44);
});

test('if several file names match an instruction, the longest one is taken', () => {
  const names = [
    '合同补充协议.docx',
    '合同.docx',
    '补充 合同.docx',
    '2024.12.01租赁合同（甲方,乙方）.txt',
    '合同.txt',
  ];
  const files = names.map((relative_path) => ({ relative_path }));
  // The third element lists the missing names. `合同补充.docx` finds a longer name that begins with
  // it, but the single character in `合.docx` isn't enough, and isn't reported as missing either.
  // The order of `found` is checked too, and it isn't that of the instruction.
  const cases: [string, string[], string[]?][] = [
    ['阅读合同.docx', ['合同.docx']],
    ['阅读补充合同.docx', ['补充 合同.docx']],
    ['总结2024.12.01租赁合同（甲方,乙方）.txt', ['2024.12.01租赁合同（甲方,乙方）.txt']],
    ['对比合同.txt和补充合同.docx、阅读根据判决书.pdf', ['补充 合同.docx', '合同.txt'], ['判决书.pdf']],
    ['合同补充.docx', ['合同补充协议.docx']],
    ['合.docx', []],
  ];
  for (const [text, found, missing = []] of cases) {
    const named = findNamedFiles(text, files);
    const paths = named.found.map(({ relative_path }) => relative_path);
    assert.deepEqual([paths, named.missing], [found, missing], text);
  }
});

test('folders in the instruction decide between files with the same name', () => {
  const [zhang, li, evidence, top] = [
    '案件/张三案/借条.txt',
    '案件/李四案/借条.txt',
    '案件/张三案/证据/借条.txt',
    '借条.txt',
  ];
  // An empty list means that no file is chosen, because several fit equally or the named folder
  // doesn't fit. A file outside all folders wins if the instruction names no folder. A folder's
  // name must match in full: `张三丰` isn't taken for `张三`.
  const cases: [string, string[], string[]][] = [
    ['阅读案件／张三案／借条.txt', [zhang, li, top], [zhang]],
    ['阅读李四案/借条.txt', [zhang, li, top], [li]],
    ['总结李四案的借条.txt', [zhang, li, top], [li]],
    ['对比张三案/借条.txt和李四案/借条.txt', [zhang, li, top], [zhang, li]],
    ['对比张三案和李四案的借条.txt', [zhang, li, top], []],
    ['总结证据／借条.txt', ['证据/借条.txt', evidence], ['证据/借条.txt']],
    ['总结张三案的证据／借条.txt', ['证据/借条.txt', evidence], [evidence]],
    ['总结借条（1）.txt', ['借条(1).txt', '借条（1）.txt'], ['借条（1）.txt']],
    ['张三案的借条.txt', [evidence, zhang, li], []],
    ['总结张三案证据里的借条.txt', [evidence, '远山公司/证据/借条.txt'], [evidence]],
    ['总结张三案证据里的借条.txt', [zhang, '远山公司/证据/借条.txt'], []],
    ['总结张三案证据里的借条.txt', ['张三案/证据/合同.txt', '远山公司/证据/借条.txt'], []],
    [
      '用张三案的合同.txt和模板.docx写起诉状',
      ['张三案/合同.txt', '模板/模板.docx'],
      ['张三案/合同.txt', '模板/模板.docx'],
    ],
    ['证据里的借条.txt', [evidence, zhang, li], [evidence]],
    ['总结借条.txt', [zhang, li, top], [top]],
    ['总结借条.txt', [zhang, li], []],
    ['案件里的借条.txt', [zhang, li], []],
    ['阅读王五案／借条.txt', [zhang, li, top], []],
    ['对比合同.txt/借条.txt', ['合同.txt', top], ['合同.txt', top]],
    ['张三丰的借条.txt', ['张三/借条.txt', '张三丰/借条.txt'], ['张三丰/借条.txt']],
    ['总结张三案.txt', [zhang, li], []],
    ['证据里的借条.txt', [evidence, '案件/李四案/证据/借条.txt'], []],
    ['总结李四案的借条.txt', [zhang, '案件/李四案/合同.txt'], []],
    ['借条.docx', ['张三案/借条-张三.docx', '李四案/借条-李四.docx'], []],
    ['总结李四案的借条(1).TXT', ['张三案/借条（1）.txt', '李四案/借条（1）.txt'], ['李四案/借条（1）.txt']],
    ['Compare contract.docx', ['A/contract.docx', 'B/contract.docx'], []],
  ];
  for (const [text, paths, expected] of cases) {
    const { found } = findNamedFiles(
      text,
      paths.map((relative_path) => ({ relative_path })),
    );
    // Both sides are sorted, so the order of the found files doesn't matter here.
    assert.deepEqual(found.map(({ relative_path }) => relative_path).sort(), expected.toSorted(), text);
  }
  const [zhangs, lis] = [{ relative_path: zhang }, { relative_path: li }];
  // Files that one name could mean come as one group, so that the user can be asked about them
  // together.
  assert.deepEqual(findNamedFiles('总结借条.txt', [zhangs, lis]).unclear, [[zhangs, lis]]);
});

test('requests for a document and questions about the workspace are recognised', () => {
  const documents = ['请生成一份 起诉状', '写个总结', '新建文件', '导出一份可以直接提交的文档'];
  // The verb and the word for a document must be close together: 17 characters between them are
  // too many, and a comma separates them.
  const otherTexts = [`生成${'很'.repeat(17)}文档`, '生成，文档', '看看这个合同有什么问题', ''];
  for (const text of documents) assert.equal(wantsDocument(text), true, text);
  for (const text of otherTexts) assert.equal(wantsDocument(text), false, text);

  const questions = ['当前工作区有哪些文件？', '我有哪些工作区', '现在用的是哪一个工作空间', '哪个工作区'];
  for (const text of questions) assert.equal(asksAboutWorkspace(text), true, text);
  // A question needs both parts: `有哪些文件` doesn't mention a workspace, and `工作区当前` asks nothing.
  for (const text of ['案卷里有哪些证据', '有哪些文件', '工作区当前'])
    assert.equal(asksAboutWorkspace(text), false, text);
});
