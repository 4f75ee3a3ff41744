// The conversation as the model reads it, in a form that strict providers take, whatever a model has written before.
import { randomUUID } from 'node:crypto';
import { isRecord, parseJson } from '../../src/services/dsh/text.ts';
import type { ChatMessage, ModelAnswer, ToolCallRequest } from './model.ts';
import type { Session } from './sessions.ts';

/** Rebuilt from the durable events. */
export function conversationOf(session: Session, systemPrompt: string): ChatMessage[] {
  const messages: ChatMessage[] = [{ role: 'system', content: systemPrompt }];
  const results = resultsOf(session);
  for (const { type, data } of session.events) {
    if (type === 'user/message') messages.push({ role: 'user', content: joinText(data.content) });
    if (type !== 'assistant/message') continue;
    const message = data.message as Pick<ModelAnswer, 'toolCalls' | 'thought'> & {
      readonly content: unknown;
    };
    // A call that a kill or cancel cut off has no result, and providers refuse such a conversation.
    const calls = message.toolCalls.filter(({ id }) => results.has(id));
    const content = joinText(message.content) || null;
    const { thought } = message;
    if (calls.length > 0)
      messages.push({ role: 'assistant', content, tool_calls: calls.map(toValidCall), thought });
    else if (content) messages.push({ role: 'assistant', content, thought });
    // Right behind their calls, although one may have ended after its turn.
    for (const { id } of calls)
      messages.push({ role: 'tool', tool_call_id: id, content: results.get(id) as string });
  }
  return messages;
}

function resultsOf({ events }: Session): Map<string, string> {
  const results = events.filter(({ type }) => type === 'tool/result');
  return new Map(
    results.map(({ data }) => {
      const { content } = data.message as { content: readonly { result: string }[] };
      return [String(data.callId), content[0].result];
    }),
  );
}

/** Providers refuse a conversation with a name or arguments that no tool can have, even if a model wrote them. */
function toValidCall(call: ToolCallRequest) {
  const name = call.name.replace(/[^\w-]/g, '_').slice(0, 64) || 'unknown';
  return {
    id: call.id,
    type: 'function' as const,
    function: { name, arguments: JSON.stringify(argumentsOf(call) ?? {}) },
  };
}

/** Null where the model wrote no JSON object. Nothing at all stands for an empty one. */
export function argumentsOf(call: ToolCallRequest): Readonly<Record<string, unknown>> | null {
  const args = parseJson(call.arguments || '{}');
  return isRecord(args) ? args : null;
}

function joinText(content: unknown): string {
  return (content as readonly { readonly text?: string }[]).map(({ text }) => text ?? '').join('');
}

/** Some servers give no ids, or the same in every answer; but the host knows a call by its id in the whole session. */
export function withUniqueIds(session: Session, calls: readonly ToolCallRequest[]): ToolCallRequest[] {
  const earlier = session.events.filter(({ type }) => type === 'tool/call');
  const usedIds = new Set(['', ...earlier.map(({ data }) => data.callId)]);
  return calls.map((call) => {
    const id = usedIds.has(call.id) ? randomUUID() : call.id;
    usedIds.add(id);
    return { ...call, id };
  });
}
