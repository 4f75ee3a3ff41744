/*
 * Checks which events a session accepts and what state follows from them. `accept` passes each new
 * state on to the next `applySessionEvent` call and fails at the first refusal, so tests build a
 * state as a chain of events. Rejections are checked by calling `applySessionEvent` directly on
 * one fixed state. The last two tests cover the map of numbers that states share: branches must
 * not affect each other, and long chains must stay fast.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinear } from '../../../../host/common/testSpeed.ts';
import { applySessionEvent, createInitialSessionEventState, type SessionEventState } from './index.ts';

/**
 * `seq` and `turnId` are unknown so that tests can pass wrong types. Without a third argument,
 * `turnId` is undefined, which counts as missing.
 */
const event = (type: string, seq: unknown, turnId?: unknown) => ({ type, sessionId: 's1', seq, turnId });

function accept(state: SessionEventState, ...events: unknown[]): SessionEventState {
  return events.reduce<SessionEventState>((before, next) => {
    const outcome = applySessionEvent(before, next);
    assert.equal(outcome.accepted, true, JSON.stringify(next));
    return outcome.state;
  }, state);
}

test('an invalid event is rejected for its first fault, and the state stays the same', () => {
  const state = accept(
    createInitialSessionEventState('s1'),
    event('turn.started', 5, 't1'),
    event('turn.completed', 6, 't1'),
  );
  // Several cases have two faults and so fix the order of the checks. Number 5 without a turn id
  // gives "duplicate-seq", not "invalid-turn-id". The last case shows that a tool event needs no
  // turn id, but is refused if it names a turn that has ended.
  const cases: [unknown, string][] = [
    [{ ...event('turn.paused', 1), sessionId: 'other' }, 'unknown-event-type'],
    [event('constructor', 1), 'unknown-event-type'],
    [null, 'unknown-event-type'],
    [{ ...event('session.created', 1.5), sessionId: 'other' }, 'session-mismatch'],
    [event('session.created', 1.5), 'invalid-seq'],
    [event('session.created', '3'), 'invalid-seq'],
    [event('session.created', Number.POSITIVE_INFINITY), 'invalid-seq'],
    [event('answer.delta', 5), 'duplicate-seq'],
    [event('answer.delta', 7), 'invalid-turn-id'],
    [event('answer.delta', 7, ''), 'invalid-turn-id'],
    [event('answer.delta', 7, 't1'), 'turn-terminal'],
    [event('turn.started', 7, 't1'), 'turn-terminal'],
    [event('tool.completed', 7, 't1'), 'turn-terminal'],
  ];
  for (const [rejected, rejectReason] of cases) {
    assert.deepEqual(applySessionEvent(state, rejected), { state, accepted: false, rejectReason });
  }
  // A rejected event doesn't use up its number.
  assert.deepEqual([...accept(state, event('tool.started', 7)).consumedSeqs], [5, 6, 7]);
});

test('turns start and end correctly even if the event numbers are out of order', () => {
  // The order of arrival decides, not the number: turn "a" ends with number 2 after starting with
  // 10. The delta adds no turn, while "b" gets its status without ever having started.
  const state = accept(
    createInitialSessionEventState('s1'),
    event('turn.started', 10, 'a'),
    event('turn.started', -1, 'a'),
    event('answer.delta', 0, 'never started'),
    event('turn.failed', 3, 'b'),
    event('turn.cancelled', 2, 'a'),
    event('session.created', 1),
  );
  assert.deepEqual(
    { ...state },
    {
      sessionId: 's1',
      consumedSeqs: new Set([10, -1, 0, 3, 2, 1]),
      turns: new Map([
        ['a', 'cancelled'],
        ['b', 'failed'],
      ]),
      sessionCreated: true,
    },
  );
});

test('applying an event changes no earlier state, even if the state was copied', () => {
  const base = accept(createInitialSessionEventState('s1'), event('session.created', 1));
  const left = accept(base, event('turn.started', 2, 'left'), event('answer.delta', 3, 'left'));
  // `left` has put 2 and 3 into the map that it shares with `base`. For `base` just the first
  // entry counts, so 3 is no duplicate here, and `right` continues with a copy of the map.
  const right = accept(base, event('turn.started', 3, 'right'));
  // The spread creates a new object that isn't in `acceptedSeqsByState`, so its numbers are read
  // back from `consumedSeqs`.
  const copied = accept({ ...left }, event('turn.completed', 4, 'left'));
  assert.deepEqual(
    [base, left, right, copied].map((state) => [[...state.consumedSeqs], [...state.turns]]),
    [
      [[1], []],
      [[1, 2, 3], [['left', 'running']]],
      [[1, 3], [['right', 'running']]],
      [[1, 2, 3, 4], [['left', 'completed']]],
    ],
  );
});

test('the time for an event does not grow with the number of earlier events', () =>
  assertLinear((count) => {
    let state = createInitialSessionEventState('s1');
    for (let seq = 0; seq < count; seq += 1) state = accept(state, event('answer.delta', seq, 't1'));
    // The set is read once, after the loop. Building it takes time in proportion to `count`, so
    // reading it for each event would make the test quadratic.
    assert.equal(state.consumedSeqs.size, count);
  }, 20_000));
