// The scripted model has the parts of a question looked into by sub-agents, and takes their conclusions over as they are.
import { findsInWords } from './finds.ts';
import { type Row, search } from './row.ts';

const PARTS = /分头查[：:](.+)/;
/** The host runs no more of them at a time. */
const SIDE_BY_SIDE = 3;

export const divideWork: Row = {
  words: PARTS,
  tool: 'spawn_agent',
  next: ({ task, results }) =>
    partsOf(task)
      .slice(results.length, results.length + SIDE_BY_SIDE)
      .map((part) => ({ call: { name: 'spawn_agent', args: { task: part } } })),
  answer: ({ task, results }) =>
    partsOf(task).map((part, index) => `## ${part}\n\n${conclusionIn(results[index].text)}\n\n`),
};

function conclusionIn(result: string): string {
  return result.startsWith('{"error"') ? '这一部分没有得到结论，请稍后再问。' : result;
}

function partsOf(task: string): string[] {
  return (PARTS.exec(task)?.[1] ?? '')
    .split(/[；;]/)
    .map((part) => part.trim())
    .filter(Boolean);
}

/** How every sub-agent is addressed. */
export const IS_SUB_AGENT = /^你是一个独立的后台子任务执行者/;

/** What a sub-agent itself does, whatever its task: it searches, and concludes in the form that it was told. */
export const concludeForOthers: Row = {
  ...search('legal_retrieval', /^/),
  answer({ results }) {
    const [found] = findsInWords(results);
    const [, law, article] = /^《(.+?)》(.+?)规定：/.exec(found) ?? [];
    return law ? [found, `【引用清单】\n[1] 《${law}》${article}`] : [found];
  },
};
