// Calls a model through the chat completions API and reads the answer as a stream.
import { isFilled, isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { createLineSplitter } from '../../host/dsh/sidecarProcess.ts';
import { postJson } from './post.ts';
import type { ModelRoute } from './profile.ts';
import { createThoughtSplitter } from './thoughtTags.ts';

export interface ToolCallRequest {
  readonly id: string;
  readonly name: string;
  /** JSON text, as the model wrote it. */
  readonly arguments: string;
}

/** The response header that names the model. If this header is missing, the model never gets its thoughts back. */
export const MODEL_NAME_HEADER = 'x-written-by';

/**
 * What a model wrote while it was thinking. `realModel.ts` sends these thoughts back only to the model that wrote
 * them.
 */
export interface Thought {
  readonly writer: string;
  readonly text: string;
}

export interface ChatMessage {
  readonly role: 'system' | 'user' | 'assistant' | 'tool';
  /** Null if the model wrote no text and only called tools. */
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
  /** How long the provider asks to wait before the next attempt. */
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
  return readAnswer(response.body, response.headers.get(MODEL_NAME_HEADER), onDelta);
}

/**
 * Returns the error in a server's response, or null. Servers write errors as an object, as a string, or as fields at
 * the top level.
 */
export function errorIn(body: unknown): { readonly code: string; readonly message: string } | null {
  if (!isRecord(body)) return null;
  const error = isRecord(body.error) ? body.error : body;
  const message = [error.message, error.error, error.detail].find(isFilled);
  return message === undefined ? null : { code: textOrEmpty(error.code), message };
}

/** Converts a `retry-after` header, which contains either seconds or a date. */
function retryAfterMs(retryAfter: string | null): number {
  if (retryAfter === null) return 0;
  const seconds = Number(retryAfter);
  return Math.max(0, Number.isNaN(seconds) ? Date.parse(retryAfter) - Date.now() || 0 : seconds * 1000);
}

interface Choice {
  readonly delta?: {
    /** Some servers send a list of parts instead of a string. Parts without a text contain thoughts. */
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

/**
 * Notes for incomplete answers, by `finish_reason`. The note becomes part of the answer. So the user sees it, and so
 * does the model when it is asked to continue.
 */
const NOTES_BY_FINISH_REASON: Readonly<Record<string, string>> = {
  length: '（模型写到了篇幅上限，后面的没有写出来。）',
  content_filter: '（模型的内容审查拦下了后面的回答。）',
};

const createStreamError = () => new ModelError('stream_broken', 'model answer broke off', true);

/** Reads the model's answer from the stream. Accepts the different forms in which servers send it. */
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
    // Chunks that only contain token counts have no choices.
    const { delta, finish_reason } = (chunk.choices as readonly Choice[] | undefined)?.[0] ?? {};
    if (finish_reason) finishReason = finish_reason;
    reasoning += delta?.reasoning_content ?? '';
    const thought = delta?.reasoning_content || delta?.reasoning;
    if (thought) emitThought(thought);
    const content = delta?.content ?? '';
    const piece = typeof content === 'string' ? content : content.map((part) => part.text ?? '').join('');
    if (piece) splitter.push(piece);
    for (const part of delta?.tool_calls ?? []) {
      // Finds the tool call to which this piece belongs. Servers differ: the index may be missing or always 0, and the
      // id may be missing or different in each piece.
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
  const lineSplitter = createLineSplitter();
  const dataLinesIn = (lines: readonly string[]) =>
    lines
      .filter((line) => line.startsWith('data:'))
      .map((line) => line.slice('data:'.length).trim())
      .filter(Boolean);
  try {
    for await (const bytes of body) yield* dataLinesIn(lineSplitter.push(Buffer.from(bytes)));
  } catch (error) {
    throw (error as Error).name === 'AbortError' ? error : createStreamError();
  }
  yield* dataLinesIn(lineSplitter.end());
}
