/*
 * Checks the rewriting of model calls by sending small conversations through
 * `mutateChatCompletionsBody` as JSON bytes and comparing the messages that come back.
 * `registerFile` and `registerMarker` first store a text and return the marker that stands for it;
 * the tests then place that marker in user, tool or assistant messages. `rewrite` serializes and
 * parses around the call, and null means that the body would be sent as it is. The stores are
 * shared by the tests and not cleared between them, so a registration must not clash with an
 * earlier one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeDurableResourceMarkerV2 } from '#shared/resourceMarker.ts';
import {
  createWorkspaceReadTokenStore,
  getSharedDocumentToolTokenStore,
  getSharedWebSearchTokenStore,
} from '../../outsideNames.ts';
import { MARKER_TOKENS } from '../../tools/markerTokenStore.ts';
import type { AttachedFile } from '../attachedFiles.ts';
import { createResourceContextStore } from '../contextStore.ts';
import { consumeInjectionTerminals, registerSharedWorkspaceAiReadSource } from './injectionGate.ts';
import { mutateChatCompletionsBody, TITLE_PROMPT_PREFIX } from './modelCallRewriting.ts';
import { createTestFile, createTestPrompt } from './testPrompt.ts';

type Messages = readonly unknown[];

const contextStore = createResourceContextStore();
/**
 * Only workspace-read markers are looked up in this store. For the other families the rewriting
 * falls back to the shared stores, which is why `registerMarker` writes to those.
 */
const workspaceReadStore = createWorkspaceReadTokenStore();

/** Returns the rewritten messages, or null if the call isn't changed. */
function rewrite(messages: Messages): Messages | null {
  const body = Buffer.from(JSON.stringify({ model: 'm', messages, stream: true }));
  const rewritten = mutateChatCompletionsBody(body, contextStore, workspaceReadStore);
  if (rewritten === null) return null;
  const call = JSON.parse(rewritten.toString());
  // The body is written field by field, so this checks that the fields around `messages` survive
  // in their order.
  assert.deepEqual(Object.keys(call), ['model', 'messages', 'stream']);
  return call.messages;
}

/** Registers a prompt with one file and returns the file's marker line. */
function registerFile(digit: number, content = '正文'): string {
  const prompt = createTestPrompt(`r${digit}`, createTestFile(digit, { content }));
  contextStore.register(prompt);
  return prompt.markerLines[0] as string;
}

