// Connects the page with the host, through three objects that the preload script adds to `window`. If `askAgent`,
// `askWorkspace` or `askCache` fails, it throws an error with a text for the user.
import type { AgentAnswer, AgentInput } from '#shared/protocol/agentRequests.ts';
import type { DshBridgeResult, DshBridgeStreamEvent } from '#shared/protocol/bridgeTables.ts';
import { PROTOCOL_VERSION } from '#shared/protocol/vocabulary.ts';
import type { createDesktopObject } from '../host/pageBridge/desktop.ts';
import type { AgentMethod, ChannelOf, createDshRendererSurface } from '../host/pageBridge/dshBridge.ts';
import type { createHollarvineDesktopObject } from '../host/pageBridge/hollarvineDesktop.ts';
import { wordsForAgentFailure, wordsForWorkspaceFailure } from './common/errorTexts.ts';

interface PageObjects {
  desktop: ReturnType<typeof createDesktopObject>;
  hollarvineDesktop: ReturnType<typeof createHollarvineDesktopObject>;
  dshBridge: ReturnType<typeof createDshRendererSurface>;
}

export const { desktop, hollarvineDesktop, dshBridge } = window as unknown as PageObjects;
const { localWorkspace, conversationCache } = hollarvineDesktop;

type WorkspaceMethods = Omit<typeof localWorkspace, 'getPathForFile'>;

const commonRequestFields = () => ({ protocolVersion: PROTOCOL_VERSION, requestId: crypto.randomUUID() });

/** Some requests have several variants, each with its own `op`. Picks the variant that belongs to `Op`. */
type VariantFor<Variants, Op> = Variants extends { readonly op?: infer Known }
  ? Op extends Known
    ? Variants
    : never
  : Variants;

/** Calls a method of `dshBridge`, for example to send a question or to list files. Returns the host's answer. */
export async function askAgent<Method extends AgentMethod, Op extends string>(
  method: Method,
  fields: { readonly op?: Op } & VariantFor<AgentInput<ChannelOf<Method>>, Op>,
): Promise<VariantFor<AgentAnswer<ChannelOf<Method>>, Op>> {
  const sendRequest = dshBridge[method] as (payload: object) => Promise<DshBridgeResult>;
  const answer = await sendRequest({ ...commonRequestFields(), ...fields });
  if (answer.ok) return answer.value as VariantFor<AgentAnswer<ChannelOf<Method>>, Op>;
  throw new Error(wordsForAgentFailure(answer.error, await agentStatus()), { cause: answer.error });
}

/** Calls `onEvent` for each event of the session. Returns a function that ends the subscription. */
export async function followSession(
  sessionId: string,
  onEvent: (event: DshBridgeStreamEvent) => void,
): Promise<() => void> {
  const subscription = await dshBridge.subscribe({ ...commonRequestFields(), sessionId }, onEvent);
  if (subscription.ok) return subscription.unsubscribe;
  throw new Error(wordsForAgentFailure(subscription.error, await agentStatus()));
}

export async function agentStatus(): Promise<string> {
  const answer = await dshBridge.status();
  return answer.ok ? answer.value.status : 'stopped';
}

/** True if a question may still be on its way to the engine, even if it was asked before the page was reloaded. */
export async function isPromptOnWay(sessionId: string): Promise<boolean> {
  const answer = await dshBridge.status();
  return answer.ok && answer.value.promptedSessionIds?.includes(sessionId) === true;
}

/**
 * Returns the ids of questions on which the agent or the cloud is still working, even after a reload of the page. If
 * the question of a cloud task is unknown, the list contains the session's id instead.
 */
export async function listRunningWork(): Promise<readonly string[]> {
  const answer = await dshBridge.status();
  return (answer.ok && answer.value.workUnderWay) || [];
}

/** Calls a method of the host for workspaces and their files. */
export const askWorkspace = createCaller<WorkspaceMethods>(localWorkspace);
/** Calls the host's encrypted cache, in which the page saves conversations, drafts and other data. */
export const askCache = createCaller(conversationCache);

type AsyncMethods<Methods> = { readonly [Method in keyof Methods]: (...input: never[]) => Promise<unknown> };

/** Returns a function that calls the object's methods by name, and turns their errors into texts for the user. */
function createCaller<Methods extends AsyncMethods<Methods>>(methods: Methods) {
  return async <Method extends keyof Methods>(
    method: Method,
    ...input: Parameters<Methods[Method]>
  ): Promise<Awaited<ReturnType<Methods[Method]>>> => {
    try {
      return (await methods[method](...(input as never[]))) as Awaited<ReturnType<Methods[Method]>>;
    } catch (error) {
      throw new Error(wordsForWorkspaceFailure(error), { cause: error });
    }
  };
}
