/*
 * Feeds malformed or unknown events to the reducer, each from the same starting state, and
 * compares the whole returned state, so that a field changed by mistake also fails the test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { initialUpdaterState, reduceUpdaterEvent, type UpdaterEvent } from './updaterCore.ts';

test('wrong data from the feed or the update client still leads to a valid state', () => {
  // An earlier version and an earlier error are set, so that each case shows whether the event
  // keeps, replaces or clears them.
  const previousState = { ...initialUpdaterState('1.0.0', true), availableVersion: '1.5.0', error: 'before' };
  const checkedAt = '1970-01-01T00:00:00.000Z';
  const nothingNew = { ...previousState, status: 'not-available', availableVersion: null, checkedAt };
  const found = { ...previousState, status: 'available', availableVersion: '2.0.0', error: null, checkedAt };
  const cases: [UpdaterEvent, object][] = [
    [{ type: 'available', version: '1.0.0', notes: 'old' }, nothingNew],
    [{ type: 'available', version: 2 }, nothingNew],
    [{ type: 'available', version: '2.0.0', notes: [{ note: 'a list' }] }, found],
    [
      { type: 'downloaded', version: '' },
      { ...previousState, status: 'downloaded', error: null },
    ],
    [
      { type: 'error', message: '   ' },
      { ...previousState, status: 'error', error: '更新过程出现未知错误' },
    ],
    [
      { type: 'error', message: ' net::ERR ' },
      { ...previousState, status: 'error', error: 'net::ERR' },
    ],
    [{ type: 'update-cancelled' } as never, previousState],
  ];
  // The clock returns 0 here, which gives the `checkedAt` of 1970 above.
  for (const [event, expected] of cases) {
    assert.deepEqual(
      reduceUpdaterEvent(previousState, event, () => 0),
      expected,
    );
  }
});
