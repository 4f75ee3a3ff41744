// Runs the turns of a session. In a turn, the model gets the conversation, the engine runs the tools that the model
// calls, and the model gets their results. The turn ends when the model answers without calling a tool.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { EngineTool, PendingToolCall } from '../../dsh-tools/types.ts';
import {
  ENGINE_ASK_USER_TOOL,
  ENGINE_PRESENT_TOOL,
  ENGINE_TITLE_PROMPT,
} from '../../host/dsh/engineProfile/enginePackages.ts';
import { argumentsOf, conversationOf, withUniqueIds } from './conversation.ts';
import { type ChatMessage, callModel, type ModelAnswer, ModelError, type ToolCallRequest } from './model.ts';
import { fileTools, presentTool, questionTool, WRITING_TOOLS } from './nativeTools.ts';
import { type EngineProfile, hasFileTools, type ModelRoute } from './profile.ts';
import type { DecisionRequests } from './requests.ts';
import type { Prompt, Session } from './sessions.ts';

/**
 * At most this many answers of the model in one turn. A model may need many, for example to read all files of a case
 * one by one.
 */
const MAX_STEPS = 500;
/**
 * Retries come on top of the first attempt, so a step calls the model at most three times.
 */
const MAX_RETRIES = 2;
/**
 * The shortest wait before a retry; a longer one that the provider asks for takes precedence.
 */
const RETRY_DELAY_MS = 200;
/** If the provider asks to wait longer than this before the next attempt, the turn fails at once. */
const MAX_PAUSE_MS = 60_000;

export interface AgentLoopDeps {
  readonly profile: EngineProfile;
  readonly requests: DecisionRequests;
}

/** Runs the session's waiting prompts one after the other. Does nothing if an earlier call is still running them. */
export async function runQueue(session: Session, deps: AgentLoopDeps): Promise<void> {
  // `turnAbort` serves both to cancel the turn and to mark the queue as running. Between clearing
  // it and setting it for the next prompt there is no `await`, so a second call can't slip in and
  // run two turns at once.
  if (session.turnAbort) return;
  for (let prompt = session.queue.shift(); prompt; prompt = session.queue.shift()) {
    // Each prompt gets a controller of its own, so cancelling one turn leaves the waiting prompts
    // alone.
    session.turnAbort = new AbortController();
    await runTurn(session, prompt, deps, session.turnAbort.signal);
    session.turnAbort = null;
  }
}

async function runTurn(
  session: Session,
  prompt: Prompt,
  deps: AgentLoopDeps,
  signal: AbortSignal,
): Promise<void> {
  // Counted before this turn's own start is recorded: with two starts among the events, this is
  // turn 3.
  const turn = session.events.filter(({ type }) => type === 'turn/start').length + 1;
  session.record('turn/start', { turn });
  session.record('user/message', {
    id: randomUUID(),
    requestId: prompt.requestId,
    source: { kind: 'user' },
    content: [{ type: 'text', text: prompt.text }],
  });
  let reason: unknown = { kind: 'completed' };
  try {
    await runSteps(session, turn, deps, signal);
  } catch (error) {
    // The signal is checked first, because a cancellation also arrives as a thrown error and would
    // otherwise be reported as a failure.
    reason = signal.aborted ? { kind: 'cancelled' } : { kind: 'error', error: failureOf(error) };
  }
  // Errors from the steps are caught above, so a completed, a cancelled and a failed turn are all
  // closed here.
  session.record('turn/end', { turn, reason });
  // Not awaited, so the next prompt doesn't wait for the title. A first turn that failed still
  // gets one, a cancelled one doesn't.
  if (turn === 1 && !signal.aborted) void generateTitle(session, prompt, deps.profile);
}

const failureOf = (error: unknown) => ({
  code: error instanceof ModelError ? error.code : 'internal',
  message: (error as Error).message,
});

