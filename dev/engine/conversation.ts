// Builds the list of messages for the model from the events of a session. Corrects what strict providers would refuse,
// such as invalid tool calls that a model has written.
import { randomUUID } from 'node:crypto';
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import type { ChatMessage, ModelAnswer, ToolCallRequest } from './model.ts';
import type { Session } from './sessions.ts';

export function conversationOf(session: Session, systemPrompt: string): ChatMessage[] {
  const messages: ChatMessage[] = [{ role: 'system', content: systemPrompt }];
  const results = resultsOf(session);
  for (const { type, data } of session.events) {
    if (type === 'user/message') messages.push({ role: 'user', content: joinText(data.content) });
    if (type !== 'assistant/message') continue;
    const message = data.message as Pick<ModelAnswer, 'toolCalls' | 'thought'> & {
      readonly content: unknown;
    };
    // Leaves out tool calls without a result, because providers refuse them. A call has no result if the engine was
    // killed or the turn was cancelled.
    const calls = message.toolCalls.filter(({ id }) => results.has(id));
    const content = joinText(message.content) || null;
    const { thought } = message;
    if (calls.length > 0)
      messages.push({ role: 'assistant', content, tool_calls: calls.map(toValidCall), thought });
    else if (content) messages.push({ role: 'assistant', content, thought });
    // The results follow directly after their calls, even if a tool finished only after the end of the turn.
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

/**
 * Replaces invalid names and arguments, which models sometimes write. Providers refuse conversations that contain them.
 */
function toValidCall(call: ToolCallRequest) {
  const name = call.name.replace(/[^\w-]/g, '_').slice(0, 64) || 'unknown';
  return {
    id: call.id,
    type: 'function' as const,
    function: { name, arguments: JSON.stringify(argumentsOf(call) ?? {}) },
  };
}

/**
 * Parses the arguments that the model wrote. Null if they aren't a JSON object. Missing arguments count as an empty
 * object.
 */
export function argumentsOf(call: ToolCallRequest): Readonly<Record<string, unknown>> | null {
  const args = parseJson(call.arguments || '{}');
  return isRecord(args) ? args : null;
}

function joinText(content: unknown): string {
  return (content as readonly { readonly text?: string }[]).map(({ text }) => text ?? '').join('');
}

/**
 * Replaces missing and repeated ids of tool calls. Some servers send no ids or reuse them, but the host needs ids that
 * are unique in the session.
 */
export function withUniqueIds(session: Session, calls: readonly ToolCallRequest[]): ToolCallRequest[] {
  const earlierCalls = session.events.filter(({ type }) => type === 'tool/call');
  const usedIds = new Set(['', ...earlierCalls.map(({ data }) => data.callId)]);
  return calls.map((call) => {
    const id = usedIds.has(call.id) ? randomUUID() : call.id;
    usedIds.add(id);
    return { ...call, id };
  });
}
