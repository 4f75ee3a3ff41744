// Starts and ends the subscriptions with which a page follows a session.
import type { AgentRequest, AgentResult } from '#shared/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import type { Caller } from '../../../common/callerCheck.ts';
import { errorText } from '../../../common/errorText.ts';
import type { SubscriptionTarget } from '../../subscriptionRegistry.ts';
import { type Bridge, subscriptionsOf, turnsOf } from '../bridge.ts';
import type { EngineClient } from '../deps.ts';
import { requireClient } from '../engineCalls.ts';
import { err, ok, runtimeUnavailable } from '../results.ts';
import { reportObservedActiveTurns } from '../runtimeWatcher.ts';
import { clearSessionState } from '../turns/clearing.ts';
import { scheduleHangWatchdog } from '../turns/hangWatchdog.ts';
import { handleEvents } from '../turns/turnEvents.ts';
import { createDeliveryQueue } from './deliveryQueue.ts';
import { openFollowStream } from './followStream.ts';
import { followWhileQueued } from './queueListener.ts';
import { createSessionPipeline } from './sessionPipeline.ts';
import type { Subscription } from './subscription.ts';

/** Returns before the engine's stream is open. If the stream can't be opened, the page gets an event that says so. */
export function handleSubscribe(
  bridge: Bridge,
  input: AgentRequest<'dsh.subscribe'>,
  caller: Caller,
): AgentResult<'dsh.subscribe'> {
  if (input.op === 'unsubscribe') {
    bridge.registry.dispose(input.subscriptionId);
    return ok({});
  }
  const client = requireClient(bridge);
  if (client === null) return runtimeUnavailable();
  if (bridge.registry.size >= DSH_BRIDGE_LIMITS.maxSubscriptions)
    return err('field-limit-exceeded', 'subscription count exceeds limit', false);
  const subscription = createSubscription(
    bridge,
    client,
    input.sessionId,
    caller.sender as SubscriptionTarget,
  );
  bridge.decisions.ensureEventsStream();
  bridge.decisions.ensureCloudAgentService();
  void openFollowStream(bridge, subscription);
  return ok({ subscriptionId: subscription.id });
}

function createSubscription(
  bridge: Bridge,
  client: EngineClient,
  sessionId: string,
  target: SubscriptionTarget,
): Subscription {
  const { registry, logger } = bridge;
  // `createSessionPipeline` throws if the session's id is invalid, so it is called before anything is registered.
  const pipeline = createSessionPipeline(bridge, {
    sessionId,
    lastTurnId: () => subscription.lastTurnId,
    onEvents: (events, delivery) => handleEvents(bridge, subscription, events, delivery),
    onRunningTurnsChange: () => reportObservedActiveTurns(bridge),
  });
  const { subscriptionId: id } = registry.create({ target, sessionId });
  const subscription: Subscription = {
    id,
    sessionId,
    client,
    pipeline,
    deliveries: createDeliveryQueue((error) =>
      logger.error(`subscription projected batch failed: ${errorText(error)}`),
    ),
    lastTurnId: '',
    answerText: '',
    openToolCalls: new Set(),
    lastActivityAt: null,
    stream: null,
    isUpToDate: false,
    delayedUpdates: [],
    wasFollowedAgain: false,
    wasThinkingRestored: false,
    canEndTurns: true,
  };
  bridge.subscriptions.set(id, subscription);
  return subscription;
}

/** Called by the registry for every subscription that ends, whatever the reason. */
export function handleSubscriptionEnd(bridge: Bridge, subscriptionId: string): void {
  const subscription = bridge.subscriptions.get(subscriptionId);
  if (!subscription) return;
  const { sessionId, pipeline } = subscription;
  const hadRunningTurn = pipeline.runningTurns > 0;
  bridge.subscriptions.delete(subscriptionId);
  subscription.stream?.close();
  pipeline.dispose();
  scheduleHangWatchdog(bridge);
  // Keep the session's state while a question is being answered: the page may only be reloading.
  const isSessionIdle = !hadRunningTurn && !turnsOf(bridge, sessionId).isBusy;
  if (isSessionIdle && subscriptionsOf(bridge, sessionId).length === 0)
    clearSessionState(bridge, 'sessionEnd', sessionId);
  followWhileQueued(bridge, sessionId, subscription.client);
}
