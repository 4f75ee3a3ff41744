// Sends the host's model calls to a real model instead of the scripted one. The model can be on any server with a chat
// completions API. If the server refuses a call, the answer and the terminal show the reason.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { cutText, parseJson } from '#shared/simpleValues.ts';
import { type ChatMessage, errorIn, MODEL_NAME_HEADER } from '../engine/model.ts';
import { postJson } from '../engine/post.ts';

export interface RealModel {
  readonly url: URL;
  /** May be null if the server has only one model. */
  readonly name: string | null;
  readonly key: string | null;
}

const CALL_PATH = '/chat/completions';
/** Shorter keys aren't removed from texts: they are placeholders such as "none", which may be a word in an answer. */
const MIN_SECRET_LENGTH = 8;
const MAX_REASON_LENGTH = 300;

/** The settings to check if the server refuses a call with this status. */
const SETTINGS_BY_STATUS: Readonly<Record<number, string>> = {
  401: 'MODEL_KEY',
  403: 'MODEL_KEY',
  404: 'MODEL_URL 和 MODEL_NAME',
};

/** Matches the error of a server that supports no tools, but not an error about the order of tool messages. */
const TOOLS_UNSUPPORTED = /\btools\b|\btool (use|choice|calling)|function.?calling|工具/i;

/** Placeholders for a missing answer and a missing thought. Some servers refuse a conversation without them. */
const ANSWER_PLACEHOLDER = '（没有答完。）';
const THOUGHT_PLACEHOLDER = '…';

interface Call {
  readonly messages: readonly ChatMessage[];
  readonly tools?: readonly unknown[];
  readonly max_tokens?: number;
}

/**
 * Reads the settings of the real model. Null if no address is set. Removes the settings from the environment, because
 * every process that is started later would inherit the key.
 */
export function takeRealModel(env: NodeJS.ProcessEnv): RealModel | null {
  const takeSetting = (name: string) => {
    const value = env[name]?.trim() || null;
    delete env[name];
    return value;
  };
  const [address, name, key] = ['MODEL_URL', 'MODEL_NAME', 'MODEL_KEY'].map(takeSetting);
  if (!address) return null;
  const url = URL.parse(address);
  if (!url?.protocol.startsWith('http'))
    throw new Error('MODEL_URL has to be an address such as http://127.0.0.1:8080/v1');
  // Chinese quotation marks, for example, may have been copied with the key by mistake.
  if (key && !/^[!-~]+$/.test(key)) throw new Error('MODEL_KEY holds characters that no key has');
  const path = url.pathname.replace(/\/+$/, '');
  url.pathname = path.endsWith(CALL_PATH) ? path : path + CALL_PATH;
  return { url, name, key };
}

