// Handles a session's events before they are sent to a page: records when turns start and end, and adds failures and
// notices to the ends of turns.
import { type DshProjectedEventDto, isTurnEnd, type TurnEndType } from '#shared/protocol/eventFields.ts';
import { errorText } from '../../../common/errorText.ts';
import type { DeliveryInfo } from '../../eventProjection/subscriptionPipeline.ts';
import { consumeInjectionTerminals } from '../../resourceContext/index.ts';
import { getSharedCloudAgentToolService } from '../../tools/toolServices.ts';
import { type Bridge, turnsOf } from '../bridge.ts';
import type { Subscription } from '../following/subscription.ts';
import { citationGateCandidate, runDshAgentCitationGate } from './citationGate.ts';
import { clearSessionState } from './clearing.ts';
import { noteHangActivity } from './hangWatchdog.ts';
import type { SessionTurns, ShownEnd } from './sessionTurns.ts';
import { markCitationsDelivered } from './shownCitations.ts';
import { withheldContentFailure } from './turnFailures.ts';

/** What a listener to the session's events knows about the latest turn. `applyEvents` updates this object. */
export type ObserverState = Pick<
  Subscription,
  'sessionId' | 'lastTurnId' | 'answerText' | 'openToolCalls' | 'canEndTurns'
>;

export function handleEvents(
  bridge: Bridge,
  subscription: Subscription,
  events: readonly DshProjectedEventDto[],
  delivery: DeliveryInfo,
): void {
  noteHangActivity(bridge, subscription);
  applyEvents(bridge, subscription, events, delivery);
  showEvents(bridge, subscription, events);
  if (!delivery.replayed && events.some(isTurnEnd)) markCitationsDelivered(bridge, subscription);
}

export function applyEvents(
  bridge: Bridge,
  observer: ObserverState,
  events: readonly DshProjectedEventDto[],
  delivery: DeliveryInfo,
): void {
  try {
    for (const event of events) applyEvent(bridge, observer, event, delivery);
  } catch (error) {
    bridge.logger.error(`subscription projected batch failed: ${errorText(error)}`);
  }
}

/**
 * Sends the events to the page. The events wait if earlier events are waiting, or if they contain the end of a turn
 * whose citations or files are still being checked.
 */
export function showEvents(
  bridge: Bridge,
  { id, sessionId, deliveries }: Subscription,
  events: readonly DshProjectedEventDto[],
): void {
  const turns = turnsOf(bridge, sessionId);
  const pendingChecks = events
    .flatMap((event) => [
      shownEndOf(turns, event),
      isTurnCompleted(event) && turns.missingFileChecks.runChecks(event.turnId),
    ])
    .filter((found) => found instanceof Promise);
  const deliver = () =>
    bridge.registry.deliver(id, {
      kind: 'events',
      events: events.map((event) => toShownEvent(turns, event)),
    });
  deliveries.push(deliver, pendingChecks.length > 0 ? Promise.all(pendingChecks) : undefined);
}

function shownEndOf(turns: SessionTurns, event: DshProjectedEventDto): ShownEnd | Promise<ShownEnd> {
  return isTurnEnd(event) && event.type !== 'turn.failed' ? turns.shownEndOf(event.turnId) : null;
}

/**
 * Only the end of a completed turn names missing files. After a failed turn, the user can ask again and gets new ones.
 */
const isTurnCompleted = (event: DshProjectedEventDto): event is DshProjectedEventDto<'turn.completed'> =>
  event.type === 'turn.completed';

function toShownEvent(turns: SessionTurns, event: DshProjectedEventDto): DshProjectedEventDto {
  const shownEvent = applyShownEnd(turns, event);
  const notice = isTurnCompleted(event) && turns.fileNoticeOf(event.turnId);
  if (!notice) return shownEvent;
  const withNotice = (words?: string) => (words ? `${words}\n${notice}` : notice);
  if (shownEvent.type === 'turn.completed')
    return { ...shownEvent, gateNotice: withNotice(shownEvent.gateNotice) };
  return shownEvent.type === 'turn.failed'
    ? { ...shownEvent, message: withNotice(shownEvent.message) }
    : shownEvent;
}

