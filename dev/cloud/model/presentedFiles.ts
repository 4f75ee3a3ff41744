// Rows for files that the agent makes and hands over: one, or several at once.
import { ENGINE_PRESENT_TOOL } from '../../../host/dsh/engineProfile/enginePackages.ts';
import type { Row } from './row.ts';

const SUBJECTS = ['催款要点', '证据清单', '时间线', '诉讼请求', '下一步安排'];
const WORDS = /整理成(?:(\d)份)?文件/;

const textOf = (subject: string) =>
  `# ${subject}\n\n- 合同约定的付款日与欠款数额\n- 已有的催告与对方的答复\n`;

export const writeFiles: Row = {
  words: WORDS,
  tool: 'write',
  next({ task, results }) {
    // 整理成3份文件 takes the first three subjects, no digit takes one, and 9 stops at the five there
    // are. Worked out anew from the task on each call, so the paths handed over match those
    // written.
    const files = SUBJECTS.slice(0, Number(WORDS.exec(task)?.[1] ?? 1)).map((subject) => ({
      path: `${subject}.md`,
      description: subject,
    }));
    if (results.length === 0)
      return files.map(({ path, description }) => ({
        call: { name: 'write', args: { path, content: textOf(description) } },
      }));
    // Once the presenting tool has answered, its result fails this check too, which ends the
    // calls; a refused write ends them before anything is presented.
    const isWritten = results.every(({ tool, text }) => tool === 'write' && text.startsWith('已写入'));
    return isWritten ? [{ call: { name: ENGINE_PRESENT_TOOL, args: { files } } }] : [];
  },
  answer: ({ results }) => [
    results.at(-1)?.tool === ENGINE_PRESENT_TOOL
      ? '已按要点整理好，文件见下方。'
      : '文件没有写成。需要时请再告诉我。',
  ],
};
