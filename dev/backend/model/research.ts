// How the scripted model answers from the user's knowledge bases, with an installed skill, or without any source.
import { relayed } from './delegation.ts';
import type { TaskRow } from './taskRow.ts';

/** Cites an article without looking it up, so that the host has a citation to check. */
export const answerFromMemory: TaskRow = {
  words: /凭记忆/,
  next: () => [],
  answer({ task }) {
    const [, law, article] = /(民法典|劳动合同法)》?(第[^条]{1,9}条)/.exec(task) ?? [];
    if (!law) return ['凭记忆我答不上来。请写明是民法典或劳动合同法的第几条。'];
    return [`凭记忆回答，没有核对：《中华人民共和国${law}》${article}。`];
  },
};

/** Searches the chosen knowledge bases one after the other. The page lists them at the end of the question. */
export const askKnowledgeBases: TaskRow = {
  name: '查知识库',
  words: /知识库/,
  tool: 'kb_search',
  next({ question, task, results }) {
    if (results.length === 0 && !question.includes('knowledge_base_id'))
      return [{ text: '还没有选择知识库。请先在提问框的菜单里选好，再问一次。' }];
    const ids = Array.from(question.matchAll(/knowledge_base_id：(\S+)/g), ([, id]) => id);
    return ids
      .slice(results.length, results.length + 1)
      .map((knowledgeBaseId) => ({ call: { name: 'kb_search', args: { knowledgeBaseId, query: task } } }));
  },
};

export const followSkill: TaskRow = {
  words: /用.{0,12}技能/,
  tool: 'load_skill',
  next({ task, results }) {
    const skillId = /审查报告/.test(task) ? 'contract-report' : 'demand-letter';
    if (results.length === 0) return [{ call: { name: 'load_skill', args: { skillId } } }];
    const isForCloud = results.length === 1 && results[0].text.includes('请改调 cloud_delegate');
    const args = { capabilityId: 'legal.contract.review', input: task };
    return isForCloud ? [{ call: { name: 'cloud_delegate', args } }] : [];
  },
  answer(turn) {
    const [{ text }, delegated] = turn.results;
    if (delegated) return relayed(turn, delegated);
    const [, name] = /^技能名称：(.+)$/m.exec(text) ?? [];
    const [, stepsText] = /^执行步骤：\n([\s\S]+?)\n\n/m.exec(text) ?? [];
    if (!name || !stepsText) return ['没有取到这项技能，请稍后再试。'];
    return [`“${name}”的步骤是：\n\n`, ...stepsText.split('\n').map((step) => `${step}。\n\n`)];
  },
};
