// A stand-in for the model, which works with fixed rules. The words in the question decide which tools it calls: see
// model/taskRows.ts. To call a certain tool, write a line "调用 <tool> <JSON arguments>" in the question.
import { isFilled, isRecord, parseJson } from '#shared/simpleValues.ts';
import { ENGINE_TITLE_PROMPT } from '../../host/dsh/engineProfile/enginePackages.ts';
import { filesNamedIn, WHICH_FILE_QUESTION } from './model/meantFiles.ts';
import { describeSearchResults } from './model/searchResults.ts';
import { answerAsSubAgent, SUB_AGENT_PROMPT } from './model/subAgents.ts';
import { type ModelStep, ownWordsIn, type TaskRow, type ToolResult, type Turn } from './model/taskRow.ts';
import { ROWS } from './model/taskRows.ts';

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

/** The last sentence of an answer if the model knows the task. Other answers to the user end with the advice below. */
const CLOSING_SENTENCE = '我是试用模型，一次只会填写一种固定格式。';
const CONNECT_ADVICE = '想得到真正的回答，请接入真正的模型：README 里写着怎样设置 MODEL_URL。';
/**
 * The model looks for a request only in this many characters at the beginning and at the end of a line. The text
 * between may be facts of the case.
 */
const MAX_REQUEST_LENGTH = 100;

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
  if (row !== answerAsSubAgent)
    yield { text: row && row !== makeExplicitCalls ? CLOSING_SENTENCE : CONNECT_ADVICE };
}

function turnOf(messages: readonly ChatMessage[]): Turn {
  const questionIndex = messages.findLastIndex(({ role }) => role === 'user');
  const question = textOf(messages[questionIndex]?.content);
  const earlierMessages = messages.slice(0, Math.max(questionIndex, 0)).reverse();
  const earlierQuestions = earlierMessages
    .filter(({ role }) => role === 'user')
    .map(({ content }) => ownWordsIn(textOf(content)));
  const laterMessages = messages.slice(questionIndex + 1);
  const calls = laterMessages
    .flatMap((one) => one.tool_calls ?? [])
    .map((one) => [one.id, one.function.name] as const);
  const files = question.matchAll(/<<<morvelin-local-file resourceId=(r\d+) name="([^"]*)"/g);
  const [firstLine = ''] = question.split('\n', 1);
  const repeatedRequest = isReplyTo(textOf(earlierMessages[0]?.content), firstLine)
    ? `${earlierQuestions[0]}，`
    : '';
  return {
    question: repeatedRequest + question,
    task: repeatedRequest + firstLine,
    drafts: earlierMessages
      .flatMap((one) => one.tool_calls ?? [])
      .map((one) => parseJson(one.function.arguments ?? ''))
      .flatMap((args) => (isRecord(args) && isFilled(args.content) ? [args.content] : [])),
    earlierQuestions,
    files: Array.from(files, ([, id, name]) => ({ id, name })),
    // Calls that run side by side may end in any order. Their results are put into the order of the calls.
    results: calls.flatMap(([id, tool]): ToolResult[] =>
      laterMessages
        .filter(({ role, tool_call_id }) => role === 'tool' && tool_call_id === id)
        .map(({ content }) => ({ tool, text: textOf(content) })),
    ),
  };
}

/** True if the model has asked which file the user means, and the reply names one of the files. */
function isReplyTo(answer: string, reply: string): boolean {
  if (!answer.includes(WHICH_FILE_QUESTION)) return false;
  const offeredFiles = Array.from(answer.matchAll(/《([^》]+)》/g), ([, name]) => ({ id: '', name }));
  // A reply that is much longer than the name is another question.
  return filesNamedIn(reply, offeredFiles).some(({ name }) => reply.length <= name.length + 2);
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

function rowFor(turn: Turn, { tools = [] }: ChatRequest): { readonly row?: TaskRow; readonly turn: Turn } {
  const { question, task } = turn;
  if (EXPLICIT_CALL.test(question)) return { row: makeExplicitCalls, turn };
  const [, subTask] = SUB_AGENT_PROMPT.test(question) ? question.split('\n', 2) : [];
  if (subTask) return { row: answerAsSubAgent, turn: { ...turn, task: subTask.replace(/^任务：/, '') } };

  const offeredTools = new Set(tools.map((tool) => tool.function.name));
  const findRow = (text: string) =>
    ROWS.find(({ words, tool }) => words.test(text) && (tool === undefined || offeredTools.has(tool)));
  // If the question contains facts, the request may come before or after them.
  const lastLine = ownWordsIn(question).split('\n').at(-1) ?? '';
  for (const line of [task, lastLine])
    for (const request of [line.slice(0, MAX_REQUEST_LENGTH), line.slice(-MAX_REQUEST_LENGTH)]) {
      const row = findRow(request);
      if (row) return { row, turn: { ...turn, task: line } };
    }
  return { turn };
}

const EXPLICIT_CALL = /^调用 (\w+) (\{.*\})$/m;

/** Makes the tool calls that are written in the question, one after the other. */
const makeExplicitCalls: TaskRow = {
  words: EXPLICIT_CALL,
  next({ question, results }) {
    return [...question.matchAll(new RegExp(EXPLICIT_CALL, 'gm'))]
      .slice(results.length, results.length + 1)
      .map(([, name, args]) => ({ call: { name, args: JSON.parse(args) } }));
  },
};

function generalAnswer({ task, files, results }: Turn): string[] {
  const subject = `关于“${task.slice(0, 40)}${task.length > 40 ? '…' : ''}”`;
  const names = files.map(({ name }) => `《${name}》`).join('、');
  const receiptNotes = names === '' ? [] : [`附件${names}已收到。\n\n`];
  if (results.length > 0) {
    const found = [...receiptNotes, ...describeSearchResults(results)];
    return [`${subject}，结果如下：\n\n`, ...found];
  }
  // The longest name is itself a list (起草律师函、催款函…), so it reads best at the end.
  const tasks = ROWS.flatMap(({ name = [] }) => name).sort((one, other) => one.length - other.length);
  return [
    `${subject}，我没法回答：我只是试用时的替身模型。\n\n`,
    ...receiptNotes,
    `我会做这些：${tasks.join('、')}。\n\n`,
  ];
}
