// One page following one engine session, and what is known of the turn that it was told of last.
import type { SubscriptionEventPipeline } from '../../eventProjection/subscriptionPipeline.ts';
import type { SidecarStreamHandle } from '../../sidecarClient/sidecarStreams.ts';
import type { EngineClient } from '../deps.ts';
import type { TurnFailure } from '../turns/turnFailures.ts';
import type { DeliveryQueue } from './deliveryQueue.ts';

export interface Subscription {
  readonly id: string;
  readonly sessionId: string;
  /** The engine that was ready when the page subscribed. */
  readonly client: EngineClient;
  readonly pipeline: SubscriptionEventPipeline;
  readonly deliveries: DeliveryQueue;
  /** The turn that was heard to start last, what it has answered, and its tool calls without a result. */
  lastTurnId: string;
  answerText: string;
  readonly openToolCalls: Set<string>;
  /** Null before the first sign of life and after the end. */
  lastActivityAt: number | null;
  /** The follow stream that counts. */
  stream: SidecarStreamHandle | null;
  /** Whether the page knows which turn runs: not before the stream's snapshot has come. */
  isUpToDate: boolean;
  /** What running work has told of itself before the page was first told its turns; null from then on. */
  delayedUpdates: ((pipeline: SubscriptionEventPipeline) => unknown)[] | null;
  wasFollowedAgain: boolean;
  wasThinkingRestored: boolean;
  /** False while ends are made up for this page only. */
  canEndTurns: boolean;
}

/** With `isOnlyForPage` the turns go on as far as the session is concerned: this page has merely lost sight of them. */
export function failRunningTurns(
  subscription: Subscription,
  failure: TurnFailure,
  { isOnlyForPage = false } = {},
): void {
  subscription.canEndTurns = !isOnlyForPage;
  subscription.pipeline.synthesizeTurnFailures(failure);
  subscription.canEndTurns = true;
}
