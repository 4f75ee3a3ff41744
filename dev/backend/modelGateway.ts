// The model gateway of the stand-in backend. It streams the scripted model's answers in the format of chat completions,
// and records all requests.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import type { ModelStep } from './model/taskRow.ts';
import { answerSteps, type ChatRequest } from './scriptedModel.ts';

const PIECE_LENGTH = 8;

export interface ReceivedCall {
  readonly authorization: string;
  readonly body: ChatRequest;
}

export interface ModelGatewayOptions {
  /** Time between two pieces of an answer. */
  paceMs: number;
  /** How the next requests fail, one entry per request: with a status, in the middle, or without an answer. */
  readonly refusals: (number | 'break-off' | 'no-answer')[];
}

export function createModelGateway() {
  const received: ReceivedCall[] = [];
  const options: ModelGatewayOptions = { paceMs: 0, refusals: [] };
  let finishGate = Promise.withResolvers<void>();
  finishGate.resolve();

  const streamAnswer = async (response: ServerResponse, body: ChatRequest, shouldBreakOff: boolean) => {
    response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8' });
    let sentCount = 0;
    const deltas = [...deltasOf(answerSteps(body))];
    for (const delta of deltas) {
      if (sentCount === deltas.length - 1 && 'content' in delta) await finishGate.promise;
      if (response.destroyed) return;
      if (shouldBreakOff && sentCount === 2) {
        response.destroy();
        return;
      }
      response.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta }] })}\n\n`);
      sentCount += 1;
      if (options.paceMs > 0) await new Promise((resolve) => setTimeout(resolve, options.paceMs));
    }
    response.end('data: [DONE]\n\n');
  };

  return {
    received,
    options,
    /** From now on, the last piece of each answer is held back until `letGo` is called. Tool calls aren't held back. */
    hold(): void {
      finishGate = Promise.withResolvers();
    },
    letGo: () => finishGate.resolve(),
    async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
      const body = (await json(request)) as ChatRequest;
      received.push({ authorization: request.headers.authorization ?? '', body });
      const refusal = options.refusals.shift();
      if (refusal === 'no-answer') response.destroy();
      else if (typeof refusal === 'number') response.writeHead(refusal).end('{"error":"refused"}');
      else await streamAnswer(response, body, refusal === 'break-off');
    },
  };
}

function* deltasOf(steps: Iterable<ModelStep>): Generator<object> {
  let index = 0;
  for (const step of steps) {
    if ('thinking' in step)
      for (const piece of splitIntoPieces(step.thinking)) yield { reasoning_content: piece };
    else if ('text' in step) for (const piece of splitIntoPieces(step.text)) yield { content: piece };
    else {
      const id = `call_${crypto.randomUUID().replaceAll('-', '').slice(0, 16)}`;
      const args = JSON.stringify(step.call.args);
      yield {
        tool_calls: [{ index, id, type: 'function', function: { name: step.call.name, arguments: '' } }],
      };
      yield { tool_calls: [{ index, function: { arguments: args } }] };
      index += 1;
    }
  }
}

function* splitIntoPieces(text: string): Generator<string> {
  const characters = [...text];
  for (let start = 0; start < characters.length; start += PIECE_LENGTH)
    yield characters.slice(start, start + PIECE_LENGTH).join('');
}
