// How the scripted model speaks of what its searches have found: the first find word for word, with the number that it
// has there.
import { isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import type { ToolResult } from './row.ts';

interface Find {
  readonly number: string;
  readonly title: string;
  readonly text: string;
}

const NAMED_CASES = 3;

/** A paragraph for each result, in their order. */
export function findsInWords(results: readonly ToolResult[]): string[] {
  return results.map(({ tool, text }) => {
    if (text.startsWith('{"error"')) return '这次没有查到资料。\n\n';
    if (tool === 'case_search') return casesInWords(text);
    const finds = findsIn(text);
    if (finds === null) return `工具返回：${text.replace(/\s+/g, ' ').slice(0, 200)}\n\n`;
    if (finds.length === 0) return '没有找到与问题相关的资料。\n\n';
    return `${introductionOf(tool, finds[0])}“${finds[0].text}”[${finds[0].number}]\n\n`;
  });
}

/** Null for a text that is no list of finds. */
function findsIn(result: string): readonly Find[] | null {
  const [, list] =
    /<<<morvelin-(?:legal-retrieval|web-search|kb-search) [^\n]*\n([\s\S]*)\n<<<\/morvelin/.exec(result) ??
    [];
  if (list === undefined) return null;
  const finds = list.matchAll(/^\[(\d+)\] (.*)((?:\n(?!\[\d+\] ).*)*)/gm);
  return Array.from(finds, ([, number, title, text]) => ({ number, title, text: text.trim() }));
}

function introductionOf(tool: string, { title }: Find): string {
  if (tool === 'web_search') return `据网上的公开资料（未经核验），${title}：`;
  if (tool === 'kb_search') return `知识库里的“${title}”写着：`;
  const [, law, article] = /^(.+?)(第[^第]+条.*)$/.exec(title) ?? [];
  return law ? `《${law}》${article}规定：` : `${title}：`;
}

function casesInWords(text: string): string {
  const answer = parseJson(text);
  const cases = isRecord(answer) && Array.isArray(answer.cases) ? answer.cases.filter(isRecord) : [];
  if (cases.length === 0) return '没有找到相近的案例。\n\n';
  const named = cases.slice(0, NAMED_CASES).map((found) => `${found.case_no}，${found.title}：${found.text}`);
  return `相近的案例有：\n\n${named.join('\n\n')}\n\n`;
}
