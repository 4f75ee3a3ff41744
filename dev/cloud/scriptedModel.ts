// A model that needs no model: it thinks a little, calls the tools that the question's words stand for (model/rows.ts
// has the table), and answers in sensible Chinese. A line "调用 <tool> <JSON arguments>" in the question asks for
// exactly that call.
import { ENGINE_TITLE_PROMPT } from '../../host/dsh/engineProfile/enginePackages.ts';
import { findsInWords } from './model/finds.ts';
import type { ModelStep, Row, ToolResult, Turn } from './model/row.ts';
import { ROWS } from './model/rows.ts';
import { concludeForOthers, IS_SUB_AGENT } from './model/subAgents.ts';

export interface ChatMessage {
  readonly role: string;
  readonly content?: unknown;
  readonly tool_call_id?: string;
  readonly tool_calls?: readonly { readonly id: string; readonly function: { readonly name: string } }[];
}

export interface ChatRequest {
  readonly model: string;
  readonly stream?: boolean;
  readonly messages: readonly ChatMessage[];
  readonly tools?: readonly { readonly function: { readonly name: string } }[];
}

const SUB_AGENT_TASK = '任务：';

export function* answerSteps(request: ChatRequest): Generator<ModelStep> {
  const turn = turnOf(request.messages);
  if (turn.question.startsWith(ENGINE_TITLE_PROMPT)) {
    yield { text: titleOf(turn.question) };
    return;
  }
  const row = rowFor(turn, request);
  const steps = row?.next(turn) ?? [];
  if (steps.length > 0) {
    yield { thinking: '这个问题需要先查一下资料，再回答。' };
    yield* steps;
    return;
  }
  yield { thinking: '先看用户问的是什么，再按要点回答。' };
  for (const text of row?.answer?.(turn) ?? generalAnswer(turn)) yield { text };
}

function turnOf(messages: readonly ChatMessage[]): Turn {
  const start = messages.findLastIndex(({ role }) => role === 'user');
  const question = textOf(messages[start]?.content);
  const [first, second = ''] = question.split('\n', 2);
  const since = messages.slice(start + 1);
  const calls = since
    .flatMap((one) => one.tool_calls ?? [])
    .map((one) => [one.id, one.function.name] as const);
  return {
    question,
    // A sub-agent is told what it is before it is told what to do.
    task: second.startsWith(SUB_AGENT_TASK) ? second.slice(SUB_AGENT_TASK.length) : first,
    files: [...question.matchAll(/<<<morvelin-local-file [^>]*name="([^"]*)"/g)].map(([, name]) => name),
    // Calls that were made side by side end in any order.
    results: calls.flatMap(([id, tool]): ToolResult[] =>
      since
        .filter(({ role, tool_call_id }) => role === 'tool' && tool_call_id === id)
        .map(({ content }) => ({ tool, text: textOf(content) })),
    ),
  };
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

function rowFor(turn: Turn, { tools = [] }: ChatRequest): Row | undefined {
  if (ORDERED_CALL.test(turn.question)) return orderedCalls;
  if (IS_SUB_AGENT.test(turn.question)) return concludeForOthers;
  const offered = new Set(tools.map((tool) => tool.function.name));
  return ROWS.find(({ words, tool }) => words.test(turn.task) && (tool === undefined || offered.has(tool)));
}

const ORDERED_CALL = /^调用 (\w+) (\{.*\})$/m;

/** One after the other, as the lines stand in the question. */
const orderedCalls: Row = {
  words: ORDERED_CALL,
  next({ question, results }) {
    return [...question.matchAll(new RegExp(ORDERED_CALL, 'gm'))]
      .slice(results.length, results.length + 1)
      .map(([, name, args]) => ({ call: { name, args: JSON.parse(args) } }));
  },
};

function generalAnswer({ task, files, results }: Turn): string[] {
  return [
    `关于“${task.slice(0, 40)}”，可以从以下几点来看。\n\n`,
    ...files.map((name) => `已阅读附件《${name}》。\n\n`),
    ...findsInWords(results),
    '一、先确认事实：合同如何约定，双方是否按约履行，往来函件与付款记录是否齐全。\n\n',
    '二、再看依据：约定明确的从约定；约定不明的，按交易习惯和法律规定补充。\n\n',
    '三、建议下一步整理时间线和证据清单，再决定发函、协商还是起诉。',
  ];
}
