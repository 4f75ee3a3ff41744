/*
 * Runs the bridge with a fake `http` that keeps each request and replies with the current
 * `answer`, so no network is needed. The steps build on each other: first there is no saved id,
 * then ids of different shapes are tried, and the last accepted one is used for all registrations.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { createDeviceAgentBridge } from './deviceAgentBridge.ts';

test('registering the device again sends the saved id and returns the id from the backend', async (t) => {
  const stateDir = temporaryFolder(t);
  const log: string[] = [];
  let answer: { status: number; body: string } | null = null;
  const sent: unknown[] = [];
  const bridge = createDeviceAgentBridge({
    stateDir,
    baseUrl: 'http://backend/api/',
    hostname: 'x'.repeat(120),
    log: (line) => log.push(line),
    async http(url, { headers, body }) {
      sent.push([url, headers['vokt-Auth'], JSON.parse(String(body))]);
      if (answer === null) throw new Error('offline');
      const { status, body: text } = answer;
      return { status, text: async () => text };
    },
  });
  // Without device.json there is no id to send, so the call ends before any request.
  assert.equal(await bridge.reregisterDevice('t'), null);
  assert.equal(sent.length, 0);
  // The accepted id must stay last, because it remains in the file for the registrations below.
  for (const [id, accepted] of [
    ['desktop_abc', false],
    ['desktop_ab/cd', false],
    ['desktop_abcd', true],
  ] as const) {
    writeFileSync(path.join(stateDir, 'device.json'), JSON.stringify({ device_id: id }));
    assert.equal(bridge.getStableDeviceId(), accepted ? id : null);
  }
  // A successful reply without a usable id, such as `phone`, keeps the saved id. A refusal, or a
  // body that isn't a JSON object, gives null.
  for (const [status, body, expected] of [
    [201, '{"data":{}}', 'desktop_abcd'],
    [200, '{"data":{"device_id":"desktop_other"}}', 'desktop_other'],
    [200, '{"data":{"device_id":"phone"}}', 'desktop_abcd'],
    [200, '{"success":false}', null],
    [200, 'ok', null],
    [403, '{}', null],
  ] as const) {
    answer = { status, body };
    assert.equal(await bridge.reregisterDevice('t'), expected, body);
  }
  // With null, the fake throws as if offline.
  answer = null;
  assert.equal(await bridge.reregisterDevice('t'), null);
  assert.equal(log.at(-1), 'device re-registration failed: network error');
  // The base URL's trailing slash isn't doubled, and the name of 120 characters is cut to 100.
  assert.deepEqual(sent[0], [
    'http://backend/api/devices/register',
    'bearer t',
    { client_type: 'desktop', device_id: 'desktop_abcd', device_name: 'x'.repeat(100) },
  ]);
});
