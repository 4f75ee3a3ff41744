// One streamed call of the model provider, as chat completions.
import { createLineSplitter } from '../../host/dsh/sidecarProcess.ts';
import { isFilled, isRecord, parseJson, textOrEmpty } from '../../src/services/dsh/text.ts';
import { postJson } from './post.ts';
import type { ModelRoute } from './profile.ts';
import { createThoughtSplitter } from './thoughtTags.ts';

export interface ToolCallRequest {
  readonly id: string;
  readonly name: string;
  /** JSON text, as the model wrote it. */
  readonly arguments: string;
}

/** In an answer's head: which model wrote it, where that one may want to read its thoughts again. */
export const WRITER_HEADER = 'x-written-by';

/** Whoever passes messages on gives it back to its writer only. */
export interface Thought {
  readonly writer: string;
  readonly text: string;
}

export interface ChatMessage {
  readonly role: 'system' | 'user' | 'assistant' | 'tool';
  /** Null where the model said nothing and called tools only. */
  readonly content: string | null;
  readonly tool_call_id?: string;
  readonly tool_calls?: readonly {
    readonly id: string;
    readonly type: 'function';
    readonly function: { readonly name: string; readonly arguments: string };
  }[];
  readonly thought?: Thought;
}

export interface ModelAnswer {
  readonly text: string;
  readonly toolCalls: readonly ToolCallRequest[];
  readonly thought?: Thought;
}

export type ModelDelta = { readonly type: 'text-delta' | 'reasoning-delta'; readonly text: string };

export class ModelError extends Error {
  readonly code: string;
  readonly isRetryable: boolean;
  /** For how long the provider wants to be left alone. */
  readonly retryDelayMs: number;

  constructor(code: string, message: string, isRetryable: boolean, retryDelayMs = 0) {
    super(message);
    this.code = code;
    this.isRetryable = isRetryable;
    this.retryDelayMs = retryDelayMs;
  }
}

export async function callModel(
  route: ModelRoute,
  request: {
    readonly messages: readonly ChatMessage[];
    readonly tools?: readonly unknown[];
    readonly max_tokens?: number;
  },
  onDelta: (delta: ModelDelta) => void,
  signal: AbortSignal,
): Promise<ModelAnswer> {
  const response = await postJson(
    new URL(route.url),
    { authorization: `Bearer ${route.apiKey}` },
    { model: route.model, stream: true, ...request },
    signal,
  ).catch((error) => {
    throw signal.aborted ? error : new ModelError('network', 'model provider unreachable', true);
  });
  if (!response.ok || !response.body) {
    const { status, headers } = response;
    const detail = await response.text();
    const errorDetail = errorIn(parseJson(detail));
    throw new ModelError(
      errorDetail?.code || `http_${status}`,
      errorDetail?.message ?? `model provider answered ${status}: ${detail.slice(0, 300)}`,
      status === 429 || status >= 500,
      retryAfterMs(headers.get('retry-after')),
    );
  }
  return readAnswer(response.body, response.headers.get(WRITER_HEADER), onDelta);
}

/** How servers tell of an error: as an object or a text, and some with its members on the top level. */
export function errorIn(body: unknown): { readonly code: string; readonly message: string } | null {
  if (!isRecord(body)) return null;
  const error = isRecord(body.error) ? body.error : body;
  const message = [error.message, error.error, error.detail].find(isFilled);
  return message === undefined ? null : { code: textOrEmpty(error.code), message };
}

/** From seconds or a date. */
function retryAfterMs(retryAfter: string | null): number {
  if (retryAfter === null) return 0;
  const seconds = Number(retryAfter);
  return Math.max(0, Number.isNaN(seconds) ? Date.parse(retryAfter) - Date.now() || 0 : seconds * 1000);
}

interface Choice {
  readonly delta?: {
    /** Some write it in parts, of which those without a text are thoughts. */
    readonly content?: string | readonly { readonly text?: string }[] | null;
    readonly reasoning_content?: string | null;
    readonly reasoning?: string | null;
    readonly tool_calls?: readonly {
      readonly index?: number;
      readonly id?: string | null;
      readonly function?: { readonly name?: string | null; readonly arguments?: string | null };
    }[];
  } | null;
  readonly finish_reason?: string | null;
}

/** An answer that ends like this isn't whole, and says so itself: then the model knows it too when it is to go on. */
const NOTES_BY_FINISH_REASON: Readonly<Record<string, string>> = {
  length: '（模型写到了篇幅上限，后面的没有写出来。）',
  content_filter: '（模型的内容审查拦下了后面的回答。）',
};

const createStreamError = () => new ModelError('stream_broken', 'model answer broke off', true);

/** Bears what differs from server to server. */
async function readAnswer(
  body: AsyncIterable<Uint8Array>,
  writer: string | null,
  onDelta: (delta: ModelDelta) => void,
): Promise<ModelAnswer> {
  let text = '';
  let reasoning = '';
  let finishReason: string | null = null;
  const addText = (piece: string) => {
    text += piece;
    onDelta({ type: 'text-delta', text: piece });
  };
  const emitThought = (piece: string) => onDelta({ type: 'reasoning-delta', text: piece });
  const splitter = createThoughtSplitter(emitThought, addText);
  const calls: { index?: number; id: string; name: string; arguments: string }[] = [];
  for await (const data of readEventData(body)) {
    if (data === '[DONE]') {
      finishReason ??= data;
      continue;
    }
    const chunk = parseJson(data);
    if (!isRecord(chunk)) throw createStreamError();
    const error = errorIn(chunk);
    if (error) throw new ModelError(error.code || 'stream_error', `模型没有答完：${error.message}`, true);
    // Counts of tokens come without a choice.
    const { delta, finish_reason } = (chunk.choices as readonly Choice[] | undefined)?.[0] ?? {};
    if (finish_reason) finishReason = finish_reason;
    reasoning += delta?.reasoning_content ?? '';
    const thought = delta?.reasoning_content || delta?.reasoning;
    if (thought) emitThought(thought);
    const content = delta?.content ?? '';
    const piece = typeof content === 'string' ? content : content.map((part) => part.text ?? '').join('');
    if (piece) splitter.push(piece);
    for (const part of delta?.tool_calls ?? []) {
      // Not every server numbers them, some number all of them 0, and some give no ids, or each piece another one.
      const name = part.function?.name ?? '';
      const sameIndexCalls = calls.filter(({ index }) => index === part.index);
      let call =
        sameIndexCalls.find(({ id }) => part.id && id === part.id) ??
        (name ? undefined : sameIndexCalls.at(-1));
      if (!call) {
        call = { index: part.index, id: part.id ?? '', name: '', arguments: '' };
        calls.push(call);
      }
      call.name ||= name;
      call.arguments += part.function?.arguments ?? '';
    }
  }
  if (!finishReason) throw createStreamError();
  splitter.end();
  if (NOTES_BY_FINISH_REASON[finishReason])
    addText(`${text && '\n\n'}${NOTES_BY_FINISH_REASON[finishReason]}`);
  return { text, toolCalls: calls, thought: writer && reasoning ? { writer, text: reasoning } : undefined };
}

async function* readEventData(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const lines = createLineSplitter();
  const dataLinesIn = (some: readonly string[]) =>
    some
      .filter((line) => line.startsWith('data:'))
      .map((line) => line.slice('data:'.length).trim())
      .filter(Boolean);
  try {
    for await (const bytes of body) yield* dataLinesIn(lines.push(Buffer.from(bytes)));
  } catch (error) {
    throw (error as Error).name === 'AbortError' ? error : createStreamError();
  }
  yield* dataLinesIn(lines.end());
}
