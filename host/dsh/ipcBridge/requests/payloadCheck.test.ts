/*
 * Tests `checkPayload` on its own, without a bridge or handlers. `ACCEPTED` holds one valid
 * payload per channel; `check` adds the common fields, lays a change over them and passes the
 * result on with a byte counter. So a refusal can be put down to the change, and the expected
 * message tells which rule was applied first. Huge and unserializable payloads have tests of their
 * own, because there the point is how the check gets through the data.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DshBridgeChannel } from '#shared/protocol/bridgeTables.ts';
import { checkPayload } from './payloadCheck.ts';

const createId = (prefix: string) => `${prefix}_${'0123456789abcdef'.repeat(2)}`;
/**
 * Builds `depth` objects inside one another, the innermost empty: 1 gives `{}`, 2 gives `{ inner:
 * {} }`.
 */
const createNested = (depth: number): object => (depth === 1 ? {} : { inner: createNested(depth - 1) });

/** A valid payload for each channel. */
const ACCEPTED = {
  'dsh.status': {},
  'dsh.createSession': {},
  'dsh.prompt': { sessionId: 's', text: '问'.repeat(20_000), modelAlias: 'hollarvine-model-a_1' },
  'dsh.bindResources': { sessionId: 's', bindings: [] },
  'dsh.unbindResources': { sessionId: 's', bindingIds: ['b'] },
  'dsh.cancel': { sessionId: 's' },
  'dsh.decideApproval': { approvalId: createId('apr'), decision: 'allow-once', grant: 'session' },
  'dsh.subscribe': { op: 'unsubscribe', subscriptionId: 'x' },
  'dsh.bootstrapGatewaySession': { voktToken: 'a.b.c', modelAliases: ['m'] },
  'dsh.artifacts': { op: 'list-candidates', sessionId: 's', displayName: 'ignored' },
  'dsh.getRuntimePolicy': {},
  'dsh.accessMode': { op: 'set', aiRead: false },
  'dsh.purgeSession': { sessionId: 'dshs_a-1' },
  'dsh.answerUserQuestion': {
    questionId: createId('qst'),
    answers: [{ id: 'with blank', selected: [], custom: '' }],
  },
  'dsh.spawnRuns': { sessionId: 's' },
  'dsh:legal-retrieval-supplement': { sessionId: 's', turnRequestId: 't', queries: ['《民法典》 第5条'] },
  'dsh.cloudDelegateConversations': {},
  'dsh.exportConversation': {
    title: '咨询',
    format: 'word',
    messages: [{ role: 'user', content: '问'.repeat(200_000), createdAt: '10:00', extra: 1 }],
  },
} satisfies Record<DshBridgeChannel, object>;

/**
 * `dsh.status` and `dsh.subscribe` get no `requestId`: the first refuses the field, and the
 * unsubscribe request is accepted without it.
 */
function check(channel: DshBridgeChannel, change: object = {}) {
  const common = ['dsh.status', 'dsh.subscribe'].includes(channel) ? {} : { requestId: 'r1' };
  // The order of the spreads matters: `change` comes last and so wins over the valid values. A
  // field changed to `undefined` stays as a key.
  const input = { protocolVersion: 0, ...common, ...ACCEPTED[channel], ...change };
  return checkPayload(channel, input, Buffer.byteLength);
}

test('every channel accepts a valid payload', () => {
  // Some samples test a limit from below. The prompt has exactly 20,000 characters, one fewer than
  // the refused text in the next test. The export has 600,000 bytes in one message, far more than
  // a prompt may have, so its byte limit must be a different one.
  for (const channel of Object.keys(ACCEPTED) as DshBridgeChannel[])
    assert.equal(check(channel).ok, true, `${channel} ${JSON.stringify(check(channel)).slice(0, 200)}`);
});

