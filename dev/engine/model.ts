// One streamed call of the model provider, as chat completions.
import type { ModelRoute } from './profile.ts';

export interface ToolCallRequest {
  readonly id: string;
  readonly name: string;
  /** JSON text, as the model wrote it. */
  readonly arguments: string;
}

export interface ChatMessage {
  readonly role: 'system' | 'user' | 'assistant' | 'tool';
  readonly content: string;
  readonly tool_call_id?: string;
  readonly tool_calls?: readonly {
    readonly id: string;
    readonly type: 'function';
    readonly function: { readonly name: string; readonly arguments: string };
  }[];
}

export interface ModelAnswer {
  readonly text: string;
  readonly toolCalls: readonly ToolCallRequest[];
}

export type ModelDelta = { readonly type: 'text-delta' | 'reasoning-delta'; readonly text: string };

export class ModelError extends Error {
  readonly code: string;
  readonly retryable: boolean;

  constructor(code: string, message: string, retryable: boolean) {
    super(message);
    this.code = code;
    this.retryable = retryable;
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
  const response = await fetch(route.url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${route.apiKey}` },
    body: JSON.stringify({ model: route.model, stream: true, ...request }),
    signal,
  }).catch((error) => {
    throw signal.aborted ? error : new ModelError('network', 'model provider unreachable', true);
  });
  if (!response.ok || !response.body) {
    const detail = (await response.text()).slice(0, 300);
    const retryable = response.status === 429 || response.status >= 500;
    throw new ModelError(
      `http_${response.status}`,
      `model provider answered ${response.status}: ${detail}`,
      retryable,
    );
  }
  return readAnswer(response.body, onDelta);
}

async function readAnswer(
  body: AsyncIterable<Uint8Array>,
  onDelta: (delta: ModelDelta) => void,
): Promise<ModelAnswer> {
  let text = '';
  let finished = false;
  const calls: { id: string; name: string; arguments: string }[] = [];
  for await (const chunk of serverSentData(body)) {
    if (chunk === '[DONE]') finished = true;
    else {
      const delta = JSON.parse(chunk).choices?.[0]?.delta ?? {};
      if (delta.reasoning_content) onDelta({ type: 'reasoning-delta', text: delta.reasoning_content });
      if (delta.content) {
        text += delta.content;
        onDelta({ type: 'text-delta', text: delta.content });
      }
      for (const part of delta.tool_calls ?? []) {
        calls[part.index] ??= { id: '', name: '', arguments: '' };
        const call = calls[part.index];
        call.id ||= part.id ?? '';
        call.name += part.function?.name ?? '';
        call.arguments += part.function?.arguments ?? '';
      }
    }
  }
  if (!finished) throw new ModelError('stream_broken', 'model answer broke off', true);
  return { text, toolCalls: calls };
}

async function* serverSentData(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  try {
    for await (const bytes of body) {
      const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n');
      rest = lines.pop() as string;
      for (const line of lines) if (line.startsWith('data:')) yield line.slice('data:'.length).trim();
    }
  } catch (error) {
    throw (error as Error).name === 'AbortError'
      ? error
      : new ModelError('stream_broken', 'model answer broke off', true);
  }
}