function applyShownEnd(turns: SessionTurns, event: DshProjectedEventDto): DshProjectedEventDto {
  const end = shownEndOf(turns, event);
  if (!isTurnEnd(event) || end === null || end instanceof Promise) return event;
  if ('gateNotice' in end) return { ...event, ...end };
  const failure = 'code' in end ? end : event.type === 'turn.cancelled' ? end.ifCancelled : end.ifCompleted;
  return failure ? { ...event, type: 'turn.failed', ...failure } : event;
}

function applyEvent(
  bridge: Bridge,
  observer: ObserverState,
  event: DshProjectedEventDto,
  { replayed: isReplayed, recordedAt }: DeliveryInfo,
): void {
  const { sessionId, openToolCalls } = observer;
  const turns = turnsOf(bridge, sessionId);
  switch (event.type) {
    case 'turn.started':
      observer.lastTurnId = event.turnId;
      observer.answerText = '';
      openToolCalls.clear();
      turns.handleStart(event.turnId, event.startedAtMs, isReplayed);
      break;
    case 'answer.delta':
      observer.answerText += event.text;
      break;
    case 'answer.replace':
      observer.answerText = event.text;
      break;
    case 'tool.started':
      openToolCalls.add(event.callId);
      break;
    case 'tool.completed':
      openToolCalls.delete(event.callId);
      if (turns.isTurnOpen(observer.lastTurnId, isReplayed))
        bridge.gateInputs.recordToolOutcome(sessionId, event, recordedAt);
      break;
    case 'turn.completed':
    case 'turn.failed':
    case 'turn.cancelled':
      openToolCalls.clear();
      if (!observer.canEndTurns) break;
      turns.handleEnd(event.turnId, isReplayed, (requestId) =>
        settleTurn(bridge, observer, event, requestId, recordedAt),
      );
      if (isReplayed) bridge.shownCitations.handlePastTurnEnd(sessionId, event.turnId, recordedAt);
  }
}

/** Runs once, when the end of the turn is first reported. Reads what is stored for the turn, and then clears it. */
function settleTurn(
  bridge: Bridge,
  { sessionId, answerText: text }: ObserverState,
  event: DshProjectedEventDto<TurnEndType>,
  requestId: string | undefined,
  recordedAt: number | undefined,
): ShownEnd | Promise<ShownEnd> {
  const { turnId } = event;
  // If no other prompt is waiting, all stored data belongs to this turn. Its end time isn't needed then, and could be
  // wrong if the system's clock was changed.
  const endedAt = turnsOf(bridge, sessionId).hasPromptAtEngine ? recordedAt : undefined;
  const isCompleted = event.type === 'turn.completed';
  const withheldFailure = withheldContentFailure(consumeInjectionTerminals(sessionId));
  const inputs = bridge.gateInputs.ofTurn(sessionId, endedAt);
  let end: ShownEnd | Promise<ShownEnd> = isCompleted ? withheldFailure : failureOf(event);
  if (isCompleted && withheldFailure === null && citationGateCandidate(bridge, sessionId, requestId)) {
    end = runDshAgentCitationGate(bridge, { sessionId, turnId, requestId, text, inputs }).catch((error) => {
      bridge.logger.error(`citation gate failed: ${errorText(error)}`);
      return null;
    });
  }
  // Do this before clearing, because the cloud agent's service still reads the turn's data. Don't start cloud work if
  // the engine was stopped on purpose: the application may be quitting, and nobody would get the result.
  if (event.type !== 'turn.cancelled' && !bridge.deps.getManager()?.isShutDown)
    getSharedCloudAgentToolService()?.autoDelegateOnTurnTerminal({
      sessionId,
      turnKey: turnId,
      terminal: isCompleted && withheldFailure === null ? 'completed' : 'failed',
      endedAt,
    });
  bridge.shownCitations.handleTurnEnd(sessionId, turnId, endedAt);
  clearSessionState(bridge, 'turnEnd', sessionId, { endedAt });
  return end;
}

function failureOf(event: DshProjectedEventDto<TurnEndType>): ShownEnd {
  return event.type === 'turn.failed' ? { ifCancelled: { code: event.code, message: event.message } } : null;
}
