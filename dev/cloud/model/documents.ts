// Rows for documents on the user's computer: attached files become PDF files, and a letter is written as a Word file.
import type { Row, Turn } from './row.ts';

const TOOL = 'document_capability';
const LETTER = `# 催款函

远山公司：

贵司尚欠**货款**未付，请于收到本函后七日内付清。

| 期次 | 应付日期 | 金额（元） |
| --- | --- | --- |
| 第一期 | 2026-01-31 | 128,000.00 |
| 第二期 | 2026-02-28 | 96,000.00 |

逾期未付的，我方将依法主张权利。
`;

/** The words of the answer once the tool has left a file. */
function filesMade({ results }: Turn): string[] {
  const names = results.flatMap(({ text }) => /<<<morvelin-doc-\w+ name="([^"]*)"/.exec(text)?.[1] ?? []);
  if (results.some(({ text }) => text.startsWith('（用户未授权')))
    return ['已处理完。您没有允许我读取工作空间，所以我不知道文件名；请在文件列表里查看。'];
  if (names.length === 0) return ['文件没有生成。需要时请再告诉我。'];
  return [`已生成${names.map((name) => `《${name}》`).join('、')}，在工作区的文件列表里可以打开。`];
}

export const convertToPdf: Row = {
  words: /转成\s*PDF/i,
  tool: TOOL,
  next: ({ files, results }) =>
    results.length > 0
      ? []
      : files.map((_, index) => ({
          call: { name: TOOL, args: { action: 'convert_to_pdf', resourceId: `r${index + 1}` } },
        })),
  answer: (turn) => (turn.files.length > 0 ? filesMade(turn) : ['请先附上要转换的文件。']),
};

export const writeWord: Row = {
  words: /写成\s*Word/i,
  tool: TOOL,
  next: ({ results }) =>
    results.length > 0
      ? []
      : [{ call: { name: TOOL, args: { action: 'generate', content: LETTER, fileName: '催款函.docx' } } }],
  answer: filesMade,
};
