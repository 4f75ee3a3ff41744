// A model for tests. The test can decide its answers, so the model can make the mistakes that real models make.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { ENGINE_TITLE_PROMPT } from '../host/dsh/engineProfile/enginePackages.ts';
import type { RealModel } from './backend/realModel.ts';
import type { ChatMessage } from './engine/model.ts';

/** One response of the model: its text, and the tools that it calls at the same time. */
interface ModelResponse {
  readonly text?: string;
  readonly calls?: readonly (readonly [tool: string, args: object])[];
}

/** A fixed response, or a function that creates the response from the messages that the model has received. */
type Step = ModelResponse | ((messages: readonly ChatMessage[]) => ModelResponse);

/**
 * The model's responses, by words in the question. The first entry whose words occur in the question is used, with one
 * response for each model call. Questions to sub-agents are also looked up here.
 */
type StepsByQuestion = Readonly<Record<string, readonly Step[]>>;

export async function startTestModel(stepsByQuestion: StepsByQuestion) {
  const server = createServer(async (request, response) => {
    const { messages } = (await json(request)) as { readonly messages: readonly ChatMessage[] };
    const step = stepFor(stepsByQuestion, messages);
    const toolCalls = step.calls?.map(([name, args], index) => ({
      index,
      id: `call-${index}`,
      function: { name, arguments: JSON.stringify(args) },
    }));
    const choice = { delta: { content: step.text ?? '', tool_calls: toolCalls }, finish_reason: 'stop' };
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.end(`data: ${JSON.stringify({ choices: [choice] })}\n\n`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/chat/completions`);
  const realModel: RealModel = { url, name: null, key: null };
  return {
    realModel,
    close(): void {
      server.closeAllConnections();
      server.close();
    },
  };
}

const isTitleRequest = (messages: readonly ChatMessage[]) =>
  messages.at(-1)?.content?.startsWith(ENGINE_TITLE_PROMPT) === true;

function stepFor(stepsByQuestion: StepsByQuestion, messages: readonly ChatMessage[]): ModelResponse {
  if (isTitleRequest(messages)) return { text: '标题' };
  const questionIndex = messages.findLastIndex(({ role }) => role === 'user');
  const question = messages[questionIndex]?.content ?? '';
  const [, steps] = Object.entries(stepsByQuestion).find(([words]) => question.includes(words)) ?? [];
  const step = steps?.[countAnswers(messages.slice(questionIndex))];
  return (typeof step === 'function' ? step(messages) : step) ?? { text: '好的。' };
}

const countAnswers = (messages: readonly ChatMessage[]) =>
  messages.filter(({ role }) => role === 'assistant').length;
