// A model that needs no model: it answers in sensible Chinese, thinks a little, and calls a tool where the
// question asks for one. A line "调用 <tool> <JSON arguments>" in the question asks for exactly that call.
import { ENGINE_TITLE_PROMPT } from '../../host/dsh/engineProfile/enginePackages.ts';

export interface ChatRequest {
  readonly model: string;
  readonly stream?: boolean;
  readonly messages: readonly { readonly role: string; readonly content: unknown }[];
  readonly tools?: readonly { readonly function: { readonly name: string } }[];
}

export type ModelStep =
  | { readonly thinking: string }
  | { readonly text: string }
  | { readonly call: { readonly name: string; readonly args: unknown } };

export function* answerSteps(request: ChatRequest): Generator<ModelStep> {
  const lastUser = request.messages.findLastIndex(({ role }) => role === 'user');
  const question = textOf(request.messages[lastUser]?.content);
  if (question.startsWith(ENGINE_TITLE_PROMPT)) {
    yield { text: titleOf(question) };
    return;
  }
  const results = request.messages.slice(lastUser + 1).filter(({ role }) => role === 'tool');
  const calls = wantedCalls(question, request);
  if (results.length < calls.length) {
    yield { thinking: '这个问题需要先查一下资料，再回答。' };
    yield { call: calls[results.length] };
    return;
  }
  yield { thinking: '先看用户问的是什么，再按要点回答。' };
  for (const paragraph of answerTo(
    question,
    results.map(({ content }) => textOf(content)),
  ))
    yield { text: paragraph };
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  return Array.isArray(content) ? content.map((part) => part?.text ?? '').join('\n') : '';
}

function titleOf(prompt: string): string {
  const messages = JSON.parse(prompt.slice(ENGINE_TITLE_PROMPT.length)) as readonly {
    readonly text: string;
  }[];
  return (messages[0]?.text ?? '').replace(/\s+/g, ' ').slice(0, 12) || '新对话';
}

/** Tools that a question asks for in its own words, where the engine offers them. */
const TOOLS_BY_WORDS = [
  { words: /法条|法律规定|第.{1,6}条/, tool: 'legal_retrieval', args: (query: string) => ({ query }) },
  { words: /联网|最新消息/, tool: 'web_search', args: (query: string) => ({ query }) },
  { words: /类案|判例/, tool: 'case_search', args: (query: string) => ({ query }) },
];

function wantedCalls(question: string, request: ChatRequest) {
  const ordered = [...question.matchAll(/^调用 (\w+) (\{.*\})$/gm)].map(([, name, args]) => ({
    name,
    args: JSON.parse(args),
  }));
  if (ordered.length > 0) return ordered;
  const offered = new Set(request.tools?.map((tool) => tool.function.name));
  const query = question.split('\n')[0].slice(0, 100);
  return TOOLS_BY_WORDS.filter(({ words, tool }) => offered.has(tool) && words.test(query))
    .slice(0, 1)
    .map(({ tool, args }) => ({ name: tool, args: args(query) }));
}

function answerTo(question: string, results: readonly string[]): string[] {
  const subject = question.split('\n')[0].slice(0, 40);
  const files = [...question.matchAll(/<<<morvelin-local-file [^>]*name="([^"]*)"/g)].map(([, name]) => name);
  return [
    `关于“${subject}”，可以从以下几点来看。\n\n`,
    ...files.map((name) => `已阅读附件《${name}》。\n\n`),
    ...results.map((result) =>
      result.startsWith('{"error"')
        ? '这次没有查到资料，先按一般规则回答。\n\n'
        : `工具返回：${result.replace(/\s+/g, ' ').slice(0, 200)}\n\n`,
    ),
    '一、先确认事实：合同如何约定，双方是否按约履行，往来函件与付款记录是否齐全。\n\n',
    '二、再看依据：约定明确的从约定；约定不明的，按交易习惯和法律规定补充。\n\n',
    '三、建议下一步整理时间线和证据清单，再决定发函、协商还是起诉。',
  ];
}
