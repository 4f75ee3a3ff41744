// One page following one engine session, and what its view of the session's turns is made of.
import type { DshMessageProjection } from '../../../../src/services/dsh/messageProjection.ts';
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
  /** Folds the events into turns, for the text that each has answered. */
  readonly views: DshMessageProjection;
  readonly deliveries: DeliveryQueue;
  /** The turn that was heard to start last, and its tool calls without a result. */
  lastTurnId: string;
  readonly openToolCalls: Set<string>;
  /** Null before the first sign of life and after the end. */
  lastActivityAt: number | null;
  /** The follow stream that counts. */
  stream: SidecarStreamHandle | null;
  wasFollowedAgain: boolean;
  wasThinkingRestored: boolean;
  /** False while ends are made up for this page only. */
  speaksForSession: boolean;
}

/** With `onlyHere` the turns go on as far as the session is concerned: this page has merely lost sight of them. */
export function failRunningTurns(
  subscription: Subscription,
  failure: TurnFailure,
  { onlyHere = false } = {},
): void {
  subscription.speaksForSession = !onlyHere;
  subscription.pipeline.synthesizeTurnFailures(failure);
  subscription.speaksForSession = true;
}
