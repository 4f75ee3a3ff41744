// The page's `dshBridge` object: requests to the local agent, and the agent's events. Its methods never reject: if a
// request fails, they return an error result. The events of all subscriptions arrive on one channel, so each
// subscription picks its own.
import type { AgentRequest, AgentResult } from '#shared/protocol/agentRequests.ts';
import {
  DSH_BRIDGE_ERROR_CODES,
  type DshBridgeChannel,
  type DshBridgeError,
  type DshBridgeResult,
} from '#shared/protocol/bridgeTables.ts';
import { PROTOCOL_VERSION } from '#shared/protocol/vocabulary.ts';
import { isRecord } from '#shared/simpleValues.ts';
import type { PushListener } from './transport.ts';

export interface DshRendererTransport {
  invoke(channel: string, payload: unknown): Promise<unknown>;
  addEventListener(listener: PushListener): void;
  removeEventListener(listener: PushListener): void;
}

type SubscribeResult = { ok: true; unsubscribe(): void } | { ok: false; error: DshBridgeError };

const bridgeTransportError: DshBridgeError = Object.freeze({
  code: DSH_BRIDGE_ERROR_CODES.INTERNAL_ERROR,
  message: 'dsh bridge transport failure',
  retryable: true,
});

const TRANSPORT_FAILURE = Object.freeze({ ok: false, error: bridgeTransportError } as const);

/** The channels of the methods that only pass on the page's payload. `status` and `subscribe` do more. */
const METHOD_CHANNELS = {
  createSession: 'dsh.createSession',
  prompt: 'dsh.prompt',
  bindResources: 'dsh.bindResources',
  unbindResources: 'dsh.unbindResources',
  cancel: 'dsh.cancel',
  decideApproval: 'dsh.decideApproval',
  bootstrapGatewaySession: 'dsh.bootstrapGatewaySession',
  artifacts: 'dsh.artifacts',
  getRuntimePolicy: 'dsh.getRuntimePolicy',
  accessMode: 'dsh.accessMode',
  purgeSession: 'dsh.purgeSession',
  answerUserQuestion: 'dsh.answerUserQuestion',
  spawnRuns: 'dsh.spawnRuns',
  supplementLegalRetrieval: 'dsh:legal-retrieval-supplement',
  cloudDelegateConversations: 'dsh.cloudDelegateConversations',
  exportConversation: 'dsh.exportConversation',
} as const satisfies Record<string, DshBridgeChannel>;

export type AgentMethod = keyof typeof METHOD_CHANNELS;
export type ChannelOf<Method extends AgentMethod> = (typeof METHOD_CHANNELS)[Method];

type AgentMethods = {
  readonly [Method in AgentMethod]: (
    payload: AgentRequest<ChannelOf<Method>>,
  ) => Promise<AgentResult<ChannelOf<Method>>>;
};

export function createDshRendererSurface(transport: DshRendererTransport) {
  async function request<Channel extends DshBridgeChannel>(
    channel: Channel,
    payload: AgentRequest<Channel>,
  ): Promise<AgentResult<Channel>> {
    try {
      return (await transport.invoke(channel, payload)) as AgentResult<Channel>;
    } catch {
      return TRANSPORT_FAILURE;
    }
  }

  async function subscribe(
    payload: AgentRequest<'dsh.subscribe'>,
    onEvent: unknown,
  ): Promise<SubscribeResult> {
    const answer = await request('dsh.subscribe', payload);
    if (!isResult(answer)) return TRANSPORT_FAILURE;
    if (answer.ok === false && answer.error) return { ok: false, error: answer.error };
    if (answer.ok !== true) return TRANSPORT_FAILURE;
    const subscriptionId = isRecord(answer.value) ? answer.value['subscriptionId'] : undefined;
    if (typeof subscriptionId !== 'string') return TRANSPORT_FAILURE;

    let hasEnded = false;
    const listener: PushListener = (_event, envelope) => {
      if (hasEnded || !isRecord(envelope) || envelope['subscriptionId'] !== subscriptionId) return;
      if (typeof onEvent !== 'function') return;
      try {
        onEvent(envelope['event']);
      } catch {
        // An error in the page's callback must not stop the delivery of events.
      }
    };
    transport.addEventListener(listener);

    return {
      ok: true,
      unsubscribe() {
        if (hasEnded) return;
        hasEnded = true;
        transport.removeEventListener(listener);
        void request('dsh.subscribe', {
          protocolVersion: PROTOCOL_VERSION,
          op: 'unsubscribe',
          subscriptionId,
        });
      },
    };
  }

  const methods = Object.entries(METHOD_CHANNELS).map(([method, channel]) => [
    method,
    (payload: never) => request(channel, payload),
  ]);
  return Object.freeze({
    status: () => request('dsh.status', { protocolVersion: PROTOCOL_VERSION }),
    ...(Object.fromEntries(methods) as AgentMethods),
    subscribe,
  });
}

function isResult(answer: unknown): answer is DshBridgeResult {
  return isRecord(answer) && 'ok' in answer;
}