export function createPassedOnModel({ url, name, key }: RealModel) {
  const withoutKey = (text: string) =>
    key && key.length >= MIN_SECRET_LENGTH ? text.replaceAll(key, '***') : text;
  // The URL without its password and its query, which may be secret.
  const address = `${url.origin}${url.pathname}`;
  const logProblem = (what: string) => console.error(`${address}: ${what}`);
  const writer = encodeURIComponent(`${address} ${name}`);

  /** Returns the server's response. If the server refuses the call or can't be reached, returns the reason instead. */
  async function callServer(call: object, signal: AbortSignal): Promise<Response | Refusal> {
    try {
      const headers = { ...(key && { authorization: `Bearer ${key}` }) };
      const answer = await postJson(url, headers, { ...call, model: name ?? undefined }, signal);
      const isStream = !/json|html/.test(answer.headers.get('content-type') ?? '');
      return answer.ok && isStream ? answer : await refusalOf(answer, withoutKey);
    } catch (error) {
      // Only the code is safe to show: the error's message may contain the key or the address.
      const { code = 'request failed' } = error as { readonly code?: string };
      return { status: 502, reason: `模型没有回答（请检查 MODEL_URL）：${code}`, retryAfter: null };
    }
  }

  /**
   * Returns the answer without the key, which an error message may contain. Always handles whole lines, because the
   * network may cut the key in two.
   */
  async function* streamLines(answer: Response): AsyncGenerator<string> {
    let pendingPieces: string[] = [];
    for await (const piece of answer.body!.pipeThrough(new TextDecoderStream())) {
      const end = piece.lastIndexOf('\n') + 1;
      pendingPieces.push(piece.slice(0, end || undefined));
      if (end === 0) continue;
      const lines = withoutKey(pendingPieces.join(''));
      const [error] = /^data:.*"error": ?[{"].*/m.exec(lines) ?? [];
      if (error) logProblem(cutText(error, MAX_REASON_LENGTH));
      yield lines;
      pendingPieces = [piece.slice(end)];
    }
    yield withoutKey(pendingPieces.join(''));
  }

  /** Answers a model call. The host's own credential isn't sent to the server. */
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    // Leaves out the limit of tokens. For a title, it is so low that a thinking model would reach it before the first
    // word.
    const { max_tokens: _, messages, ...rest } = (await json(request)) as Call;
    const completeMessages = addMissingAnswers(messages);
    const hasThought = completeMessages.some(({ thought }) => thought?.writer === writer);
    let call = { ...rest, messages: completeMessages.map(createMessageFormatter(writer, hasThought)) };
    const callAbort = new AbortController();
    response.on('close', () => callAbort.abort());
    let answer = await callServer(call, callAbort.signal);
    // Some servers want a thought in every answer, others refuse all thoughts. So the second attempt does the opposite.
    if ('reason' in answer && answer.reason.includes('reasoning_content')) {
      call = { ...call, messages: completeMessages.map(createMessageFormatter(writer, !hasThought)) };
      answer = await callServer(call, callAbort.signal);
    }
    if ('reason' in answer && call.tools && TOOLS_UNSUPPORTED.test(answer.reason)) {
      logProblem(`${answer.reason}（不带工具再问一次，这样它读不了文件，附上的除外）`);
      answer = await callServer({ ...call, tools: undefined }, callAbort.signal);
    }
    if (callAbort.signal.aborted) return;
    if ('reason' in answer) {
      const { status, reason, retryAfter } = answer;
      logProblem(reason);
      const headers = {
        'content-type': 'application/json',
        ...(retryAfter && { 'retry-after': retryAfter }),
      };
      response.writeHead(status, headers).end(JSON.stringify({ error: { message: reason } }));
      return;
    }
    response.writeHead(200, {
      'content-type': 'text/event-stream; charset=utf-8',
      [MODEL_NAME_HEADER]: writer,
    });
    // If one of the two connections breaks off, the other is closed, too.
    await pipeline(streamLines(answer), response).catch(() => {});
  };
}

/** Adds an answer before each question that follows another question or a tool's result. Many servers require this. */
function addMissingAnswers(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.flatMap((message, index) => {
    const isUnanswered = ['user', 'tool'].includes(messages[index - 1]?.role ?? '');
    return message.role === 'user' && isUnanswered
      ? [{ role: 'assistant', content: ANSWER_PLACEHOLDER }, message]
      : [message];
  });
}

const createMessageFormatter =
  (reader: string, shouldIncludeThoughts: boolean) =>
  ({ thought, ...message }: ChatMessage) =>
    shouldIncludeThoughts && message.role === 'assistant'
      ? { ...message, reasoning_content: (thought?.writer === reader && thought.text) || THOUGHT_PLACEHOLDER }
      : message;

interface Refusal {
  readonly status: number;
  readonly reason: string;
  readonly retryAfter: string | null;
}

async function refusalOf(answer: Response, withoutKey: (text: string) => string): Promise<Refusal> {
  const { status, statusText, headers } = answer;
  const text = await answer.text();
  const isPage = text.trimStart().startsWith('<');
  const message = errorIn(parseJson(text))?.message ?? (isPage || answer.ok ? '' : text);
  // A status below 400 usually means a wrong address here: the server has answered with a redirect or a web page.
  const setting = status < 400 ? 'MODEL_URL' : SETTINGS_BY_STATUS[status];
  const statusNote = setting ? `${status}，请检查 ${setting}` : String(status);
  return {
    // The host would take 401 as a refusal of its own credential.
    status: answer.ok ? 502 : status === 401 ? 403 : status,
    reason: `模型没有回答（${statusNote}）：${cutText(withoutKey(message), MAX_REASON_LENGTH) || statusText}`,
    retryAfter: headers.get('retry-after'),
  };
}