async function runSteps(
  session: Session,
  turn: number,
  deps: AgentLoopDeps,
  signal: AbortSignal,
): Promise<void> {
  const tools = toolsOf(session, turn, deps);
  // Read once per turn: a model chosen while the turn runs takes effect with the next turn.
  const chosenModel = session.model;
  const route = chosenModel
    ? deps.profile.providerRoute(chosenModel.provider, chosenModel.model)
    : deps.profile.modelRoute('agent-default-model');
  if (!route) throw new ModelError('no_provider', 'no model provider configured', false);
  for (let step = 1; step <= MAX_STEPS; step += 1) {
    session.record('step/start', { turn, step });
    const answer = await askModel(session, { turn, step, route, tools }, deps, signal);
    // Recorded before the tools run, so that their results follow the calls they belong to in the
    // session's events.
    session.record('assistant/message', {
      turn,
      step,
      message: {
        role: 'assistant',
        content: answer.text === '' ? [] : [{ type: 'text', text: answer.text }],
        toolCalls: answer.toolCalls,
        thought: answer.thought,
      },
    });
    // Failing tools don't reject here, since `runTool` turns their errors into results. A
    // cancellation does, and ends the turn.
    await runTools(answer.toolCalls, (call) => runTool(session, call, tools, deps, signal));
    session.record('step/end', { turn, step });
    // Checked after 'step/end', so the last step is closed as well.
    if (answer.toolCalls.length === 0) return;
  }
  // Reached when 500 answers in a row have called tools. `failureOf` gives this error the code
  // 'internal'.
  throw new Error('too many steps');
}

interface Step {
  readonly turn: number;
  readonly step: number;
  readonly route: ModelRoute;
  readonly tools: readonly EngineTool[];
}

/** Returns the model's next answer. Repeats the call after a temporary failure, at most `MAX_RETRIES` times. */
async function askModel(
  session: Session,
  { turn, step, route, tools }: Step,
  { profile }: AgentLoopDeps,
  signal: AbortSignal,
): Promise<ModelAnswer> {
  // `retry` is the number of the retry that would come next. The failures at 1 and 2 are followed
  // by another attempt; the one at 3 is thrown.
  for (let retry = 1; ; retry += 1) {
    const attemptId = randomUUID();
    const stream: unknown[] = [];
    // The same array that the chunks are pushed to, so a reader of `liveStream` sees the attempt
    // grow.
    session.liveStream = stream;
    try {
      const request = {
        messages: conversationOf(session, profile.systemPrompt),
        tools: tools.map(({ name, description, parameters }) => ({
          type: 'function',
          function: { name, description, parameters },
        })),
      };
      const answer = await callModel(
        route,
        request,
        (chunk) => {
          const entry = { type: 'chunk', time: Date.now(), chunk };
          stream.push(entry);
          session.sendFrame({ ...entry, attemptId, id: randomUUID() });
        },
        signal,
      );
      session.record('assistant/attempt', { turn, step, attemptId, stream });
      return { ...answer, toolCalls: withUniqueIds(session, answer.toolCalls) };
    } catch (error) {
      const failure = failureOf(error);
      const finish = { type: 'finish', reason: { kind: 'error', failure } };
      // A failed attempt is recorded too, with the chunks that had arrived and a closing 'finish'
      // chunk that holds the error.
      session.record('assistant/attempt', {
        turn,
        step,
        attemptId,
        stream: [...stream, { type: 'chunk', time: Date.now(), chunk: finish }],
      });
      const isTemporary =
        error instanceof ModelError && error.isRetryable && error.retryDelayMs <= MAX_PAUSE_MS;
      if (signal.aborted || !isTemporary || retry > MAX_RETRIES) throw error;
      // A requested 50 ms becomes 200 and 5000 stays 5000; more than 60000 was already thrown
      // above.
      const delayMs = Math.max(error.retryDelayMs, RETRY_DELAY_MS);
      session.record('llm/retry', { mode: 'normal', retry, maxRetries: MAX_RETRIES, delayMs });
      // The signal makes the pause reject on cancellation, so a stopped turn doesn't sit out the
      // delay.
      await pause(delayMs, undefined, { signal });
    } finally {
      // Also runs when an attempt fails, but after the pause, so the failed stream remains visible
      // until the next attempt.
      session.liveStream = null;
    }
  }
}

/**
 * `runTool` takes the first tool of a matching name, so the engine's own tools win over a plugin's
 * tool of the same name.
 */
function toolsOf(session: Session, turn: number, { profile, requests }: AgentLoopDeps): EngineTool[] {
  return [
    questionTool(requests),
    presentTool(session, () => turn),
    ...(hasFileTools(profile) ? fileTools(session) : []),
    ...profile.plugins.flatMap((plugin) => plugin.tools ?? []),
  ];
}

