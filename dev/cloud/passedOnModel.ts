// A real model in the scripted one's place: the host's calls go on to any server that speaks chat completions, and its
// answers come back as it streams them. Where it refuses, the terminal and the answer say why.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { cutText, parseJson } from '../../src/services/dsh/text.ts';
import { type ChatMessage, errorIn, WRITER_HEADER } from '../engine/model.ts';
import { postJson } from '../engine/post.ts';

export interface RealModel {
  readonly url: URL;
  /** Null where the server has only one. */
  readonly name: string | null;
  readonly key: string | null;
}

const CALL_PATH = '/chat/completions';
/** What a server wants as a key although it asks for none ("none", "EMPTY") may well be a word of its answers. */
const MIN_SECRET_LENGTH = 8;
const MAX_REASON_LENGTH = 300;

/** Which setting to look at, by the status of the refusal. */
const SETTINGS_BY_STATUS: Readonly<Record<number, string>> = {
  401: 'MODEL_KEY',
  403: 'MODEL_KEY',
  404: 'MODEL_URL 和 MODEL_NAME',
};

/** A refusal of tools as such, and not of what the conversation holds of them. */
const TOOLS_UNSUPPORTED = /\btools\b|\btool (use|choice|calling)|function.?calling|工具/i;

/** Stands where strict servers want an answer or a thought, and there is none for them. */
const UNFINISHED_ANSWER = '（没有答完。）';
const EMPTY_THOUGHT = '…';

interface Call {
  readonly messages: readonly ChatMessage[];
  readonly tools?: readonly unknown[];
  readonly max_tokens?: number;
}

/**
 * Null where no address is set. Takes the settings out of the environment: every process that is started afterwards
 * would inherit the key.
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
  // Such as the quotation marks of a text from which it was copied.
  if (key && !/^[!-~]+$/.test(key)) throw new Error('MODEL_KEY holds characters that no key has');
  const path = url.pathname.replace(/\/+$/, '');
  url.pathname = path.endsWith(CALL_PATH) ? path : path + CALL_PATH;
  return { url, name, key };
}

export function createPassedOnModel({ url, name, key }: RealModel) {
  const withoutKey = (text: string) =>
    key && key.length >= MIN_SECRET_LENGTH ? text.replaceAll(key, '***') : text;
  // The rest of the address may hold secrets, too.
  const address = `${url.origin}${url.pathname}`;
  const logProblem = (what: string) => console.error(`${address}: ${what}`);
  const writer = encodeURIComponent(`${address} ${name}`);

  /** The answer, or why there is none. */
  async function callServer(call: object, signal: AbortSignal): Promise<Response | Refusal> {
    try {
      const headers = { ...(key && { authorization: `Bearer ${key}` }) };
      const answer = await postJson(url, headers, { ...call, model: name ?? undefined }, signal);
      const isStream = !/json|html/.test(answer.headers.get('content-type') ?? '');
      return answer.ok && isStream ? answer : await refusalOf(answer, withoutKey);
    } catch (error) {
      // Other words than the code may quote the key or the address.
      const { code = 'request failed' } = error as { readonly code?: string };
      return { status: 502, reason: `模型没有回答（请检查 MODEL_URL）：${code}`, retryAfter: null };
    }
  }

  /** An error within an answer may quote the key, too, and the network may cut that in two: so whole lines go on. */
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

  /** Answers one model call, whose own credential stays here. */
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    // A model that thinks would have used up the few tokens of a title before it has written a word.
    const { max_tokens: _, messages, ...rest } = (await json(request)) as Call;
    const completeMessages = withMissingAnswers(messages);
    const hasThought = completeMessages.some(({ thought }) => thought?.writer === writer);
    let call = { ...rest, messages: completeMessages.map(createMessageFormatter(writer, hasThought)) };
    const callAbort = new AbortController();
    response.on('close', () => callAbort.abort());
    let answer = await callServer(call, callAbort.signal);
    // Some servers want thoughts even in answers that others wrote, and some take none back.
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
      [WRITER_HEADER]: writer,
    });
    // Where either side breaks off, so does the other.
    await pipeline(streamLines(answer), response).catch(() => {});
  };
}

/** Many servers want an answer between two questions, and one after what a tool has found. */
function withMissingAnswers(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.flatMap((message, index) => {
    const isUnanswered = ['user', 'tool'].includes(messages[index - 1]?.role ?? '');
    return message.role === 'user' && isUnanswered
      ? [{ role: 'assistant', content: UNFINISHED_ANSWER }, message]
      : [message];
  });
}

const createMessageFormatter =
  (reader: string, shouldIncludeThoughts: boolean) =>
  ({ thought, ...message }: ChatMessage) =>
    shouldIncludeThoughts && message.role === 'assistant'
      ? { ...message, reasoning_content: (thought?.writer === reader && thought.text) || EMPTY_THOUGHT }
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
  const words = errorIn(parseJson(text))?.message ?? (isPage || answer.ok ? '' : text);
  // Redirects aren't followed, and some servers answer wrong addresses with 200 and a page.
  const setting = status < 400 ? 'MODEL_URL' : SETTINGS_BY_STATUS[status];
  const about = setting ? `${status}，请检查 ${setting}` : String(status);
  return {
    // With 401 the host would take it that its own credential was refused.
    status: answer.ok ? 502 : status === 401 ? 403 : status,
    reason: `模型没有回答（${about}）：${cutText(withoutKey(words), MAX_REASON_LENGTH) || statusText}`,
    retryAfter: headers.get('retry-after'),
  };
}
