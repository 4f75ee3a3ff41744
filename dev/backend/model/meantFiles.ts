// How the scripted model finds out which files a question means, even if they aren't attached.
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import { removeFramingCharacters } from '#shared/workspaceResourceRef.ts';
import { withoutLetterRequest } from './letters.ts';
import {
  type ModelStep,
  type NamedFile,
  ownWordsIn,
  type TaskRow,
  type ToolResult,
  type Turn,
  toolCallSteps,
} from './taskRow.ts';

/** A file name in 《》, but not the title of a law. */
export const QUOTED_NAME = /《([^《》]{1,100}(?<!法|法典|编|条例|规定|规则|解释|办法))》/;
export const NAME_WITH_EXTENSION = /\.(?:docx?|pdf|txt|md|xlsx?|pptx?|png|jpe?g)(?!\w)/i;
/** Words that often stand before the name of a file, as in 把采购合同脱敏. */
const REFERS_TO_FILE = /把|根据(?!以[下上])|依据/;
/** Part of a note that the page adds to a question if an attached file got a number in its name on this computer. */
const RENAMED_ATTACHMENT_NOTE = '附件名字里的编号';
export const KIND_OF_FILE =
  /(?:采购|买卖|租赁|借款|劳动|服务|施工|转让|保密|离婚)?(?:合同|协议)|判决书|借条|欠条|笔录|记录|附件|文件/;

/** Words that don't name a file by themselves: 合同 may mean any contract, and not just 合同.docx. */
const GENERIC_WORD = /^(?:合同|协议|证据|文件|材料|附件|付款|验收|违约)$/;

export const WHICH_FILE_QUESTION = '您指的是哪一份？请写出文件名。';

/** Returns the files that the question may mean if it only names a kind of file, such as 合同. */
export function filesOfKind(files: readonly NamedFile[], task: string): readonly NamedFile[] {
  const [kind] = KIND_OF_FILE.exec(task) ?? [];
  return kind ? files.filter(({ name }) => name.includes(kind)) : [];
}

/** Returns the files whose names are in the text, with or without the extension. */
export function filesNamedIn(text: string, files: readonly NamedFile[]): readonly NamedFile[] {
  // The host removes brackets and similar characters from the names that the model sees. So these characters are
  // ignored.
  const normalize = (words: string) => removeFramingCharacters(words).replaceAll(' ', '').toLowerCase();
  const nameForms = files.flatMap((file) => {
    const name = normalize(file.name);
    const nameWithoutExtension = name.replace(/\.\w+$/, '');
    return [
      name,
      nameWithoutExtension.length > 1 && !GENERIC_WORD.test(nameWithoutExtension)
        ? nameWithoutExtension
        : `《${nameWithoutExtension}》`,
    ].map((form) => ({
      file,
      form,
    }));
  });
  let remainingText = normalize(withoutLetterRequest(text));
  const namedFiles = new Set<NamedFile>();
  // Looks for the longest names first, so that 补充协议.docx isn't also taken for 协议.docx.
  for (const { form } of nameForms.toSorted((one, other) => other.form.length - one.form.length)) {
    if (!remainingText.includes(form)) continue;
    for (const other of nameForms) if (other.form === form) namedFiles.add(other.file);
    remainingText = remainingText.replaceAll(form, ' ');
  }
  return [...namedFiles];
}

/** True if the question is so long that the user must have pasted a document into it. */
export const hasPastedText = (question: string): boolean => ownWordsIn(question).length > 1000;

interface FileChoiceOptions {
  /** True if the model can handle only one file at a time for this kind of question. */
  readonly isForOneFile?: boolean;
  /** Chooses files of the case if the question names no file. */
  readonly guessFiles?: (listed: readonly NamedFile[], task: string) => readonly NamedFile[];
}

/**
 * Lets a row use not only attached files, but also other files of the case. If it is unclear which file is meant, the
 * answer asks the user.
 */
export function withCaseFiles(
  row: TaskRow & Required<Pick<TaskRow, 'answer'>>,
  { isForOneFile = false, guessFiles }: FileChoiceOptions = {},
): TaskRow {
  /**
   * Finds the files that the question means. Null if the files of the workspace have to be listed or searched first.
   * The user may have to allow this, so it is done only if necessary.
   */
  function findMeantFiles(turn: Turn): { readonly turn: Turn; readonly isUnclear: boolean } | null {
    const { task, question, files, results } = turn;
    const createMatch = (
      meantFiles: readonly NamedFile[],
      laterResults: Turn['results'],
      isGuess = false,
    ) => ({
      turn: { ...turn, files: meantFiles, results: laterResults },
      isUnclear: meantFiles.length > 1 && (isForOneFile || isGuess),
    });
    const attached = filesNamedIn(task, files);
    if (attached.length > 0) return createMatch(attached, results);
    const isNamed = QUOTED_NAME.test(task) || NAME_WITH_EXTENSION.test(task);
    const canGuess = guessFiles && !(isForOneFile && hasPastedText(question));
    const isAboutCaseFiles = isNamed || (files.length === 0 && (canGuess || REFERS_TO_FILE.test(task)));
    if (!isAboutCaseFiles || question.includes(RENAMED_ATTACHMENT_NOTE)) return createMatch(files, results);
    const [found, ...laterResults] = results;
    if (!found) return null;
    const listed = filesInResult(found);
    const namedFiles = filesNamedIn(task, listed);
    if (namedFiles.length > 0) return createMatch(namedFiles, laterResults);
    // The search also finds files with longer names than the quoted one. If it has found several files, the user is
    // asked which one he means.
    if (QUOTED_NAME.test(task)) return createMatch(listed, laterResults, true);
    return createMatch(isNamed ? [] : (guessFiles?.(listed, task) ?? []), laterResults);
  }

  return {
    ...row,
    next(asked) {
      const match = findMeantFiles(asked);
      if (match) return match.isUnclear ? [] : row.next(match.turn);
      const [, name] = QUOTED_NAME.exec(asked.task) ?? [];
      return name ? stepsToSearch(name) : toolCallSteps('workspace_list', { pageSize: 200 });
    },
    answer(asked) {
      const { turn, isUnclear } = findMeantFiles(asked)!;
      if (!isUnclear) return row.answer(turn);
      const names = turn.files.map(({ name }) => `《${name}》`).join('、');
      const isListTruncated = asked.results[0]?.text.includes('"truncated":true');
      return [`这里有${names}${isListTruncated ? '，没有列全' : ''}。${WHICH_FILE_QUESTION}`];
    },
  };
}

export const stepsToSearch = (name: string): readonly ModelStep[] =>
  toolCallSteps('workspace_search', { query: name });

export function filesInResult({ text }: ToolResult): readonly NamedFile[] {
  const result = parseJson(text);
  const files = isRecord(result) ? (result.candidates ?? result.files) : [];
  return Array.isArray(files)
    ? files.map(({ fileId, fileName, origin }) => ({ id: fileId, name: fileName, origin }))
    : [];
}

/** Returns the text that a tool has read from files, without the frame around it. Empty if the tool has refused. */
export function materialIn({ text }: ToolResult): string {
  return /<<<morvelin-document-reading [^\n]*\n([\s\S]*?)\n<<<\/morvelin/.exec(text)?.[1] ?? '';
}
