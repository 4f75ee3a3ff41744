/*
 * Starts the real workspace on a test clock. After 30 seconds no copy may exist; after 60 it must
 * hold the key written to the settings in between.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { createTestClock } from '../common/testClock.ts';
import { startLocalWorkspace } from './testLocalWorkspace.ts';

test('the first run copies the system key after a minute', async (t) => {
  const clock = createTestClock();
  // The empty `prepare` skips the helper's default data key, so this counts as a first run.
  const { userData } = startLocalWorkspace(t, { clock, prepare: () => {} });
  const copy = path.join(userData, 'local-agent', 'system-key');
  await clock.advance(30_000);
  assert.equal(existsSync(copy), false, 'the copy must wait: Electron may still write another key');
  writeFileSync(
    path.join(userData, 'Local State'),
    JSON.stringify({ os_crypt: { encrypted_key: 'RFBBUEk' } }),
  );
  await clock.advance(30_000);
  assert.equal(readFileSync(copy, 'utf8'), 'RFBBUEk');
});
