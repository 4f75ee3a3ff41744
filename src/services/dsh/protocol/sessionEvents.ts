// Decides whether a session accepts an event. An accepted event creates a new state and leaves the old state unchanged.
// The states share the list of accepted numbers, so that long sessions stay fast.
import { isRecord, isWholeNumber, textOrEmpty } from '../simpleValues.ts';
import { isOneOf } from './guards.ts';
import {
  MORVELIN_EVENT_TYPES,
  type MorvelinEventType,
  TURN_SCOPED_EVENT_TYPES,
  TURN_TERMINAL_STATUSES,
  type TurnStatus,
  type TurnTerminalStatus,
} from './vocabulary.ts';

export interface SessionEventState {
  readonly sessionId: string;
  /** The numbers (`seq`) of all accepted events. The set is built when it is first read. */
  readonly consumedSeqs: ReadonlySet<number>;
  readonly turns: ReadonlyMap<string, TurnStatus>;
  /** True once a "session.created" event was accepted. */
  readonly sessionCreated: boolean;
}

export type SessionEventRejectReason =
  | 'unknown-event-type'
  | 'session-mismatch'
  | 'invalid-seq'
  | 'duplicate-seq'
  | 'invalid-turn-id'
  | 'turn-terminal';

export type SessionEventOutcome =
  | { readonly state: SessionEventState; readonly accepted: true }
  | {
      readonly state: SessionEventState;
      readonly accepted: false;
      readonly rejectReason: SessionEventRejectReason;
    };

const STATUS_AFTER_EVENT: { readonly [Type in MorvelinEventType]?: TurnStatus } = {
  'turn.started': 'running',
  'turn.completed': 'completed',
  'turn.failed': 'failed',
  'turn.cancelled': 'cancelled',
};

export function isTurnTerminalStatus(value: unknown): value is TurnTerminalStatus {
  return isOneOf(value, TURN_TERMINAL_STATUSES);
}

export function createInitialSessionEventState(sessionId: string): SessionEventState {
  return createState(
    { sessionId, turns: new Map(), sessionCreated: false },
    { positions: new Map(), count: 0 },
  );
}

export function applySessionEvent(state: SessionEventState, event: unknown): SessionEventOutcome {
  const { type, sessionId, seq, turnId } = isRecord(event) ? event : {};
  const reject = (rejectReason: SessionEventRejectReason): SessionEventOutcome => {
    return { state, accepted: false, rejectReason };
  };

  if (!isOneOf(type, MORVELIN_EVENT_TYPES)) return reject('unknown-event-type');
  if (sessionId !== state.sessionId) return reject('session-mismatch');
  if (!isWholeNumber(seq)) return reject('invalid-seq');
  const acceptedSeqs = acceptedSeqsOf(state);
  if (isAlreadyAccepted(acceptedSeqs, seq)) return reject('duplicate-seq');
  const turnIdOrEmpty = textOrEmpty(turnId);
  if (turnIdOrEmpty === '' && isOneOf(type, TURN_SCOPED_EVENT_TYPES)) return reject('invalid-turn-id');
  if (isTurnTerminalStatus(state.turns.get(turnIdOrEmpty))) return reject('turn-terminal');

  const status = STATUS_AFTER_EVENT[type];
  const fields = {
    sessionId: state.sessionId,
    turns: status === undefined ? state.turns : new Map(state.turns).set(turnIdOrEmpty, status),
    sessionCreated: state.sessionCreated || type === 'session.created',
  };
  return { state: createState(fields, addSeq(acceptedSeqs, seq)), accepted: true };
}

/**
 * The event numbers that a state has accepted. `positions` maps each number to its place in the order of acceptance.
 * Later states add to the same map, so only its first `count` entries belong to this state.
 */
interface AcceptedSeqs {
  readonly positions: Map<number, number>;
  readonly count: number;
}

const acceptedSeqsByState = new WeakMap<SessionEventState, AcceptedSeqs>();

function createState(
  fields: Omit<SessionEventState, 'consumedSeqs'>,
  acceptedSeqs: AcceptedSeqs,
): SessionEventState {
  let consumedSeqs: ReadonlySet<number> | undefined;
  const state = {
    ...fields,
    get consumedSeqs() {
      consumedSeqs ??= new Set(acceptedSeqs.positions.keys().take(acceptedSeqs.count));
      return consumedSeqs;
    },
  };
  acceptedSeqsByState.set(state, acceptedSeqs);
  return state;
}

/**
 * Returns the event numbers that the state has accepted. A state that a caller has copied or built isn't in
 * `acceptedSeqsByState`, so its numbers are read from `consumedSeqs`.
 */
function acceptedSeqsOf(state: SessionEventState): AcceptedSeqs {
  const acceptedSeqs = acceptedSeqsByState.get(state);
  if (acceptedSeqs !== undefined) return acceptedSeqs;
  const seqs = [...state.consumedSeqs];
  return { positions: new Map(seqs.map((seq, index) => [seq, index])), count: seqs.length };
}

function isAlreadyAccepted(acceptedSeqs: AcceptedSeqs, seq: number): boolean {
  const position = acceptedSeqs.positions.get(seq);
  return position !== undefined && position < acceptedSeqs.count;
}

function addSeq({ positions, count }: AcceptedSeqs, seq: number): AcceptedSeqs {
  // If a later state has already added numbers to the shared map, continue with a copy.
  const extended = positions.size === count ? positions : new Map(positions.entries().take(count));
  extended.set(seq, count);
  return { positions: extended, count: count + 1 };
}
