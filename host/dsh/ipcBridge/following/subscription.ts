// What the host stores about a page that follows a session of the engine.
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
  /** These three fields describe the latest turn: its id, its answer so far, and its unfinished tool calls. */
  lastTurnId: string;
  answerText: string;
  readonly openToolCalls: Set<string>;
  /**
   * When the session last showed activity, by a clock that stops while the computer sleeps. Null before the first
   * event.
   */
  lastActivityAt: number | null;
  /** The current stream from the engine. Null if the stream has ended and isn't opened again. */
  stream: SidecarStreamHandle | null;
  /** True once the stream's snapshot has arrived: from then on, the host knows which turn is running. */
  isUpToDate: boolean;
  /** Progress of cloud tasks that can't be shown before the stream's first snapshot. Null after that snapshot. */
  delayedUpdates: ((pipeline: SubscriptionEventPipeline) => unknown)[] | null;
  wasFollowedAgain: boolean;
  wasThinkingRestored: boolean;
  /** False while turns are shown as failed on this page only. The rest of the host still treats them as running. */
  canEndTurns: boolean;
}

/**
 * Shows the running turns as failed. With `isOnlyForPage`, only this page shows them as failed, and the rest of the
 * host still treats them as running.
 */
export function failRunningTurns(
  subscription: Subscription,
  failure: TurnFailure,
  { isOnlyForPage = false } = {},
): void {
  subscription.canEndTurns = !isOnlyForPage;
  subscription.pipeline.synthesizeTurnFailures(failure);
  subscription.canEndTurns = true;
}
