// Sends a POST request with JSON to a model. Waits for the response without a time limit: `fetch` would give up after
// five minutes. Doesn't follow redirects, because no other server may get the request.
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
      // Some servers refuse requests without a user agent.
      'user-agent': 'hollarvine',
      // Opens a new connection for each request. The server might close an old one just when the next request begins.
      connection: 'close',
      ...headers,
    },
    signal,
  });
  // Without this listener, a late error would crash the process. The caller gets errors from `once` or from the
  // response.
  call.on('error', () => {});
  call.end(JSON.stringify(body));
  const [answer] = (await once(call, 'response')) as [IncomingMessage];
  return new Response(Readable.toWeb(answer) as ReadableStream<Uint8Array>, {
    status: answer.statusCode,
    statusText: answer.statusMessage,
    headers: answer.headers as Record<string, string>,
  });
}
