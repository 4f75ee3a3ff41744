import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeDurableResourceMarkerV2 } from '../../../../src/services/dsh/resourceMarker.ts';
import { getSharedDocumentToolTokenStore } from '../../documentTools/tokenStore.ts';
import { MARKER_TOKENS } from '../../tools/markerTokenStore.ts';
import { getSharedWebSearchTokenStore } from '../../webSearch/tokenStore.ts';
import { createWorkspaceReadTokenStore } from '../../workspaceTools/tokenStore.ts';
import { createResourceContextStore } from '../contextStore.ts';
import { consumeInjectionTerminals, registerSharedWorkspaceAiReadSource } from './injectionGate.ts';
import { mutateChatCompletionsBody, TITLE_PROMPT_PREFIX } from './modelCallRewriting.ts';
import { testFile, testPrompt } from './testPrompt.ts';

type Messages = readonly unknown[];

const contextStore = createResourceContextStore();
const workspaceReadStore = createWorkspaceReadTokenStore();

/** The rewritten messages, or null when the call goes on as it came. */
function rewrite(messages: Messages): Messages | null {
  const body = Buffer.from(JSON.stringify({ model: 'm', messages, stream: true }));
  const rewritten = mutateChatCompletionsBody(body, contextStore, workspaceReadStore);
  if (rewritten === null) return null;
  const call = JSON.parse(rewritten.toString());
  assert.deepEqual(Object.keys(call), ['model', 'messages', 'stream']);
  return call.messages;
}

/** Registers a prompt with one file and gives its marker line. */
function attach(digit: number, content = '正文'): string {
  const prompt = testPrompt(`r${digit}`, testFile(digit, { content }));
  contextStore.register(prompt);
  return prompt.markerLines[0] as string;
}

/** A marker of the family whose text is kept for session "s1". */
function keep(family: 'workspaceRead' | 'documentTool' | 'webSearch', injection: string): string {
  const { createToken, formatMarker } = MARKER_TOKENS[family];
  const marker = formatMarker(createToken());
  const common = { sessionId: 's1', requestId: marker, marker, injection, registeredAt: Date.now() };
  const grantedVia = 'approval';
  if (family === 'webSearch') {
    getSharedWebSearchTokenStore().register({ ...common, sourceCount: 1, grantedVia });
  } else if (family === 'documentTool') {
    const details = { action: 'read', displayName: '合同', grantedVia };
    getSharedDocumentToolTokenStore().register({ ...common, ...details });
  } else {
    const details = { displayName: '合同', contentVersion: '', byteLength: 1, truncated: false, grantedVia };
    workspaceReadStore.register({ ...common, ...details });
  }
  return marker;
}

test('markers of tools become their texts, literally, and file content only with consent', (t) => {
  const read = keep('workspaceRead', '电话13800138000，价格 $& 元');
  const processed = keep('documentTool', '文档正文');
  const searched = keep('webSearch', '$1 13800138000');
  const messages = [
    { role: 'user', content: `请看 ${read}` },
    { role: 'assistant', content: null, tool_calls: [{ id: 'c1' }] },
    { role: 'tool', tool_call_id: 'c1', content: `${read}\n${read}\n${searched}` },
    { role: 'assistant', content: [{ type: 'text', text: processed }, { type: 'image_url' }] },
  ];
  const denied = rewrite(messages);
  assert.match(JSON.stringify(denied), /用户未授权助手读取.*用户未授权助手读取.*用户未授权助手读取/s);
  assert.equal(consumeInjectionTerminals('s1').denied, 3);

  t.after(registerSharedWorkspaceAiReadSource({ aiReadFor: (sessionId) => sessionId === 's1' }));
  const text = '电话[已脱敏:手机号]，价格 $& 元';
  const expected = [
    messages[0],
    messages[1],
    { role: 'tool', tool_call_id: 'c1', content: `${text}\n${text}\n$1 13800138000` },
    { role: 'assistant', content: [{ type: 'text', text: '文档正文' }, { type: 'image_url' }] },
  ];
  assert.deepEqual(rewrite(messages), expected);
  assert.deepEqual(rewrite(messages), expected);
  // Two calls with the same three markers.
  assert.equal(consumeInjectionTerminals('s1').injected, 3);
});