test('an invalid payload is refused with the message of the first rule that it breaks', () => {
  // Turns the valid `list-candidates` request into a decision. The fields set to `undefined`
  // cancel those of the sample; a case can put `displayName` back after the spread.
  const artifactDecision = {
    candidateId: createId('ac'),
    op: 'decide',
    sessionId: undefined,
    displayName: undefined,
  };
  // Valid by itself. In the last case it stands before a bad entry, so the check has to look
  // beyond the first.
  const message = { role: 'user', content: '问' };
  // Some changes break two rules to pin down the order: 33 zeros as `resourceRefs` fail by count
  // before content, but 33 empty `bindingIds` by content before count. In the first case
  // `createNested(6)` is spread, so the request itself is the outermost of 6 levels; as the value
  // of `selectedRuntime` it makes 7, which is too deep.
  const cases: [DshBridgeChannel, object, string, string?][] = [
    ['dsh.cancel', createNested(6), 'request field not allowed: inner'],
    [
      'dsh.prompt',
      { selectedRuntime: createNested(6) },
      'request object depth exceeds limit',
      'field-limit-exceeded',
    ],
    [
      'dsh.prompt',
      { selectedRuntime: 'x'.repeat(131_072) },
      'request body exceeds byte limit',
      'payload-too-large',
    ],
    ['dsh.cancel', { api_Key: 1, protocolVersion: 1 }, 'request contains sensitive field'],
    ['dsh.cancel', { 文件: 1 }, 'request field not allowed: unknown'],
    ['dsh.cancel', { protocolVersion: '0' }, 'unsupported protocolVersion'],
    ['dsh.cancel', { requestId: 'r 1' }, 'requestId must be a non-empty id'],
    ['dsh.status', { requestId: 'r1' }, 'request field not allowed: requestId'],
    ['dsh.createSession', { sessionId: '' }, 'sessionId must be a non-empty id'],
    [
      'dsh.prompt',
      { modelAlias: 'hollarvine-default\n', text: '' },
      'modelAlias must be a platform model alias',
    ],
    ['dsh.prompt', { text: '\u3000\n' }, 'text must be a non-empty string'],
    ['dsh.prompt', { text: 'x'.repeat(20_001) }, 'text length exceeds limit', 'field-limit-exceeded'],
    [
      'dsh.prompt',
      { resourceRefs: Array(33).fill(0) },
      'resourceRefs count exceeds limit',
      'field-limit-exceeded',
    ],
    ['dsh.prompt', { resourceRefs: [{}] }, 'resourceRefs failed protocol guard'],
    [
      'dsh.prompt',
      { mountedKnowledgeBaseIds: Array(11).fill('k') },
      'mountedKnowledgeBaseIds must be an array of ids (max 10)',
    ],
    ['dsh.unbindResources', { bindingIds: Array(33).fill('') }, 'bindingIds must be an array of ids'],
    [
      'dsh.unbindResources',
      { bindingIds: Array(33).fill('b') },
      'bindingIds count exceeds limit',
      'field-limit-exceeded',
    ],
    ['dsh.decideApproval', { decision: 'reject', grant: 'ever' }, 'grant must not accompany reject'],
    ['dsh.decideApproval', { grant: 'ever' }, 'grant must be session or workspace'],
    ['dsh.subscribe', { op: undefined }, 'requestId must be a non-empty id'],
    ['dsh.subscribe', { op: 'follow' }, 'op must be subscribe or unsubscribe'],
    ['dsh.bootstrapGatewaySession', { voktToken: 'a b' }, 'voktToken must be a non-empty opaque token'],
    [
      'dsh.bootstrapGatewaySession',
      { modelAliases: [] },
      'modelAliases count exceeds limit',
      'field-limit-exceeded',
    ],
    ['dsh.artifacts', { decision: 'reject' }, 'list-candidates must not carry decision fields'],
    [
      'dsh.artifacts',
      { ...artifactDecision, decision: 'create', displayName: 'a/b' },
      'displayName must be a display name',
    ],
    [
      'dsh.artifacts',
      { ...artifactDecision, decision: 'reject', displayName: 'a' },
      'reject must not carry target fields',
    ],
    [
      'dsh.artifacts',
      { ...artifactDecision, decision: 'create', overwriteFileId: 'f' },
      'create must not carry overwrite fields',
    ],
    [
      'dsh.artifacts',
      { ...artifactDecision, decision: 'overwrite', overwriteFileId: 'f' },
      'overwrite requires overwriteFileId and overwriteContentVersion',
    ],
    ['dsh.artifacts', { op: 'stage-cloud-artifact', taskId: '-t' }, 'taskId format invalid'],
    ['dsh.accessMode', { op: 'get' }, 'get must not carry aiRead'],
    ['dsh.accessMode', { mode: 'full-access' }, 'mode must be view-only, workspace-write or full'],
    ['dsh.accessMode', { aiRead: undefined }, 'set requires mode or aiRead'],
    ['dsh.purgeSession', { sessionId: 'dshs_../x' }, 'sessionId must be a dsh session id'],
    [
      'dsh.answerUserQuestion',
      { answers: [{ id: '1', selected: [], more: 1 }] },
      'answers entry field not allowed',
    ],
    [
      'dsh.answerUserQuestion',
      { answers: [{ id: '1', selected: [''] }, null] },
      'answers entry selected must be option labels',
    ],
    [
      'dsh.answerUserQuestion',
      { answers: [{ id: '1', selected: [] }, null] },
      'answers entries must be objects',
    ],
    [
      'dsh:legal-retrieval-supplement',
      { queries: Array(5).fill('q') },
      'queries count exceeds limit',
      'field-limit-exceeded',
    ],
    [
      'dsh.exportConversation',
      { messages: [message, { ...message, role: 'system' }] },
      'messages entries failed guard',
    ],
  ];
  for (const [channel, change, expected, code = 'invalid-request'] of cases)
    assert.deepEqual(
      check(channel, change),
      { ok: false, error: { code, message: expected, retryable: false } },
      `${channel} ${expected}`,
    );
});

