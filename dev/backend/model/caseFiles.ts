// How the scripted model reads a file of the case, and answers questions about its text.
import { filesOfKind, KIND_OF_FILE, NAME_WITH_EXTENSION, QUOTED_NAME, withCaseFiles } from './meantFiles.ts';
import { passagesOn, pointsNamedIn } from './passages.ts';
import { type ModelStep, type NamedFile, type TaskRow, type ToolResult, toolCallSteps } from './taskRow.ts';

const MAX_EXCERPT_LENGTH = 300;
const ASKS_ABOUT_FILE = new RegExp(
  `(?:${KIND_OF_FILE.source}).{0,12}(?:怎么[约写]|[写说]了什么)|(?:看看|总结).{0,12}(?:${KIND_OF_FILE.source})|总结一下$`,
);

/**
 * Returns the next calls that read a file. The first call asks for the whole text. If the text is too long, the result
 * only says how many segments it has, and the next calls read all segments.
 */
export function stepsToReadFile(fileId: string, results: readonly ToolResult[]): readonly ModelStep[] {
  if (results.length === 0) return toolCallSteps('workspace_read', { fileId });
  if (results.length > 1) return [];
  const segmentCount = Number(/，共 (\d+) 段（/.exec(results[0].text)?.[1] ?? 0);
  return Array.from({ length: segmentCount }, (_, index) => ({
    call: { name: 'workspace_read', args: { fileId, segment: index + 1 } },
  }));
}

/** Removes the lines that the host adds: three before the text, and two after it. */
export const linesWithoutFrame = ({ text }: Pick<ToolResult, 'text'>): readonly string[] =>
  text.split('\n').slice(3, -2);

export const readNamedFile: TaskRow = withCaseFiles(
  {
    words: new RegExp(
      [QUOTED_NAME, NAME_WITH_EXTENSION, ASKS_ABOUT_FILE].map(({ source }) => source).join('|'),
      'i',
    ),
    tool: 'workspace_search',
    next({ question, files: [file], results }) {
      if (!file) return [];
      // If an attached text is too long, the question contains a file id instead, with which the text can be read.
      const [, fileId] = /workspace_read\(fileId="(\w+)"/.exec(attachedText(file, question)) ?? [];
      return isAttached(file) && !fileId ? [] : stepsToReadFile(fileId ?? file.id, results);
    },
    answer({ task, question, files: [file], results }) {
      if (!file) return ['没有找到您说的文件。请把文件名写全，或者把文件附上。'];
      const segments = results.slice(1);
      const readResults = segments.length > 0 ? segments : results;
      const allLines =
        results.length > 0
          ? readResults.flatMap(linesWithoutFrame)
          : attachedText(file, question).split('\n');
      const lines = allLines.filter((line) => line.trim() !== '' && !line.startsWith('【分段 '));
      if (lines.length === 0) return [`《${file.name}》的正文没有读到。`];
      const passages = passagesOn(pointsNamedIn(task.replace(file.name, '')), lines);
      if (passages.length > 0) return [`《${file.name}》里写的是：\n\n`, ...passages];
      const segmentNote = segments.length > 0 ? `，一共 ${segments.length} 段` : '';
      if (/最后|结尾|末尾/.test(task))
        return [
          `已读《${file.name}》${segmentNote}。最后写的是：\n\n`,
          `> ${lines.at(-1)!.slice(-MAX_EXCERPT_LENGTH)}\n\n`,
        ];
      const fullText = lines.join('\n> ');
      if (fullText.length <= MAX_EXCERPT_LENGTH)
        return [`《${file.name}》里写的是：\n\n`, `> ${fullText}\n\n`];
      return [
        `已读《${file.name}》${segmentNote}。开头写的是：\n\n`,
        `> ${fullText.slice(0, MAX_EXCERPT_LENGTH)}`,
        '\n\n（下略）',
      ];
    },
  },
  { isForOneFile: true, guessFiles: filesOfKind },
);

const isAttached = ({ id }: NamedFile) => /^r\d+$/.test(id);

/** Returns the text of an attached file, which is part of the question. Empty for files that aren't attached. */
function attachedText({ id }: NamedFile, question: string): string {
  const [, text = ''] =
    new RegExp(`<<<morvelin-local-file resourceId=${id} [^\\n]*\\n([^]*?)\\n<<</morvelin-`).exec(question) ??
    [];
  return text;
}