test('a marker without its text becomes a placeholder, one that is malformed stays', () => {
  const hex = '0123456789abcdef01234567';
  const malformed = `[morvelin-web-search wst_${hex.toUpperCase()}]`;
  assert.deepEqual(rewrite([{ role: 'tool', content: `[morvelin-web-search wst_${hex}]${malformed}` }]), [
    { role: 'tool', content: `（该联网检索结果已不可用）${malformed}` },
  ]);
  assert.equal(rewrite([{ role: 'tool', content: malformed }]), null);
});

test('attached files go to the newest message that has them, and their markers go from all', () => {
  const older = attach(1);
  const newer = attach(2, '张三 a@b.com');
  const block = contextStore
    .findActiveByMarkerLines(newer)
    ?.modelContext.openForInjection('dsh-resource-proxy');
  const masked = block?.replace('a@b.com', '[已脱敏:邮箱]');
  const unknown = newer.replace('v2 ', 'v2 AAAA');

  assert.deepEqual(
    rewrite([
      { role: 'user', content: `第一问\n${older}` },
      { role: 'user', content: [{ type: 'text', text: `第二问\n${newer}` }, { type: 'image_url' }] },
      { role: 'user', content: `第三问\n\n\n\n谢谢 \n${unknown}` },
    ]),
    [
      { role: 'user', content: '第一问' },
      {
        role: 'user',
        content: [{ type: 'text', text: '第二问' }, { type: 'image_url' }, { type: 'text', text: masked }],
      },
      { role: 'user', content: '第三问\n\n谢谢' },
    ],
  );
  assert.deepEqual(rewrite([{ role: 'user', content: `问\n${newer}` }]), [
    { role: 'user', content: `问\n\n${masked}` },
  ]);
  assert.deepEqual(rewrite([{ role: 'user', content: newer }]), [{ role: 'user', content: masked }]);
  assert.equal(rewrite([{ role: 'user', content: `问\n${unknown}` }]), null);

  const earlier = { ...testFile(4), displayName: '借条13800138000.txt' };
  const markerOf = (displayName: string) => encodeDurableResourceMarkerV2({ ...earlier, displayName });
  assert.deepEqual(rewrite([{ role: 'user', content: `问\n${markerOf(earlier.displayName)}` }]), [
    { role: 'user', content: `问\n${markerOf('借条[已脱敏:手机号].txt')}` },
  ]);
});

test('a request for a title loses the markers of files and nothing else', () => {
  const marker = attach(3);
  const tool = keep('webSearch', '结果');
  const ask = (quoted: string) => [
    { role: 'system', content: tool },
    { role: 'user', content: `${TITLE_PROMPT_PREFIX}\n${quoted}` },
  ];
  assert.deepEqual(
    rewrite(ask(JSON.stringify([{ text: `借款\n${marker}`, at: 1 }, { text: '利息' }]))),
    ask('[{"text":"借款","at":1},{"text":"利息"}]'),
  );
  assert.equal(rewrite(ask(JSON.stringify([{ text: '借款' }]))), null);
  assert.equal(rewrite(ask(`[${marker}`)), null);
  // With a second message of the user it is a conversation like any other.
  assert.notEqual(rewrite([...ask(JSON.stringify([{ text: marker }])), { role: 'user', content: '' }]), null);
});

test('a body that is no conversation goes on as it came', () => {
  const marker = attach(4);
  for (const body of [
    '',
    'null',
    `["${marker}"]`,
    `{"messages":[],"x":"${marker}"}`,
    `{"messages":"${marker}"}`,
  ]) {
    assert.equal(mutateChatCompletionsBody(Buffer.from(body), contextStore), null);
  }
  assert.equal(rewrite([null, 1, { role: 'user' }, { role: 'user', content: 5, x: marker }]), null);
});
