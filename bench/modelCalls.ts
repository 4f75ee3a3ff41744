// Measures how much time the host adds to the engine's model calls. Rewriting a long conversation is compared with
// parsing and writing its JSON. Streaming an answer through the proxy is compared with reading it directly from the
// gateway.
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createBoundedLogger } from '../host/dsh/boundedLog.ts';
import { formatWorkspaceReadMarker, getSharedWorkspaceReadTokenStore } from '../host/dsh/outsideNames.ts';
import {
  createDshLoopbackProxy,
  createResourceContextStore,
  mutateChatCompletionsBody,
  registerSharedWorkspaceAiReadSource,
} from '../host/dsh/resourceContext/index.ts';
import { MARKER_TOKENS } from '../host/dsh/tools/markerTokenStore.ts';
import { compare, measureFastestRounds, report } from './compare.ts';

const CHUNK_COUNT = 500;

const body = createLongConversation();
const contextStore = createResourceContextStore();
const rewrite = () => mutateChatCompletionsBody(body, contextStore);
// The reference also writes the rewritten body. This body is longer than the original, because it contains the files'
// texts instead of their markers.
const rewritten = JSON.parse(String(rewrite()));
await compare(
  {
    work: `rewriting a model call of ${(body.length / 1e6).toFixed(1)} MB`,
    reference: 'parsing it and writing the new one',
    limit: 1.5,
  },
  rewrite,
  () => [JSON.parse(body.toString()), Buffer.from(JSON.stringify(rewritten))],
);
await measureStreaming();

/** Creates a conversation of 50 turns. Each has a question, the marker of a file that was read, and a long answer. */
function createLongConversation(): Buffer {
  registerSharedWorkspaceAiReadSource({ aiReadFor: () => true });
  const clause = '乙方应当在收到通知之日起十五日内付清全部价款。\n';
  const party = '乙方联系电话：13800138000，邮箱：li@example.com。\n';
  const messages: object[] = [];
  for (let turn = 0; turn < 50; turn += 1) {
    const marker = formatWorkspaceReadMarker(MARKER_TOKENS.workspaceRead.createToken());
    getSharedWorkspaceReadTokenStore().register({
      sessionId: 's1',
      requestId: `r${turn}`,
      marker,
      injection: `${clause.repeat(20)}${party}`.repeat(10),
      registeredAt: Date.now(),
      displayName: '合同.txt',
      contentVersion: '',
      byteLength: 0,
      truncated: false,
      grantedVia: 'approval',
    });
    messages.push({ role: 'user', content: `第${turn}问` }, { role: 'tool', content: marker });
    messages.push({
      role: 'assistant',
      content: '违约金过分高于造成的损失的，可以请求适当减少。\n'.repeat(560),
    });
  }
  return Buffer.from(JSON.stringify({ model: 'm', messages }));
}

/**
 * Compares reading an answer through the proxy with reading it directly from the gateway. The gateway sends a chunk
 * about every millisecond.
 */
async function measureStreaming(): Promise<void> {
  const gateway = createServer((_, response) => {
    let sentCount = 0;
    const timer = setInterval(() => {
      sentCount += 1;
      response.write(`data: {"text":"第${sentCount}段"}\n\n`);
      if (sentCount < CHUNK_COUNT) return;
      clearInterval(timer);
      response.end();
    }, 1);
  });
  await new Promise<void>((resolve) => gateway.listen(0, '127.0.0.1', resolve));
  const gatewayUrl = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}`;
  const proxy = createDshLoopbackProxy({ targetBaseUrl: gatewayUrl, logger: createBoundedLogger() });
  const proxyUrl = await proxy.start();

  const [proxiedTime, directTime, firstChunkTime] = await measureFastestRounds(
    async () => (await measureAnswer(proxyUrl)).totalTime,
    async () => (await measureAnswer(gatewayUrl)).totalTime,
    async () => (await measureAnswer(proxyUrl)).firstChunkTime,
  );
  report(
    {
      work: `an answer of ${CHUNK_COUNT} pieces through the proxy`,
      reference: 'from the gateway itself',
      limit: 1.2,
    },
    proxiedTime,
    directTime,
  );
  report(
    { work: 'its first piece through the proxy', reference: 'the whole answer', limit: 0.1 },
    firstChunkTime,
    proxiedTime,
  );
  await proxy.stop();
  gateway.close();
}

/** Returns the milliseconds until the first chunk and until the end of the answer. */
async function measureAnswer(
  baseUrl: string,
): Promise<{ readonly firstChunkTime: number; readonly totalTime: number }> {
  const start = performance.now();
  let firstChunkTime = 0;
  return new Promise((resolve, reject) => {
    const call = get(`${baseUrl}/chat/completions`, (answer) => {
      answer.once('data', () => {
        firstChunkTime = performance.now() - start;
      });
      answer.on('data', () => {});
      answer.on('end', () => resolve({ firstChunkTime, totalTime: performance.now() - start }));
    });
    call.on('error', reject);
  });
}
