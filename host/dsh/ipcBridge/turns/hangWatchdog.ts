// Makes a turn fail if a page follows the turn but the engine has reported nothing about it for a set time. The time
// during which the computer sleeps doesn't count. One timer serves all subscriptions.
import { dshRuntimeFailureCopy } from '#shared/runtimeFailureCopy.ts';
import { createAwakeClock } from '../../../common/awakeClock.ts';
import type { Clock, TimerHandle } from '../../../common/clock.ts';
import { resolveDshTurnHangWatchdogMs } from '../../runtimeConfig.ts';
import { isToolRunning } from '../../tools/toolRoutes.ts';
import { getSharedSpawnAgentToolService } from '../../tools/toolServices.ts';
import { type Bridge, subscriptionsOf } from '../bridge.ts';
import type { DshIpcBridgeDeps } from '../deps.ts';
import { cancelAtEngine } from '../engineCalls.ts';
import { failRunningTurns, type Subscription } from '../following/subscription.ts';

/** While a tool of the engine is running, the limit is at least this long: some tools report nothing for minutes. */
const MIN_LIMIT_DURING_TOOL_CALL_MS = 450_000;

export interface HangWatch {
  /** How long a running turn may go on without any event. 0 switches the watchdog off. */
  readonly limitMs: number;
  readonly clock: Clock;
  timer: TimerHandle | null;
}

export function createHangWatch(deps: DshIpcBridgeDeps, clock: Clock): HangWatch {
  const setTimer =
    deps.hangWatchdogSetTimer ?? ((delayMs, handler) => setUnrefTimer(clock, delayMs, handler));
  return {
    limitMs: Math.max(0, deps.turnHangWatchdogMs ?? resolveDshTurnHangWatchdogMs(deps.env)),
    clock: createAwakeClock({
      now: clock.now,
      setTimeout: (handler, delayMs) => setTimer(delayMs, handler),
      clearTimeout: deps.hangWatchdogClearTimer ?? clock.clearTimeout,
    }),
    timer: null,
  };
}

/** Starts a timer that doesn't keep the application running. */
function setUnrefTimer(clock: Clock, delayMs: number, handler: () => void): TimerHandle {
  const timer = clock.setTimeout(handler, delayMs);
  (timer as Partial<NodeJS.Timeout>).unref?.();
  return timer;
}

/** Records that the session is active. Its time limit starts again. */
export function noteHangActivity(bridge: Bridge, subscription: Subscription): void {
  subscription.lastActivityAt = bridge.hangWatch.clock.now();
  scheduleHangWatchdog(bridge);
}

export function scheduleHangWatchdog(bridge: Bridge): void {
  const { hangWatch } = bridge;
  const { clock } = hangWatch;
  if (hangWatch.timer !== null) clock.clearTimeout(hangWatch.timer);
  hangWatch.timer = null;
  if (hangWatch.limitMs === 0) return;
  let deadline = Number.POSITIVE_INFINITY;
  for (const subscription of bridge.subscriptions.values())
    if (isWatched(subscription))
      deadline = Math.min(deadline, subscription.lastActivityAt + limitFor(bridge, subscription));
  if (deadline === Number.POSITIVE_INFINITY) return;
  const fire = () => fireHangWatchdog(bridge);
  hangWatch.timer = clock.setTimeout(fire, Math.max(0, deadline - clock.now()));
}

function isWatched(subscription: Subscription): subscription is Subscription & { lastActivityAt: number } {
  return subscription.lastActivityAt !== null && subscription.pipeline.runningTurns > 0;
}

function limitFor({ hangWatch }: Bridge, { openToolCalls }: Subscription): number {
  return openToolCalls.size > 0
    ? Math.max(hangWatch.limitMs, MIN_LIMIT_DURING_TOOL_CALL_MS)
    : hangWatch.limitMs;
}

function fireHangWatchdog(bridge: Bridge): void {
  bridge.hangWatch.timer = null;
  const hungSubscriptions = [...bridge.subscriptions.values()].filter((subscription) =>
    checkIfHung(bridge, subscription),
  );
  const hungSessionIds = new Set<string>();
  for (const subscription of hungSubscriptions) {
    const { sessionId } = subscription;
    const isActiveElsewhere = subscriptionsOf(bridge, sessionId).some(
      (other) => isWatched(other) && !hungSubscriptions.includes(other),
    );
    if (!isActiveElsewhere) hungSessionIds.add(sessionId);
    const { turnFailureCode: code, userCopy: message } = dshRuntimeFailureCopy('turn-hang');
    failRunningTurns(subscription, { code, message }, { isOnlyForPage: isActiveElsewhere });
  }
  // Cancel the turns at the engine too, because the session's next prompt would have to wait for them.
  for (const sessionId of hungSessionIds) void cancelAtEngine(bridge, sessionId);
  scheduleHangWatchdog(bridge);
}

function checkIfHung(bridge: Bridge, subscription: Subscription): boolean {
  if (!isWatched(subscription)) return false;
  const now = bridge.hangWatch.clock.now();
  if (isWaitingForOthers(bridge, subscription.sessionId)) {
    subscription.lastActivityAt = now;
    return false;
  }
  const idleMs = now - subscription.lastActivityAt;
  const limitMs = limitFor(bridge, subscription);
  if (idleMs < limitMs) return false;
  bridge.logger.warn(
    `turn hang watchdog fired (subscription idle ${idleMs}ms >= ${limitMs}ms); synthesizing honest terminal`,
  );
  return true;
}

/** A turn that waits for a tool of the host, a sub-agent or the user is not hanging. */
function isWaitingForOthers({ decisions }: Bridge, sessionId: string): boolean {
  const hasSubAgent = getSharedSpawnAgentToolService()?.hasRunningFor(sessionId) === true;
  return isToolRunning(sessionId) || hasSubAgent || decisions.hasPending(sessionId);
}
