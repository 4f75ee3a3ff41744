// How the scripted model reads a file of the case, and the row for a question that names one without attaching it.
import { listedName } from '../../../host/dsh/resourceContext/fileNames.ts';
import { isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import type { ModelStep, Row, ToolResult } from './row.ts';

const FILE_NAME = /《([^》]+\.\w+)》/;

/** The file is searched for and read, a long one to its end. */
export function readCaseFile(name: string, results: readonly ToolResult[]): readonly ModelStep[] {
  const [found, ...read] = results;
  if (!found) return [{ call: { name: 'workspace_search', args: { query: name } } }];
  const answer = parseJson(found.text);
  const candidates = isRecord(answer) && Array.isArray(answer.candidates) ? answer.candidates : [];
  // For 合同.docx the search also finds 补充合同.docx, and it tells names without brackets.
  const isMeant = ({ fileName }: { readonly fileName: string }) =>
    [name, listedName(name)].includes(fileName);
  const file = candidates.find(isMeant) ?? candidates[0];
  if (!file) return [];
  const { fileId } = file;
  if (read.length === 0) return [{ call: { name: 'workspace_read', args: { fileId } } }];
  if (read.length > 1) return [];
  const segments = Number(/，共 (\d+) 段（/.exec(read[0].text)?.[1] ?? 0);
  return Array.from({ length: segments }, (_, index) => ({
    call: { name: 'workspace_read', args: { fileId, segment: index + 1 } },
  }));
}

/** Before the text stand three lines of its frame, after it two. */
export const linesRead = ({ text }: ToolResult): readonly string[] => text.split('\n').slice(3, -2);

export const readNamedFile: Row = {
  words: FILE_NAME,
  tool: 'workspace_search',
  next({ task, files, results }) {
    const [, name = ''] = FILE_NAME.exec(task) ?? [];
    return files.includes(name) ? [] : readCaseFile(name, results);
  },
  answer({ task, files, results }) {
    const [, name = ''] = FILE_NAME.exec(task) ?? [];
    if (files.includes(name)) return [`已阅读附件《${name}》。`];
    const read = results.filter(({ tool }) => tool === 'workspace_read');
    if (read.length === 0) return [`没有找到《${name}》，请看看文件名是否写全。`];
    const last = linesRead(read.at(-1)!).findLast((line) => line.trim() !== '');
    if (!last) return [`《${name}》的正文没有读到。`];
    const segments = read.length > 1 ? `，一共 ${read.length - 1} 段` : '';
    return [`已读《${name}》${segments}。最后写的是：\n\n`, `> ${last.slice(-200)}`];
  },
};
