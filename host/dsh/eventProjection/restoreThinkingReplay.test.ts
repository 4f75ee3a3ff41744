/*
 * Checks the path from an engine's stored events to the events that give a reopened page its
 * thinking. Small step lists become numbered records, which are replayed into turns and then built
 * into events. The tests compare these events completely, so an extra or missing field fails too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDshProjectedEventDto } from '#shared/protocol/projectedEvents.ts';
import { buildRestoredThinkingEventDtos, replayRestoredThinkingTurns } from './restoreThinkingReplay.ts';

const SESSION = 'dshs_1';

type Step = readonly [type: string, data?: object, time?: number];

/**
 * A step's position in the list becomes its `seq`, so no two records count as the same stored
 * event.
 */
function restoreEvents(steps: readonly Step[], firstTurnNumber?: number) {
  const records = steps.map(([type, data = {}, time], seq) => ({ type, seq, time, data }));
  const turns = replayRestoredThinkingTurns({ sessionId: SESSION, records, firstTurnNumber });
  const events = buildRestoredThinkingEventDtos(SESSION, turns);
  assert.ok(events.every(isDshProjectedEventDto), JSON.stringify(events));
  return events;
}

/**
 * Also serves as the data of a message, because both event types can carry a `stream`.
 */
function createAttempt(text: string, position: object = { turn: 1, step: 1 }, time0?: number) {
  return { ...position, stream: [{ type: 'reasoning-chunks', time0, texts: [text] }] };
}

const start: Step = ['turn/start'];
const end: Step = ['turn/end', { reason: { kind: 'stop' } }, 1600];

test('the thinking of a finished turn is restored, and no step is repeated', () => {
  // In both, attempt and message share the key `1:1`, so the message's reasoning is not added
  // again. Without a step there is no key to compare, so the message is replayed as an attempt and
  // `def` follows `abc`.
  const cases: [name: string, steps: Step[], thinkingText: string][] = [
    ['in the attempt', [['assistant/attempt', createAttempt('abc')], ['assistant/message']], 'abc'],
    ['in the message', [['assistant/message', createAttempt('abc')]], 'abc'],
    [
      'in both',
      [
        ['assistant/attempt', createAttempt('abc')],
        ['assistant/message', createAttempt('abc')],
      ],
      'abc',
    ],
    [
      'in a message that doesn’t name its step',
      [
        ['assistant/attempt', createAttempt('abc')],
        ['assistant/message', createAttempt('def', { turn: 1 })],
      ],
      'abcdef',
    ],
    [
      'as JSON text',
      [['assistant/attempt', { stream: JSON.stringify(createAttempt('abc').stream) }], ['assistant/message']],
      'abc',
    ],
  ];
  // These attempts have no `time0`, so no `thinkingElapsedMs` is expected although the turn's end
  // has a time.
  for (const [name, steps, thinkingText] of cases)
    assert.deepEqual(
      restoreEvents([start, ...steps, end]),
      [
        {
          seq: 2_100_000_001,
          sessionId: SESSION,
          turnId: `${SESSION}:turn:1`,
          type: 'turn.completed',
          thinkingText,
        },
      ],
      name,
    );
});

test('the model’s thinking is restored for failed and cancelled turns, but not for a turn that is still running', () => {
  const failed = (error?: object): Step => ['turn/end', { reason: { kind: 'error', error } }, 1600];
  const think: Step = ['assistant/attempt', createAttempt('abc', {}, 100)];
  // The turns get the numbers 7 to 11. Turn 7 has no thinking and turn 11 never ends, so neither
  // produces an event.
  const events = restoreEvents(
    [
      ...[start, end],
      ...[start, think, failed({ code: 'RATE_LIMITED', message: 'm'.repeat(20_001) })],
      ...[start, think, failed()],
      ...[start, think, ['turn/end', { reason: { kind: 'aborted' } }] as const],
      ...[start, think],
    ],
    7,
  );
  const common = { sessionId: SESSION, thinkingText: 'abc' };
  // `seq` counts restored turns, so turn 8 comes first. The elapsed time is 1600 - 100 = 1500, and
  // is missing for turn 10, whose end has no time.
  assert.deepEqual(events, [
    {
      ...common,
      seq: 2_100_000_001,
      turnId: `${SESSION}:turn:8`,
      type: 'turn.failed',
      code: 'MODEL_RATE_LIMITED',
      message: 'm'.repeat(20_000),
      thinkingElapsedMs: 1500,
    },
    {
      ...common,
      seq: 2_100_000_002,
      turnId: `${SESSION}:turn:9`,
      type: 'turn.failed',
      code: 'MODEL_UPSTREAM_ERROR',
      message: '',
      thinkingElapsedMs: 1500,
    },
    { ...common, seq: 2_100_000_003, turnId: `${SESSION}:turn:10`, type: 'turn.cancelled' },
  ]);
});
