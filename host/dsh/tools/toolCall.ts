// What all tools of the host do alike with a call: read it, answer one that is repeated, let overlapping ones share
// their work, and keep the text for the model behind a marker.
import { replaceMarkersByNames } from '../../../src/services/dsh/resourceMarker.ts';
import { isRecord, parseJson, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { buildErrorBody } from '../../common/loopbackServer.ts';
import { idKey } from './idKey.ts';
import type { MarkerTokenEntry, MarkerTokenStore } from './markerTokenStore.ts';
import type { ToolEndpointOutcome } from './toolServices.ts';

export interface ToolCall {
  readonly toolId: string;
  readonly sessionId: string;
  /** Names the call within its session; a repeated call has the same one. */
  readonly requestId: string;
  /** The engine's name for the call, which may be empty. */
  readonly callId: string;
  /** The whole body, for what only this tool reads. */
  readonly input: Readonly<Record<string, unknown>>;
}

/** For documents and the user's eyes: there, a file's name stands where the model quotes the file's marker. */
export function withFileNames<Call extends Pick<ToolCall, 'input'>>(call: Call): Call {
  const nameFiles = (_key: string, value: unknown) =>
    typeof value === 'string' ? replaceMarkersByNames(value) : value;
  return { ...call, input: JSON.parse(JSON.stringify(call.input), nameFiles) };
}

interface ToolCallRules {
  /** Where only one tool's calls count. */
  readonly toolId?: string;
  readonly maxRequestIdLength: number;
}

/** Null for a body that is no call, or is meant for another tool. */
export function readToolCall(body: string, rules: ToolCallRules): ToolCall | null {
  const input = parseJson(body);
  return isRecord(input) ? toolCallOf(input, rules) : null;
}

/** The same for a body that is read already. */
export function toolCallOf(
  input: Readonly<Record<string, unknown>>,
  { toolId, maxRequestIdLength }: ToolCallRules,
): ToolCall | null {
  const call: ToolCall = {
    toolId: textOrEmpty(input.toolId),
    sessionId: textOrEmpty(input.sessionId),
    requestId: textOrEmpty(input.requestId),
    callId: textOrEmpty(input.callId),
    input,
  };
  const { length } = call.requestId;
  if (call.sessionId === '' || length === 0 || length > maxRequestIdLength) return null;
  return toolId === undefined || call.toolId === toolId ? call : null;
}

/** What the engine gets for an entry. */
export type AnswerOf<Entry> = (entry: Entry) => object;

export const markerAnswer: AnswerOf<MarkerTokenEntry> = ({ marker }) => ({ status: 'ok', marker });

/** The answer that the call got before; null for a new call. */
export function storedAnswer<Entry extends MarkerTokenEntry>(
  store: Pick<MarkerTokenStore<Entry>, 'find'>,
  { sessionId, requestId }: Pick<ToolCall, 'sessionId' | 'requestId'>,
  answerOf: AnswerOf<Entry> = markerAnswer,
): ToolEndpointOutcome | null {
  const entry = store.find(sessionId, requestId);
  return entry && answerCall(answerOf(entry));
}

/** What the model reads of a text that `registerAnswer` refuses: the user would take the answer for complete. */
export const NO_ROOM_FOR_TEXT =
  '本轮回答能读取的内容已满，这次没有读到，再试也读不到。请按已读到的内容作答，并告诉用户哪些文件没有读到';

/** Null when the store refuses the entry: its marker would lead to nothing. */
export function registerAnswer<Entry extends MarkerTokenEntry>(
  store: Pick<MarkerTokenStore<Entry>, 'register'>,
  entry: Entry,
  answerOf: AnswerOf<Entry> = markerAnswer,
): ToolEndpointOutcome | null {
  return store.register(entry) ? answerCall(answerOf(entry)) : null;
}

export function answerCall(answer: object): ToolEndpointOutcome {
  return { status: 200, body: JSON.stringify(answer) };
}

export function refuseCall(status: number, code: string, message?: string): ToolEndpointOutcome {
  return { status, body: buildErrorBody(code, message) };
}

interface SharedRun {
  readonly outcome: Promise<ToolEndpointOutcome>;
  readonly audience: Audience;
}

interface Audience {
  readonly callers: (() => boolean)[];
  /** Set once the work was told that nobody waits: it may be giving up. */
  isGone: boolean;
}

const runByCall = new Map<string, SharedRun>();

/**
 * Overlapping calls of one tool with one session and request id get the answer of one `run`. It learns from `allGone`
 * that nobody waits for the answer any more, and should then give up: a call that comes later begins anew.
 */
export function joinCall(
  { toolId, sessionId, requestId }: Pick<ToolCall, 'toolId' | 'sessionId' | 'requestId'>,
  isAbandoned: (() => boolean) | undefined,
  run: (isAbandonedByAll: () => boolean) => Promise<ToolEndpointOutcome>,
): Promise<ToolEndpointOutcome> {
  const key = idKey(toolId, sessionId, requestId);
  const isCallerGone = isAbandoned ?? (() => false);
  const running = runByCall.get(key);
  if (running && !running.audience.isGone) {
    running.audience.callers.push(isCallerGone);
    return running.outcome;
  }
  const audience: Audience = { callers: [isCallerGone], isGone: false };
  const isAbandonedByAll = () => {
    audience.isGone ||= audience.callers.every((isGone) => isGone());
    return audience.isGone;
  };
  const outcome = run(isAbandonedByAll).finally(() => {
    if (runByCall.get(key)?.outcome === outcome) runByCall.delete(key);
  });
  runByCall.set(key, { outcome, audience });
  return outcome;
}
