// How the scripted model writes a draft, and reads it again when the user asks for it. It can also ask the user
// questions, and then repeats his answers.
import { parseJson } from '#shared/simpleValues.ts';
import { ENGINE_ASK_USER_TOOL } from '../../../host/dsh/engineProfile/enginePackages.ts';
import { linesWithoutFrame, stepsToReadFile } from './caseFiles.ts';
import { LETTER_KINDS_TEXT, letterFor, letterRequestPattern } from './letters.ts';
import { filesInResult, stepsToSearch, withCaseFiles } from './meantFiles.ts';
import { isPresented, stepsToWriteAndPresent } from './presentedFiles.ts';
import { type TaskRow, type ToolResult, type Turn, toolCallSteps } from './taskRow.ts';

/**
 * Holds table rows whose next method works out the coming step from the tool results so far, and
 * whose answer method puts the outcome into words. No state is kept between calls, so the position
 * of a result tells which step produced it. Writing and reading share one fixed path, and a later
 * draft goes to that path again.
 */
const DRAFT_PATH = '草稿.md';

const QUESTIONS = [
  {
    id: 'way',
    question: '这件事打算怎么处理？',
    options: [
      { label: '先发函', description: '成本低，也留下催告的证据' },
      { label: '直接起诉', description: '适合时效将满的情形' },
    ],
  },
  { id: 'goal', question: '您最看重什么结果？' },
];

/**
 * The results can be passed separately because a caller may have made other calls first.
 * fillPleading drops its query and prepare results this way, so that they aren't taken for results
 * of the write. Returns no steps if no kind of letter is known.
 */
export function stepsToWriteLetter(turn: Turn, results = turn.results) {
  const letter = letterFor(turn);
  if (!letter) return [];
  const { name, content } = letter;
  return stepsToWriteAndPresent({ results }, [{ path: DRAFT_PATH, description: `${name}草稿`, content }]);
}

export const draftLetter = {
  name: `起草${LETTER_KINDS_TEXT}`,
  words: new RegExp(`${letterRequestPattern().source}|起草(?:一次)?$`),
  tool: 'write',
  next: (turn: Turn) => stepsToWriteLetter(turn),
  answer(turn: Turn) {
    const letter = letterFor(turn);
    if (!letter) return [`要起草哪一种？我会写这几种：${LETTER_KINDS_TEXT}。`];
    if (!isPresented(turn)) return ['草稿没有写入。需要时请再告诉我。'];
    return [`${letter.name}的草稿已写好，文件见下方。`];
  },
} satisfies TaskRow;

/**
 * The unwrapped row stays exported too, because fillPleading calls it with a turn whose files are
 * already chosen.
 */
export const draftLetterWithCaseFiles = withCaseFiles(draftLetter);

/**
 * A draft is recognised by its Markdown title, as letterFor starts the content with a line such as
 * "# 律师函". Any other text counts as a failed read and leads to the search.
 */
const isDraft = ({ text }: ToolResult) => text.startsWith('# ');

export const readDraft: TaskRow = {
  words: /看看?草稿|草稿.{0,3}(?:看|写了什么)/,
  tool: 'read',
  /**
   * Reads the draft from the engine's folder. After the host has saved the draft, reads it from the files of the case.
   */
  next({ results: [workingCopy, searchResult, ...readResults] }) {
    if (!workingCopy) return toolCallSteps('read', { path: DRAFT_PATH });
    if (isDraft(workingCopy)) return [];
    if (!searchResult) return stepsToSearch('草稿');
    // The search returns the newest draft first.
    const latestDraft = filesInResult(searchResult).find(
      ({ origin }) => origin === `本对话写的《${DRAFT_PATH}》`,
    );
    // Only the results after the first read and the search are passed on, since those two don't
    // belong to reading this file.
    return latestDraft ? stepsToReadFile(latestDraft.id, readResults) : [];
  },
  answer({ results: [workingCopy, , readResult] }) {
    const lines = isDraft(workingCopy) ? [workingCopy.text] : readResult ? linesWithoutFrame(readResult) : [];
    if (lines.length === 0) return ['现在读不到草稿，请先让我起草。'];
    return [`草稿的内容是：\n\n${lines.join('\n')}\n\n`];
  },
};

export const askFirst: TaskRow = {
  words: /先问我/,
  tool: ENGINE_ASK_USER_TOOL,
  // Any result ends the task, so the questions are asked once.
  next: ({ results }) =>
    results.length > 0 ? [] : [{ call: { name: ENGINE_ASK_USER_TOOL, args: { questions: QUESTIONS } } }],
  answer({ results: [{ text }] }) {
    const { answers = [] } = (parseJson(text) ?? {}) as {
      answers?: { selected: readonly string[]; custom?: string }[];
    };
    // Chosen options and free text are joined for each question: 先发函 with the custom text 尽快
    // becomes 先发函，尽快. The filter drops a missing custom text.
    const decisions = answers.map(({ selected, custom }) => [...selected, custom].filter(Boolean).join('，'));
    return [decisions.length > 0 ? `明白了：${decisions.join('；')}。` : '没有得到答复。'];
  },
};
