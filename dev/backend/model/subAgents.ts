// How the scripted model gives parts of a question to sub-agents, and how it answers as a sub-agent.
import { describeSearchResults } from './searchResults.ts';
import { createSearchRow, type TaskRow } from './taskRow.ts';

const PARTS_REQUEST = /分头查[：:](.+)/;
/** The host allows at most this many sub-agents at a time. */
const MAX_PARALLEL_AGENTS = 3;

export const divideWork: TaskRow = {
  words: PARTS_REQUEST,
  tool: 'spawn_agent',
  next: ({ task, results }) =>
    partsOf(task)
      .slice(results.length, results.length + MAX_PARALLEL_AGENTS)
      .map((part) => ({ call: { name: 'spawn_agent', args: { task: part } } })),
  answer: ({ task, results }) =>
    partsOf(task).map((part, index) => `## ${part}\n\n${conclusionIn(results[index].text)}\n\n`),
};

function conclusionIn(result: string): string {
  return result.startsWith('{"error"') ? '这一部分没有得到结论，请稍后再问。' : result;
}

function partsOf(task: string): string[] {
  return (PARTS_REQUEST.exec(task)?.[1] ?? '')
    .split(/[；;]/)
    .map((part) => part.trim())
    .filter(Boolean);
}

/** The beginning of every prompt for a sub-agent. */
export const SUB_AGENT_PROMPT = /^你是一个独立的后台子任务执行者/;

/**
 * How the model answers as a sub-agent: it searches for statutes, and ends with the list of sources that the host
 * expects.
 */
export const answerAsSubAgent: TaskRow = {
  ...createSearchRow('legal_retrieval', /^/),
  answer({ results }) {
    const [found] = describeSearchResults(results);
    const [, law, article] = /^《(.+?)》(.+?)规定：/.exec(found) ?? [];
    return law ? [found, `【引用清单】\n[1] 《${law}》${article}`] : [found];
  },
};
