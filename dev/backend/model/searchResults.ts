// How the scripted model reports search results: it quotes the first text with its number, or lists some judgments.
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import type { ToolResult } from './taskRow.ts';

interface SearchResult {
  readonly number: string;
  readonly title: string;
  readonly text: string;
}

const MAX_NAMED_JUDGMENTS = 3;

/** Returns a text for each search. */
export function describeSearchResults(results: readonly ToolResult[]): string[] {
  return results.map(({ tool, text }) => {
    // Errors are sorted out before the tool is looked at. Otherwise describeJudgments would find
    // no cases in a failed case_search and report that none exist.
    if (text.startsWith('{"error"')) return '这次没有查到资料。\n\n';
    if (tool === 'case_search') return describeJudgments(text);
    const searchResults = parseSearchResults(text);
    if (searchResults === null) return `工具返回：${text.replace(/\s+/g, ' ').slice(0, 200)}\n\n`;
    if (searchResults.length === 0) return '没有找到与问题相关的资料。\n\n';
    return `${introductionOf(tool, searchResults[0])}“${searchResults[0].text}”[${searchResults[0].number}]\n\n`;
  });
}

/** Returns null if the text isn't a list of search results. */
function parseSearchResults(result: string): readonly SearchResult[] | null {
  // Takes what stands between the opening line, whose remaining attributes are skipped, and the
  // closing marker. Without such a frame, the caller quotes the raw text instead.
  const [, list] =
    /<<<morvelin-(?:legal-retrieval|web-search|kb-search) [^\n]*\n([\s\S]*)\n<<<\/morvelin/.exec(result) ??
    [];
  if (list === undefined) return null;
  // An entry starts with a line such as "[1] title" and runs until the next line of that form, so
  // its text may span several lines.
  const searchResults = list.matchAll(/^\[(\d+)\] (.*)((?:\n(?!\[\d+\] ).*)*)/gm);
  return Array.from(searchResults, ([, number, title, text]) => ({ number, title, text: text.trim() }));
}

function introductionOf(tool: string, { title }: SearchResult): string {
  if (tool === 'web_search') return `据网上的公开资料（未经核验），${title}：`;
  if (tool === 'kb_search') return `知识库里的“${title}”写着：`;
  // Splits 民法典第五百七十七条 into 民法典 and 第五百七十七条. The sub-agent's answer reads its source list back out
  // of the resulting 《…》…规定：, so both patterns must change together.
  const [, law, article] = /^(.+?)(第[^第]+条.*)$/.exec(title) ?? [];
  return law ? `《${law}》${article}规定：` : `${title}：`;
}

function describeJudgments(text: string): string {
  const result = parseJson(text);
  // Text that is no JSON object, or has no array of cases, counts as an empty list.
  const judgments = isRecord(result) && Array.isArray(result.cases) ? result.cases.filter(isRecord) : [];
  if (judgments.length === 0) return '没有找到相近的案例。\n\n';
  const judgmentTexts = judgments
    .slice(0, MAX_NAMED_JUDGMENTS)
    .map((found) => `${found.case_no}，${found.title}：${found.text}`);
  return `相近的案例有：\n\n${judgmentTexts.join('\n\n')}\n\n`;
}