/** Stores a text for session "s1" and returns a marker of the given family for it. */
function registerMarker(family: 'workspaceRead' | 'documentTool' | 'webSearch', injection: string): string {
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

const MASKED_NUMBERS_NOTICE =
  '（以上文件中的号码和邮箱已脱敏。占位符相同，不表示原号码相同：请勿据此认定两处号码一致。）';

/** What the model gets in place of a test file whose text isn't sent. */
function noteFor({ displayName, uri }: AttachedFile): string {
  // For digit 1, the URI ends in `lf_` and 32 ones, and that last segment is the ID.
  const fileId = uri.split('/').at(-1);
  return `（用户在此附上了文件《${displayName}》，它的正文不在当前对话中。回答需要时，请先用 workspace_read 读取，fileId 为 ${fileId}；读不到就告诉用户，勿凭记忆作答。）`;
}

test('tool markers are replaced with their exact texts, but file content only if the user allows it', (t) => {
  // `$&` here and `$1` below have a special meaning in a replacement string for `String.replace`.
  // They must come out literally, which works because the markers are replaced through a function.
  const readMarker = registerMarker('workspaceRead', '电话13800138000，价格 $& 元');
  const documentMarker = registerMarker('documentTool', '文档正文');
  const searchMarker = registerMarker('webSearch', '$1 13800138000');
  const messages = [
    { role: 'user', content: `请看 ${readMarker}` },
    { role: 'assistant', content: null, tool_calls: [{ id: 'c1' }] },
    { role: 'tool', tool_call_id: 'c1', content: `${readMarker}\n${readMarker}\n${searchMarker}` },
    { role: 'assistant', content: [{ type: 'text', text: documentMarker }, { type: 'image_url' }] },
  ];
  // No permission source is registered yet. The three refusals are the two read markers in the
  // tool message and the document marker. The user message isn't searched for tool markers, and
  // the web search text is inserted as stored, without a permission check or masking.
  const denied = rewrite(messages);
  assert.match(JSON.stringify(denied), /用户未授权助手读取.*用户未授权助手读取.*用户未授权助手读取/s);
  assert.equal(consumeInjectionTerminals('s1').denied, 3);

  // Registering returns the function that undoes it, so the permission ends with this test.
  t.after(registerSharedWorkspaceAiReadSource({ aiReadFor: (sessionId) => sessionId === 's1' }));
  const text = `电话[已脱敏:手机号]，价格 $& 元\n${MASKED_NUMBERS_NOTICE}`;
  const expected = [
    messages[0],
    messages[1],
    { role: 'tool', tool_call_id: 'c1', content: `${text}\n${text}\n$1 13800138000` },
    { role: 'assistant', content: [{ type: 'text', text: '文档正文' }, { type: 'image_url' }] },
  ];
  // Each call numbers the occurrences from 1 again. Both therefore report the same pairs: the read
  // marker 1 and 2, and the document marker 1.
  assert.deepEqual(rewrite(messages), expected);
  assert.deepEqual(rewrite(messages), expected);
  // Both calls contain the same three markers, so each marker is counted once.
  assert.equal(consumeInjectionTerminals('s1').injected, 3);
});

test('a marker whose text is missing becomes a placeholder, and a malformed marker stays unchanged', () => {
  // These 24 lowercase digits form a valid token that was never registered. In uppercase they no
  // longer match the marker pattern.
  const hex = '0123456789abcdef01234567';
  const malformedMarker = `[morvelin-web-search wst_${hex.toUpperCase()}]`;
  assert.deepEqual(
    rewrite([{ role: 'tool', content: `[morvelin-web-search wst_${hex}]${malformedMarker}` }]),
    [{ role: 'tool', content: `（该联网检索结果已不可用）${malformedMarker}` }],
  );
  assert.equal(rewrite([{ role: 'tool', content: malformedMarker }]), null);
});

test('the newest message with files gets their text, and earlier files are named with the way to read them', () => {
  const olderMarker = registerFile(1);
  const newerMarker = registerFile(2, '张三 a@b.com');
  // The expected block comes from the store, so the test doesn't depend on its format.
  const block = contextStore
    .findActiveByMarkerLines(newerMarker)
    ?.modelContext.openForInjection('dsh-resource-proxy');
  const maskedBlock = `${block?.replace('a@b.com', '[已脱敏:邮箱]')}\n${MASKED_NUMBERS_NOTICE}`;
  // The extra characters make the marker's data unreadable, but it's still recognized as a marker
  // and removed.
  const invalidMarker = newerMarker.replace('v2 ', 'v2 AAAA');

  // The search for files runs from the newest message back. The third has no usable marker, so the
  // second gets the text. In the first, the newer marker disappears without a note because its
  // file's text is already being sent; only the older file is described.
  assert.deepEqual(
    rewrite([
      { role: 'user', content: `第一问\n${olderMarker}\n${newerMarker}` },
      { role: 'user', content: [{ type: 'text', text: `第二问\n${newerMarker}` }, { type: 'image_url' }] },
      { role: 'user', content: `第三问\n\n\n\n谢谢 \n${invalidMarker}` },
    ]),
    [
      { role: 'user', content: `第一问\n${noteFor(createTestFile(1))}` },
      {
        role: 'user',
        content: [
          { type: 'text', text: '第二问' },
          { type: 'image_url' },
          { type: 'text', text: maskedBlock },
        ],
      },
      { role: 'user', content: '第三问\n\n谢谢' },
    ],
  );
  assert.deepEqual(rewrite([{ role: 'user', content: `问\n${newerMarker}` }]), [
    { role: 'user', content: `问\n\n${maskedBlock}` },
  ]);
  // Nothing remains once the marker is removed, so the block stands alone, without blank lines
  // before it.
  assert.deepEqual(rewrite([{ role: 'user', content: newerMarker }]), [
    { role: 'user', content: maskedBlock },
  ]);
});

test('after its turn, an attached file is named with its number masked, even in a quoted conversation', () => {
  const displayName = '借条"13800138000".txt';
  // The marker is encoded directly and its file isn't registered, so the store has no text to send
  // and the note is used.
  const marker = encodeDurableResourceMarkerV2({ ...createTestFile(4), displayName });
  const note = noteFor({ ...createTestFile(4), displayName: '借条 [已脱敏:手机号] .txt' });
  const question = { role: 'user', content: '那违约金呢？' };
  assert.deepEqual(
    rewrite([{ role: 'user', content: marker }, { role: 'assistant', content: '好' }, question]),
    [{ role: 'user', content: note }, { role: 'assistant', content: '好' }, question],
  );
  // Here the marker sits inside a JSON string and is replaced in place. A quotation mark in the
  // note would end that string early, so those in the file name become spaces.
  const quoted = JSON.stringify([{ text: `问\n${marker}` }]);
  const [summaryRequest] = rewrite([{ role: 'user', content: `总结：${quoted}` }]) as { content: string }[];
  assert.deepEqual(JSON.parse(summaryRequest.content.slice(3)), [{ text: `问\n${note}` }]);
});

test('only the file markers are removed from a request for a title', () => {
  const marker = registerFile(3);
  // This marker has a stored text, yet it must stay: a title request is handled before any tool
  // markers are replaced.
  const toolMarker = registerMarker('webSearch', '结果');
  const createTitleRequest = (quoted: string) => [
    { role: 'system', content: toolMarker },
    { role: 'user', content: `${TITLE_PROMPT_PREFIX}\n${quoted}` },
  ];
  assert.deepEqual(
    rewrite(createTitleRequest(JSON.stringify([{ text: `借款\n${marker}`, at: 1 }, { text: '利息' }]))),
    createTitleRequest('[{"text":"借款","at":1},{"text":"利息"}]'),
  );
  assert.equal(rewrite(createTitleRequest(JSON.stringify([{ text: '借款' }]))), null);
  // The quoted list isn't valid JSON, so the request is left as it is, marker included.
  assert.equal(rewrite(createTitleRequest(`[${marker}`)), null);
  // With a second user message, this is an ordinary conversation and not a request for a title.
  assert.notEqual(
    rewrite([...createTitleRequest(JSON.stringify([{ text: marker }])), { role: 'user', content: '' }]),
    null,
  );
});

test('a request body without chat messages isn’t changed', () => {
  // Every body below except the empty one and `null` contains this valid marker, so null results
  // from the missing messages and not from a lack of markers.
  const marker = registerFile(4);
  for (const body of [
    '',
    'null',
    `["${marker}"]`,
    `{"messages":[],"x":"${marker}"}`,
    `{"messages":"${marker}"}`,
  ]) {
    assert.equal(mutateChatCompletionsBody(Buffer.from(body), contextStore), null);
  }
  // This list does pass as a conversation, but its marker is outside `content`, the only place
  // where texts are read.
  assert.equal(rewrite([null, 1, { role: 'user' }, { role: 'user', content: 5, x: marker }]), null);
});