/**
 * Runs the tool calls at the same time, but hands over files last, because the other tools may still be writing them.
 * Handing over doesn't wait for questions to the user, which may stay open for hours.
 */
async function runTools(
  calls: readonly ToolCallRequest[],
  run: (call: ToolCallRequest) => Promise<void>,
): Promise<void> {
  const questionCalls = calls.filter(({ name }) => name === ENGINE_ASK_USER_TOOL);
  const presentCalls = calls.filter(({ name }) => name === ENGINE_PRESENT_TOOL);
  const others = calls.filter((call) => !questionCalls.includes(call) && !presentCalls.includes(call));
  const runAll = (some: readonly ToolCallRequest[]) => Promise.all(some.map(run));
  // Questions run beside the rest, and the chain after `others` holds back only the handing over.
  // If a cancellation rejects `others`, nothing is handed over.
  await Promise.all([runAll(questionCalls), runAll(others).then(() => runAll(presentCalls))]);
}

/**
 * Failures such as an unknown tool, bad arguments, a refused permission or an error of the tool
 * itself become a result marked as an error, so the turn goes on and the model can react.
 */
async function runTool(
  session: Session,
  request: ToolCallRequest,
  tools: readonly EngineTool[],
  deps: AgentLoopDeps,
  signal: AbortSignal,
): Promise<void> {
  const callId = request.id;
  session.record('tool/call', { callId, toolId: request.name, arguments: request.arguments });
  let result: string;
  let isError = false;
  try {
    const tool = tools.find(({ name }) => name === request.name);
    if (!tool) throw new Error(`unknown tool ${request.name}`);
    const args = argumentsOf(request);
    if (!args) throw new Error('the arguments are no JSON object');
    const reason = args.path ? `涉及《${args.path}》` : `${tool.name} 需要用户确认`;
    const context = { sessionId: session.id, callId, signal };
    await requirePermission(session, { ...context, toolName: tool.name, reason }, deps);
    result = await tool.execute(args, context);
  } catch (error) {
    // After a cancellation the error is passed on instead, and the call stays without a recorded
    // result.
    signal.throwIfAborted();
    result = (error as Error).message;
    isError = true;
  }
  session.record('tool/result', {
    callId,
    toolId: request.name,
    isError,
    message: { source: { callId }, content: [{ type: 'tool-result', toolCallId: callId, isError, result }] },
  });
}

async function requirePermission(
  session: Session,
  call: PendingToolCall,
  { profile, requests }: AgentLoopDeps,
): Promise<void> {
  const { toolName, callId, reason, signal } = call;
  let shouldAsk = WRITING_TOOLS.includes(toolName) && session.preset === 'read-only';
  // The plugins are asked in order. A refusal ends the check at once, even if an earlier plugin
  // wanted the user asked; a plugin without the hook has no say.
  for (const plugin of profile.plugins) {
    const verdict = await plugin.beforeToolCall?.(call);
    if (verdict?.decision === 'deny') throw new Error(verdict.reason);
    if (verdict?.decision === 'ask') shouldAsk = true;
  }
  if (!shouldAsk) return;
  const request = { toolName, callId, reason };
  const answer = await requests.ask('approval/request', session.id, request, signal);
  // Permission covers this one call. Any other answer counts as a rejection, and its message
  // reaches the model as the tool's result.
  if (answer !== 'allowed-once') throw new Error('the user rejected this call');
}

async function generateTitle(session: Session, prompt: Prompt, profile: EngineProfile): Promise<void> {
  const route = profile.modelRoute('session-title-llm');
  if (!route) return;
  const content = `${ENGINE_TITLE_PROMPT}\n${JSON.stringify([{ text: prompt.text }])}`;
  try {
    const messages: ChatMessage[] = [{ role: 'user', content }];
    // The chunks are dropped, as only the finished text is used. The call has its own time limit
    // instead of the turn's signal, so cancelling a later turn doesn't stop it.
    const { text } = await callModel(
      route,
      { messages, max_tokens: 24 },
      () => {},
      AbortSignal.timeout(60_000),
    );
    session.record('session/title', { title: text });
  } catch {
    // The session simply stays without a title.
  }
}
