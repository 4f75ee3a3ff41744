// A model that needs no model: it thinks a little, calls the tools that the question's words stand for (model/rows.ts
// has the table), and answers in sensible Chinese. A line "调用 <tool> <JSON arguments>" in the question asks for
// exactly that call.
import { ENGINE_TITLE_PROMPT } from '../../host/dsh/engineProfile/enginePackages.ts';
import { isFilled, isRecord, parseJson } from '../../src/services/dsh/text.ts';
import { findsInWords } from './model/finds.ts';
import { filesNamedIn, WHICH_ONE } from './model/meantFiles.ts';
import { type ModelStep, type Row, saidIn, type ToolResult, type Turn } from './model/row.ts';
import { ROWS } from './model/rows.ts';
import { concludeForOthers, IS_SUB_AGENT } from './model/subAgents.ts';

export interface ChatMessage {
  readonly role: string;
  readonly content?: unknown;
  readonly tool_call_id?: string;
  readonly tool_calls?: readonly {
    readonly id: string;
    readonly function: { readonly name: string; readonly arguments?: string };
  }[];
}

export interface ChatRequest {
  readonly model: string;
  readonly stream?: boolean;
  readonly messages: readonly ChatMessage[];
  readonly tools?: readonly { readonly function: { readonly name: string } }[];
}

/** Ends whatever a row of the table has answered. */
const FIXED_FORM = '我是试用模型，一次只会填写一种固定格式。';
const HOW_TO_CONNECT = '想得到真正的回答，请接入真正的模型：README 里写着怎样设置 MODEL_URL。';
/** A longer line holds facts as well, with any of the table's words among them. */
const LONGEST_REQUEST = 100;

export function* answerSteps(request: ChatRequest): Generator<ModelStep> {
  const asked = turnOf(request.messages);
  if (asked.question.startsWith(ENGINE_TITLE_PROMPT)) {
    yield { text: titleOf(asked.question) };
    return;
  }
  const { row, turn } = rowFor(asked, request);
  const steps = row?.next(turn) ?? [];
  if (steps.length > 0) {
    yield { thinking: '这要先用工具，再回答。' };
    yield* steps;
    return;
  }
  yield { thinking: '先看用户问的是什么。' };
  for (const text of row?.answer?.(turn) ?? generalAnswer(turn)) yield { text };
  if (row !== concludeForOthers) yield { text: row && row !== orderedCalls ? FIXED_FORM : HOW_TO_CONNECT };
}

function turnOf(messages: readonly ChatMessage[]): Turn {
  const start = messages.findLastIndex(({ role }) => role === 'user');
  const question = textOf(messages[start]?.content);
  const before = messages.slice(0, Math.max(start, 0)).reverse();
  const earlier = before.filter(({ role }) => role === 'user').map(({ content }) => saidIn(textOf(content)));
  const since = messages.slice(start + 1);
  const calls = since
    .flatMap((one) => one.tool_calls ?? [])
    .map((one) => [one.id, one.function.name] as const);
  const files = question.matchAll(/<<<morvelin-local-file resourceId=(r\d+) name="([^"]*)"/g);
  const [first = ''] = question.split('\n', 1);
  const repliedTo = isReplyTo(textOf(before[0]?.content), first) ? `${earlier[0]}，` : '';
  return {
    question: repliedTo + question,
    task: repliedTo + first,
    drafts: before
      .flatMap((one) => one.tool_calls ?? [])
      .map((one) => parseJson(one.function.arguments ?? ''))
      .flatMap((args) => (isRecord(args) && isFilled(args.content) ? [args.content] : [])),
    earlier,
    files: Array.from(files, ([, id, name]) => ({ id, name })),
    // Calls that were made side by side end in any order.
    results: calls.flatMap(([id, tool]): ToolResult[] =>
      since
        .filter(({ role, tool_call_id }) => role === 'tool' && tool_call_id === id)
        .map(({ content }) => ({ tool, text: textOf(content) })),
    ),
  };
}

/** The model has asked which file is meant, and the user names one. */
function isReplyTo(answer: string, said: string): boolean {
  if (!answer.includes(WHICH_ONE)) return false;
  const offered = Array.from(answer.matchAll(/《([^》]+)》/g), ([, name]) => ({ id: '', name }));
  // A longer one asks for something else.
  return filesNamedIn(said, offered).some(({ name }) => said.length <= name.length + 2);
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

function rowFor(turn: Turn, { tools = [] }: ChatRequest): { readonly row?: Row; readonly turn: Turn } {
  const { question, task } = turn;
  if (ORDERED_CALL.test(question)) return { row: orderedCalls, turn };
  const [, subTask] = IS_SUB_AGENT.test(question) ? question.split('\n', 2) : [];
  if (subTask) return { row: concludeForOthers, turn: { ...turn, task: subTask.replace(/^任务：/, '') } };

  const offered = new Set(tools.map((tool) => tool.function.name));
  const rowWith = (text: string) =>
    ROWS.find(({ words, tool }) => words.test(text) && (tool === undefined || offered.has(tool)));
  // Whoever tells the facts asks before or after them.
  const lastLine = saidIn(question).split('\n').at(-1) ?? '';
  for (const line of [task, lastLine])
    for (const request of [line.slice(0, LONGEST_REQUEST), line.slice(-LONGEST_REQUEST)]) {
      const row = rowWith(request);
      if (row) return { row, turn: { ...turn, task: line } };
    }
  return { turn };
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
  const subject = `关于“${task.slice(0, 40)}${task.length > 40 ? '…' : ''}”`;
  const names = files.map(({ name }) => `《${name}》`).join('、');
  const received = names === '' ? [] : [`附件${names}已收到。\n\n`];
  if (results.length > 0) {
    const found = [...received, ...findsInWords(results)];
    return [`${subject}，结果如下：\n\n`, ...found];
  }
  // The longest is a list itself, and reads best at the end.
  const tasks = ROWS.flatMap(({ name = [] }) => name).sort((one, other) => one.length - other.length);
  return [
    `${subject}，我没法回答：我只是试用时的替身模型。\n\n`,
    ...received,
    `我会做这些：${tasks.join('、')}。\n\n`,
  ];
}
