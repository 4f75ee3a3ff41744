import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BackendHttpRequest } from '../../common/backendClient.ts';
import { createRedactor } from '../redaction.ts';
import {
  createGatewayRedactor,
  GATEWAY_TOKEN_STEM,
  GatewayCredentialClient,
  normalizeGatewayBaseUrl,
  parseGatewayTime,
} from './index.ts';

const TOKEN = `${GATEWAY_TOKEN_STEM}abcdef`;
const REQUEST = { device_id: 'desktop_1234', sidecar_launch_id: 'launch', model_aliases: ['asked'] };

function createClientWithAnswer(status: number, answer: unknown) {
  const sent: { url: string; request: BackendHttpRequest }[] = [];
  const lines: string[] = [];
  const log = (line: unknown) => void lines.push(String(line));
  const client = new GatewayCredentialClient({
    baseUrl: 'http://gateway.test',
    logger: { info: log, warn: log },
    async http(url, request) {
      sent.push({ url, request });
      if (status === 0) throw new Error('no network');
      return { status, text: async () => (typeof answer === 'string' ? answer : JSON.stringify(answer)) };
    },
  });
  return { client, sent, lines };
}

test('a new credential has the models and the lifetime that the gateway granted', async () => {
  const data = {
    token: TOKEN,
    issued_at: 1_700_000_000,
    expires_at: '2023-11-14T23:13:20Z',
    model_aliases: ['given'],
  };
  const { client, sent } = createClientWithAnswer(200, { data });
  assert.deepEqual(await client.issue('user-token', REQUEST), {
    token: TOKEN,
    issuedAt: 1_700_000_000_000,
    expiresAt: 1_700_003_600_000,
    modelAliases: ['given'],
    sidecarLaunchId: 'launch',
    deviceId: 'desktop_1234',
  });
  const [{ url, request }] = sent;
  assert.equal(url, 'http://gateway.test/morvelin/api/models/gateway/credentials/issue');
  assert.equal(request.method, 'POST');
  assert.deepEqual(request.headers, {
    'content-type': 'application/json',
    'vokt-auth': 'bearer user-token',
  });
  assert.deepEqual(JSON.parse(String(request.body)), REQUEST);
});

test('each kind of bad response throws its own error', async () => {
  const validData = { token: TOKEN, issued_at: 2, expires_at: 3, model_aliases: [] };
  const badShapeMessage = 'gateway issue response data does not satisfy DTO';
  const issueCases: [number, unknown, string, string][] = [
    [403, '', 'auth-required', 'vokt identity rejected by gateway'],
    [409, '', 'server-error', 'gateway issue failed with http 409'],
    [0, '', 'unreachable', 'gateway endpoint unreachable'],
    [200, '<html>', 'bad-response', 'gateway issue response not JSON'],
    [200, [validData], 'bad-response', 'gateway issue response not an object'],
    [200, { data: [validData] }, 'bad-response', 'gateway issue response missing ApiResponse.data'],
    [200, { data: { ...validData, token: 'abcdef' } }, 'bad-response', badShapeMessage],
    [200, { data: { ...validData, model_aliases: [1] } }, 'bad-response', badShapeMessage],
    [200, { data: { ...validData, expires_at: 'soon' } }, 'bad-response', badShapeMessage],
    [
      200,
      { data: { ...validData, expires_at: 2 } },
      'bad-response',
      'gateway issue returned invalid lifetime',
    ],
  ];
  for (const [status, answer, kind, message] of issueCases)
    await assert.rejects(createClientWithAnswer(status, answer).client.issue('user-token', REQUEST), {
      kind,
      message,
    });
  for (const [status, kind] of [
    [422, 'renew-rejected'],
    [401, 'auth-required'],
    [500, 'server-error'],
  ] as const)
    await assert.rejects(createClientWithAnswer(status, '').client.renew('user-token', TOKEN), { kind });
});

test('a failed revocation writes one log line and throws no error', async () => {
  for (const [status, answer, line] of [
    [500, '', 'gateway revoke failed with http 500'],
    [200, { data: { revoked: false } }, 'gateway revoke failed: bad-response'],
    [0, '', 'gateway revoke failed: unreachable'],
    [200, { data: { revoked: true } }, 'gateway credential revoked: true'],
  ] as const) {
    const { client, lines } = createClientWithAnswer(status, answer);
    await client.revoke('user-token', { token: TOKEN });
    assert.deepEqual(lines, [line]);
  }
});

test('times up to 10^12 are read as seconds, larger ones as milliseconds', () => {
  for (const [given, milliseconds] of [
    [1.5, 1500],
    [1e12, 1e15],
    [1_700_000_000_000.9, 1_700_000_000_000],
  ])
    assert.equal(parseGatewayTime(given), milliseconds);
  for (const bad of [0, -1, 'soon'])
    assert.throws(() => parseGatewayTime(bad), { message: 'gateway returned invalid time' });
});

test('the path of the gateway is removed from the end of its address, but only once', () => {
  const origin = 'https://gateway.test';
  for (const [given, base] of [
    [` ${origin}/morvelin/api// `, origin],
    [`${origin}/morvelin/`, origin],
    [`${origin}/morvelin/api/morvelin/api`, `${origin}/morvelin/api`],
    [`${origin}/other/`, `${origin}/other`],
  ])
    assert.equal(normalizeGatewayBaseUrl(given), base);
});

test('credentials are masked everywhere in log texts', () => {
  const redactor = createGatewayRedactor(createRedactor());
  redactor.register('a registered one');
  for (const [text, masked] of [
    [`GET /v1?key=${TOKEN}&a=1`, 'GET /v1?key=<redacted>&a=1'],
    ['with sk-12345678 and a registered one', 'with <redacted> and <redacted>'],
    ['MORVELIN_MODEL_GATEWAY_TOKEN=abc def', 'MORVELIN_MODEL_GATEWAY_TOKEN=<redacted> def'],
    ['Authorization: Bearer a.b.c', 'Authorization: Bearer <redacted>'],
  ])
    assert.equal(redactor.redact(text), masked);
});
