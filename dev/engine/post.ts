// Sends a model call. Unlike `fetch`, which gives up after five minutes, it waits for the first word for as long as that
// takes; and it follows no redirect, because what it sends is meant for this address only.
import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { Readable } from 'node:stream';

export async function postJson(
  url: URL,
  headers: Readonly<Record<string, string>>,
  body: object,
  signal: AbortSignal,
): Promise<Response> {
  const { request } = url.protocol === 'https:' ? https : http;
  const call = request(url, {
    method: 'POST',
    headers: {
      'content-type': 'application/json',
      // Some servers refuse a caller without a name.
      'user-agent': 'hollarvine',
      // A connection that is kept may be closed by the server just when the next call begins.
      connection: 'close',
      ...headers,
    },
    signal,
  });
  // Whoever waits for the answer, or reads it, hears of it.
  call.on('error', () => {});
  call.end(JSON.stringify(body));
  const [answer] = (await once(call, 'response')) as [IncomingMessage];
  return new Response(Readable.toWeb(answer) as ReadableStream<Uint8Array>, {
    status: answer.statusCode,
    statusText: answer.statusMessage,
    headers: answer.headers as Record<string, string>,
  });
}
