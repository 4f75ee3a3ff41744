// The steps that the host's tools have in common: reading a call, answering a repeated call again, letting overlapping
// calls share one run, and storing the text for the model.
import { replaceMarkersByNames } from '#shared/resourceMarker.ts';
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { buildErrorBody } from '../../common/loopbackServer.ts';
import { idKey } from './idKey.ts';
import type { MarkerTokenEntry, MarkerTokenStore } from './markerTokenStore.ts';
import type { ToolEndpointOutcome } from './toolServices.ts';

export interface ToolCall {
  readonly toolId: string;
  readonly sessionId: string;
  /**
   * Identifies the request within its session. If a request is repeated with the same id, it can get the same answer.
   */
  readonly requestId: string;
  /** The engine's id for the call. May be empty. */
  readonly callId: string;
  /** The whole request body. Each tool reads its own fields from it. */
  readonly input: Readonly<Record<string, unknown>>;
}

/** Replaces the markers of files by the files' names. Use this for text that the user will read. */
export function replaceMarkersInCall<Call extends Pick<ToolCall, 'input'>>(call: Call): Call {
  const nameFiles = (_key: string, value: unknown) =>
    typeof value === 'string' ? replaceMarkersByNames(value) : value;
  return { ...call, input: JSON.parse(JSON.stringify(call.input), nameFiles) };
}

interface ToolCallRules {
  /** If set, calls of other tools are refused. */
  readonly toolId?: string;
  readonly maxRequestIdLength: number;
}

/** Returns null if the body isn't a valid call, or is a call of another tool than `rules.toolId`. */
export function readToolCall(body: string, rules: ToolCallRules): ToolCall | null {
  const input = parseJson(body);
  return isRecord(input) ? toolCallOf(input, rules) : null;
}

/** Like `readToolCall`, for a body that is already parsed. */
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

/** Builds the engine's answer from a stored entry. */
export type BuildAnswer<Entry> = (entry: Entry) => object;

export const markerAnswer: BuildAnswer<MarkerTokenEntry> = ({ marker }) => ({ status: 'ok', marker });

/** Returns the stored answer of a repeated call. Null if no answer is stored for this call. */
export function storedAnswer<Entry extends MarkerTokenEntry>(
  store: Pick<MarkerTokenStore<Entry>, 'find'>,
  { sessionId, requestId }: Pick<ToolCall, 'sessionId' | 'requestId'>,
  answerOf: BuildAnswer<Entry> = markerAnswer,
): ToolEndpointOutcome | null {
  const entry = store.find(sessionId, requestId);
  return entry && answerCall(answerOf(entry));
}

/**
 * The error message if `registerAnswer` can't store a text. The model must tell the user which files are missing.
 * Otherwise he would think that the answer is complete.
 */
export const NO_ROOM_FOR_TEXT =
  '本轮回答能读取的内容已满，这次没有读到，再试也读不到。请按已读到的内容作答，并告诉用户哪些文件没有读到';

/**
 * Stores the entry and returns the engine's answer. Null if the store refuses the entry: a marker without a stored text
 * would be useless.
 */
export function registerAnswer<Entry extends MarkerTokenEntry>(
  store: Pick<MarkerTokenStore<Entry>, 'register'>,
  entry: Entry,
  answerOf: BuildAnswer<Entry> = markerAnswer,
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
  /**
   * True once the run knows that no caller waits any more. The run may then be stopping, so new calls must not join it.
   */
  isGone: boolean;
}

const runByCall = new Map<string, SharedRun>();

/**
 * Calls `run`. If a call with the same tool, session and request id is still running, returns its result instead. `run`
 * can ask `isAbandonedByAll` whether all callers have hung up, and should then stop. A later call starts a new run.
 */
export function runOrJoinCall(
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
