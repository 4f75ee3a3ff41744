// Rows for documents on the user's computer: attached files become PDF files, and a letter is written as a Word file.
import { LETTER_KINDS, letterFor } from './letters.ts';
import type { Row, Turn } from './row.ts';

const TOOL = 'document_capability';

/** The words of the answer once the tool has left a file. */
function filesMade({ results }: Turn): string[] {
  const names = results.flatMap(({ text }) => /<<<morvelin-doc-\w+ name="([^"]*)"/.exec(text)?.[1] ?? []);
  if (results.some(({ text }) => text.startsWith('（用户未授权')))
    return ['已处理完。您没有允许我读取工作空间，所以我不知道文件名；请在文件列表里查看。'];
  if (names.length === 0) return ['文件没有生成。需要时请再告诉我。'];
  return [`已生成${names.map((name) => `《${name}》`).join('、')}，在工作空间的文件列表里可以打开。`];
}

export const convertToPdf: Row = {
  name: '把附件转成 PDF',
  words: /转成\s*PDF/i,
  tool: TOOL,
  next: ({ files, results }) =>
    results.length > 0
      ? []
      : files.map(({ id }) => ({
          call: { name: TOOL, args: { action: 'convert_to_pdf', resourceId: id } },
        })),
  answer: (turn) => (turn.files.length > 0 ? filesMade(turn) : ['请先附上要转换的文件。']),
};

export const writeWord: Row = {
  words: /写成\s*Word/i,
  tool: TOOL,
  next(turn) {
    const letter = letterFor(turn);
    if (!letter || turn.results.length > 0) return [];
    const { name, content } = letter;
    return [{ call: { name: TOOL, args: { action: 'generate', content, fileName: `${name}.docx` } } }];
  },
  answer: (turn) => (letterFor(turn) ? filesMade(turn) : [`要写哪一种？我会写这几种：${LETTER_KINDS}。`]),
};
