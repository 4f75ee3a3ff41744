// How the scripted model finds the files that a question means without attaching them.
import { isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import { withoutFraming } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { withoutLetterAskedFor } from './letters.ts';
import { call, type ModelStep, type NamedFile, type Row, saidIn, type ToolResult, type Turn } from './row.ts';

/** The titles of statutes are none. */
export const QUOTED_NAME = /《([^《》]{1,100}(?<!法|法典|编|条例|规定|规则|解释|办法))》/;
export const NAME_WITH_ENDING = /\.(?:docx?|pdf|txt|md|xlsx?|pptx?|png|jpe?g)(?!\w)/i;
/** Other words with which a question names a file: 把采购合同脱敏. */
const POINTS_AT_FILE = /把|根据(?!以[下上])|依据/;
/** The page adds it where an attachment has another name here than in the question. */
const MEANS_ATTACHED = '附件名字里的编号';
export const KIND_OF_FILE =
  /(?:采购|买卖|租赁|借款|劳动|服务|施工|转让|保密|离婚)?(?:合同|协议)|判决书|借条|欠条|笔录|记录|附件|文件/;

/** Whoever speaks of a 合同 doesn't mean 合同.docx by that. */
const SPOKEN_OF = /^(?:合同|协议|证据|文件|材料|附件|付款|验收|违约)$/;

/** In an answer that asks back. */
export const WHICH_ONE = '您指的是哪一份？请写出文件名。';

/** Those that may be meant where the question only speaks of a contract or the like. */
export function filesOfKind(files: readonly NamedFile[], task: string): readonly NamedFile[] {
  const [kind] = KIND_OF_FILE.exec(task) ?? [];
  return kind ? files.filter(({ name }) => name.includes(kind)) : [];
}

/** The files whose names stand in the text, with or without their endings. */
export function filesNamedIn(text: string, files: readonly NamedFile[]): readonly NamedFile[] {
  // The model is told names without brackets.
  const plain = (words: string) => withoutFraming(words).replaceAll(' ', '').toLowerCase();
  const forms = files.flatMap((file) => {
    const name = plain(file.name);
    const bare = name.replace(/\.\w+$/, '');
    return [name, bare.length > 1 && !SPOKEN_OF.test(bare) ? bare : `《${bare}》`].map((form) => ({
      file,
      form,
    }));
  });
  let rest = plain(withoutLetterAskedFor(text));
  const named = new Set<NamedFile>();
  // The longest first: whoever names 补充协议.docx doesn't name 协议.docx.
  for (const { form } of forms.toSorted((one, other) => other.form.length - one.form.length)) {
    if (!rest.includes(form)) continue;
    for (const other of forms) if (other.form === form) named.add(other.file);
    rest = rest.replaceAll(form, ' ');
  }
  return [...named];
}

/** Nobody writes so much: the text that is meant was pasted. */
export const holdsMaterial = (question: string): boolean => saidIn(question).length > 1000;

interface Choice {
  /** The row works with one file at a time. */
  readonly isForOne?: boolean;
  /** What is taken of the case where the question names no file. */
  readonly otherwise?: (listed: readonly NamedFile[], task: string) => readonly NamedFile[];
}

/** Lets a row for attached files work with those of the case, too, and asks back where several may be meant. */
export function withCaseFiles(
  row: Row & Required<Pick<Row, 'answer'>>,
  { isForOne = false, otherwise }: Choice = {},
): Row {
  /** Null where the workspace has to be asked. The user may have to allow that, so it isn't asked for nothing. */
  function find(turn: Turn): { readonly turn: Turn; readonly isUnclear: boolean } | null {
    const { task, question, files, results } = turn;
    const meant = (those: readonly NamedFile[], since: Turn['results'], isGuess = false) => ({
      turn: { ...turn, files: those, results: since },
      isUnclear: those.length > 1 && (isForOne || isGuess),
    });
    const attached = filesNamedIn(task, files);
    if (attached.length > 0) return meant(attached, results);
    const isNamed = QUOTED_NAME.test(task) || NAME_WITH_ENDING.test(task);
    const mayGuess = otherwise && !(isForOne && holdsMaterial(question));
    const isOfCase = isNamed || (files.length === 0 && (mayGuess || POINTS_AT_FILE.test(task)));
    if (!isOfCase || question.includes(MEANS_ATTACHED)) return meant(files, results);
    const [found, ...since] = results;
    if (!found) return null;
    const listed = filesFound(found);
    const named = filesNamedIn(task, listed);
    if (named.length > 0) return meant(named, since);
    // A search also finds names of which the question has only a part.
    if (QUOTED_NAME.test(task)) return meant(listed, since, true);
    return meant(isNamed ? [] : (otherwise?.(listed, task) ?? []), since);
  }

  return {
    ...row,
    next(asked) {
      const meant = find(asked);
      if (meant) return meant.isUnclear ? [] : row.next(meant.turn);
      const [, name] = QUOTED_NAME.exec(asked.task) ?? [];
      return name ? searchFor(name) : call('workspace_list', { pageSize: 200 });
    },
    answer(asked) {
      const { turn, isUnclear } = find(asked)!;
      if (!isUnclear) return row.answer(turn);
      const names = turn.files.map(({ name }) => `《${name}》`).join('、');
      const isPart = asked.results[0]?.text.includes('"truncated":true');
      return [`这里有${names}${isPart ? '，没有列全' : ''}。${WHICH_ONE}`];
    },
  };
}

export const searchFor = (name: string): readonly ModelStep[] => call('workspace_search', { query: name });

export function filesFound({ text }: ToolResult): readonly NamedFile[] {
  const answer = parseJson(text);
  const files = isRecord(answer) ? (answer.candidates ?? answer.files) : [];
  return Array.isArray(files) ? files.map(({ fileId, fileName }) => ({ id: fileId, name: fileName })) : [];
}

/** What a tool has read of them, between its frames; empty where it has refused. */
export function materialIn({ text }: ToolResult): string {
  return /<<<morvelin-document-reading [^\n]*\n([\s\S]*?)\n<<<\/morvelin/.exec(text)?.[1] ?? '';
}
