// How the scripted model converts attached files to PDF, and saves letters as Word files.
import { LETTER_KINDS_TEXT, type Letter, letterFor, letterRequestPattern } from './letters.ts';
import type { TaskRow, Turn } from './taskRow.ts';

const TOOL = 'document_capability';

function describeCreatedFiles({ results }: Turn): string[] {
  const names = results.flatMap(({ text }) => /<<<morvelin-doc-\w+ name="([^"]*)"/.exec(text)?.[1] ?? []);
  if (results.some(({ text }) => text.startsWith('（用户未授权')))
    return ['已处理完。您没有允许我读取工作空间，所以我不知道文件名；请在文件列表里查看。'];
  if (names.length === 0) return ['文件没有生成。需要时请再告诉我。'];
  return [`已生成${names.map((name) => `《${name}》`).join('、')}，在工作空间的文件列表里可以打开。`];
}

export const convertToPdf: TaskRow = {
  name: '把附件转成 PDF',
  words: /转成\s*PDF/i,
  tool: TOOL,
  next: ({ files, results }) =>
    results.length > 0
      ? []
      : files.map(({ id }) => ({
          call: { name: TOOL, args: { action: 'convert_to_pdf', resourceId: id } },
        })),
  answer: (turn) => (turn.files.length > 0 ? describeCreatedFiles(turn) : ['请先附上要转换的文件。']),
};

/**
 * Returns the letter to save as a Word file: the latest draft of the requested kind. Writes a new letter if the user
 * asks for it, or if there is no draft. Null if it is unclear which letter the user means, or if the model hasn't
 * written that letter.
 */
function letterForWordFile(turn: Turn): Letter | null {
  const requestedLetter = letterFor({ ...turn, earlierQuestions: [] });
  if (letterRequestPattern().test(turn.task)) return requestedLetter;
  const content = turn.drafts?.find((text) => text.startsWith(`# ${requestedLetter?.name ?? ''}`));
  if (content) return { name: content.split('\n', 1)[0].slice(2), content };
  // With these words, the user means an existing letter. The model can convert only letters that it has written.
  return /改成|把[^成，。；：\n]{0,20}(?:函|[诉辩]状)/.test(turn.task) ? null : requestedLetter;
}

export const writeWord: TaskRow = {
  /** Matches 改成Word, but not questions such as 改成Word了吗. */
  words: /[写改]成\s*Word(?!.*(?:怎么|了))/i,
  tool: TOOL,
  next(turn) {
    const letter = letterForWordFile(turn);
    if (!letter || turn.results.length > 0) return [];
    const { name, content } = letter;
    return [{ call: { name: TOOL, args: { action: 'generate', content, fileName: `${name}.docx` } } }];
  },
  answer: (turn) =>
    letterForWordFile(turn)
      ? describeCreatedFiles(turn)
      : [`我只会把自己起草的写成 Word。我会写这几种：${LETTER_KINDS_TEXT}。`],
};
