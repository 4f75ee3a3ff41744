/*
 * Checks how file names are made distinct for the model, how they are shortened, and how a query
 * finds a file. Test files are made from a path alone, and the names are then compared exactly,
 * because they depend on a limit of 64 characters that the folders and the file name share. The
 * search tests pass in a function for the model's names, so they don't need a list of files.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createNameDistinguisher,
  createNameSearch,
  formatNameForList,
  listFilesWithNames,
} from './fileNames.ts';

/**
 * A path that starts with `~` stands for an attachment, whose real folder must never appear in the
 * results.
 */
const createFileAt = (path: string) => ({
  id: path,
  name: path.slice(path.lastIndexOf('/') + 1),
  relative_path: path,
  area: path.startsWith('~') ? ('session_attachment' as const) : ('my_file' as const),
});

test('only files with the same name are shown with the folders in which their paths differ', () => {
  // This name has 60 characters, which leaves 64 - 1 - 60 = 3 for the folders. 张三借款案 is therefore
  // cut to 张三借, while 远山公司诉张三 first loses the beginning that it shares with 远山公司诉李四, and 张三 fits.
  const long = `${'长'.repeat(55)}.docx`;
  const cases: readonly (readonly [paths: readonly string[], names: readonly string[]])[] = [
    [
      ['张三案/证据/借条.docx', '李四案/证据/借条.docx', '李四案/起诉状.docx'],
      ['张三案 借条.docx', '李四案 借条.docx', '起诉状.docx'],
    ],
    [
      ['借条.docx', '李四案/借条.docx', '李四案/旧/借条.docx'],
      ['借条.docx', '李四案 借条.docx', '李四案 旧 借条.docx'],
    ],
    // After masking, both files have the same name.
    [
      ['甲/13800138000.txt', '乙/13900139000.txt'],
      ['甲 [已脱敏:手机号].txt', '乙 [已脱敏:手机号].txt'],
    ],
    [
      [`张三借款案/${long}`, `李四借款案/${long}`],
      [`张三借 ${long}`, `李四借 ${long}`],
    ],
    [
      [`远山公司诉张三/${long}`, `远山公司诉李四/${long}`],
      [`张三 ${long}`, `李四 ${long}`],
    ],
  ];
  for (const [paths, names] of cases) {
    const files = paths.map(createFileAt);
    const nameForModelOf = createNameDistinguisher(files);
    assert.deepEqual(
      files.map((file) => formatNameForList(nameForModelOf(file).nameForModel ?? file.name)),
      names,
    );
  }
  // The attachment isn't among the compared files, but one of them has its name, so its folder is
  // added.
  const attached = createFileAt('~hidden/借条.docx');
  assert.equal(
    createNameDistinguisher([createFileAt('张三案/借条.docx')])(attached).nameForModel,
    '对话附件 借条.docx',
  );
  assert.deepEqual(createNameDistinguisher([])(attached), {});
});

test('if a case has too many files to compare their names, the model sees older files with all their folders', () => {
  // These 500 files reach the limit of the list, so files outside it get all their folders, even
  // if their name seems unique.
  const newest = ['李四案/借条.docx', ...Array.from({ length: 499 }, (_, index) => `${index}.txt`)].map(
    createFileAt,
  );
  const store = { listFiles: ({ area }: { area?: string }) => (area === 'my_file' ? newest : []) };
  const { nameForModelOf } = listFilesWithNames(store as never, { ownerScope: '', workspaceId: '' });
  const long = `${'长'.repeat(40)}.docx`;
  // The long name has 45 characters and leaves 18 for folders and the spaces between them. With
  // two folders, 17 remain, so the longer one is cut from 16 to 14. With five folders, 14 remain,
  // but none is cut below 4 characters.
  for (const [path, expectedName] of [
    ['李四案/借条.docx', undefined],
    ['张三案/证据/借条.docx', '张三案 证据 借条.docx'],
    ['借条.docx', '根目录 借条.docx'],
    ['起诉状.docx', '根目录 起诉状.docx'],
    [`远山公司2023年度常年法律服务/张三案/${long}`, `远山公司202…常年法律服务 张三案 ${long}`],
    [
      `办公室共享/2023年度诉讼案件/张三诉远山公司民间借贷纠纷案/一审/证据材料/${long}`,
      `办公…享 20…件 张三…案 一审 证据材料 ${long}`,
    ],
    ['~hidden/借条.docx', '对话附件 借条.docx'],
    // An older file in the case may have the same name.
    ['~hidden/来函.docx', '对话附件 来函.docx'],
  ] as const)
    assert.equal(nameForModelOf(createFileAt(path)).nameForModel, expectedName);
});

test('a file is found by different spellings of its name, with or without its folders', () => {
  const file = createFileAt('远山公司诉张三/证据/借条（2）13800138000·甲.docx');
  const namesWithFolder = { nameForModel: `远…三 证据 ${file.name}` };
  // 证据／借条 isn't split into words, so it is matched as a whole: 借条 begins the file name and the
  // rest, 证据, ends a folder. The query with 远…三 matches only the shortened folders. Brackets alone
  // leave an empty query, which finds nothing.
  for (const [query, isFound] of [
    ['借条(2)', true],
    ['借条 2', true],
    ['远山公司诉张三/证据/借条', true],
    ['诉张三\\借条', true],
    ['证据／借条', true],
    ['证据 借条 2 [已脱敏:手机号]•甲.DOCX', true],
    ['张三 借条', true],
    ['远…三 证据 借条', true],
    ['李四 借条', false],
    ['（）', false],
  ] as const)
    assert.equal(createNameSearch(query, () => namesWithFolder)(file), isFound, query);
});

test('a search for a creditor finds the files in his folder and its subfolders', () => {
  const search = (path: string, query: string) => createNameSearch(query, () => ({}))(createFileAt(path));
  const path = '债权人资料/0007 盛达钢材公司/申报材料/债权申报表.docx';
  for (const [query, isFound] of [
    ['盛达钢材', true],
    ['盛达', true],
    ['0007', true],
    ['盛达钢材 申报表', true],
    ['盛达水泥', false],
    ['盛达水泥 申报表', false],
  ] as const)
    assert.equal(search(path, query), isFound, query);
  assert.equal(search('0005 马强/债权申报表.docx', '马强'), true);
  // 根目录 is added only when folders and the beginning of a name are matched together, so a part of
  // it finds nothing by itself.
  assert.equal(search('债权申报表.docx', '目录'), false);
});

test('a phone number in a file name is masked before the name is shortened', () => {
  // The limit leaves 6 characters after the 58. If the name were cut first, they would be the
  // digits 138001.
  assert.equal(formatNameForList(`${'长'.repeat(58)}13800138000.txt`), `${'长'.repeat(58)}[已脱敏:手`);
});