test('a huge payload is refused before all of it is converted to JSON', () => {
  // Stands right after the huge value in the array. `JSON.stringify` goes through an array in
  // order, so a call means that the check carried on past the limit.
  const toJSON = () => assert.fail('the value after the huge one was converted to JSON');
  let sharedObject = {};
  // 17 doublings give 2^17 = 131,072 innermost objects when written out, although just 18 exist in
  // memory. The request must be refused for its size, not for its depth.
  for (let depth = 0; depth < 17; depth += 1) sharedObject = { one: sharedObject, other: sharedObject };
  // Here the size is in the property names: 9 times 20,000 characters, each with just a 0 as its
  // value. Counting the values alone would miss it.
  const longKeys = Array(9).fill({ ['x'.repeat(20_000)]: 0 });
  for (const huge of [
    'x'.repeat(131_073),
    Array(131_073).fill(0),
    new Uint8Array(131_073),
    sharedObject,
    longKeys,
  ])
    assert.partialDeepStrictEqual(check('dsh.prompt', { selectedRuntime: [huge, { toJSON }] }), {
      error: { code: 'payload-too-large' },
    });
});

test('a payload that isn’t an object or can’t be converted to JSON is refused', () => {
  const cyclic: Record<string, unknown> = { protocolVersion: 0 };
  cyclic.self = cyclic;
  // `JSON.stringify` throws for a cycle and for a bigint; both must become a normal refusal, not
  // an exception.
  const cases: [unknown, string][] = [
    [undefined, 'request body must be an object'],
    [[], 'request body must be an object'],
    [cyclic, 'request body is not serializable'],
    [{ protocolVersion: 0n }, 'request body is not serializable'],
  ];
  // Calls `checkPayload` directly, because `check` would spread the input into a new object and so
  // turn `undefined` or `[]` into a valid request.
  for (const [input, expected] of cases)
    assert.partialDeepStrictEqual(checkPayload('dsh.status', input, Buffer.byteLength), {
      error: { message: expected },
    });
});
