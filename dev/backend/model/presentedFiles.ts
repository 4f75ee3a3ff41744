// How the scripted model writes files and hands them over to the user.
import { ENGINE_PRESENT_TOOL } from '../../../host/dsh/engineProfile/enginePackages.ts';
import type { ModelStep, TaskRow, Turn } from './taskRow.ts';

interface MadeFile {
  readonly path: string;
  readonly description: string;
  readonly content: string;
}

const FILE_SUBJECTS = ['催款要点', '证据清单', '时间线', '诉讼请求', '下一步安排'];
const FILES_REQUEST = /整理成(?:(\d)份)?文件/;

const fileAbout = (subject: string): MadeFile => ({
  path: `${subject}.md`,
  description: subject,
  content: `# ${subject}\n\n- 合同约定的付款日与欠款数额：＿＿＿＿\n- 已有的催告与对方的答复：＿＿＿＿\n`,
});

/**
 * Returns the calls that write the files. Once all files are written, returns the call that hands them over to the
 * user.
 */
export function stepsToWriteAndPresent(
  { results }: Pick<Turn, 'results'>,
  files: readonly MadeFile[],
): readonly ModelStep[] {
  if (results.length === 0)
    return files.map(({ path, content }) => ({ call: { name: 'write', args: { path, content } } }));
  const isWritten = results.every(({ tool, text }) => tool === 'write' && text.startsWith('已写入'));
  const presented = files.map(({ path, description }) => ({ path, description }));
  return isWritten ? [{ call: { name: ENGINE_PRESENT_TOOL, args: { files: presented } } }] : [];
}

export const isPresented = ({ results }: Turn): boolean => results.at(-1)?.tool === ENGINE_PRESENT_TOOL;

export const writeFiles: TaskRow = {
  words: FILES_REQUEST,
  tool: 'write',
  next(turn) {
    const [, count = '1'] = FILES_REQUEST.exec(turn.task) ?? [];
    return stepsToWriteAndPresent(turn, FILE_SUBJECTS.slice(0, Number(count)).map(fileAbout));
  },
  answer: (turn) => [isPresented(turn) ? '文件已写好，见下方。' : '文件没有写成。需要时请再告诉我。'],
};
