/*
 * Sends requests straight to the handler of the app's URL scheme, without Electron, and checks
 * what the page would get. Static files come from a temporary folder that is filled before the
 * tests run. Forwarded requests go to real HTTP servers on the loopback address, which a test
 * starts with `using`, so that they are closed when the test's scope ends. A test usually records
 * what such a server received and compares it with the answer that came back through the handler.
 * Errors that the handler logs are caught by a mock of `console.error`, which some tests also
 * count.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { after, before, test } from 'node:test';
import { handleAppProtocolRequest } from './appProtocol.ts';
import { temporaryFolder } from './common/testFolder.ts';
import { type ProxyRule, resolveProxyRules } from './proxy.config.ts';
import { resolveTargetUrl } from './targetUrl.ts';

const folder = temporaryFolder({ after });
const staticDir = path.join(folder, 'dist');

before(() => {
  mkdirSync(path.join(staticDir, 'assets'), { recursive: true });
  writeFileSync(path.join(staticDir, 'index.html'), '<title>首页</title>');
  // These bytes are not valid UTF-8. If the file were read or sent as text on its way, the
  // comparison below would fail.
  writeFileSync(path.join(staticDir, 'assets/logo.png'), Buffer.from([0x89, 0xff, 0x00]));
  // The file lies next to the served folder, and its path also starts with the folder's path. A
  // check that only compares the beginning of the two paths, without a separator, would let it
  // through.
  writeFileSync(path.join(folder, 'dist-secret.txt'), 'outside');
});

/**
 * The URL is appended as it stands, so an empty string asks for the bare origin. Without `rules`,
 * nothing is forwarded and each path is treated as a file or a route.
 */
function sendRequest(url: string, init?: RequestInit, rules: readonly ProxyRule[] = []): Promise<Response> {
  return handleAppProtocolRequest(new Request(`tqxapp://bundle${url}`, init), staticDir, rules);
}

/** Starts a server that answers with `listener`, and returns the rule that forwards "/up" to this server. */
async function startUpstream(listener: RequestListener, timeoutMs = 60_000) {
  const server = createServer(listener);
  // Port 0 lets the system choose a free port. The number is known only once the server listens,
  // so the target is built after this wait.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const target = `http://127.0.0.1:${(server.address() as AddressInfo).port}/base/`;
  const rule = { prefix: '/up', target, origin: 'https://web.example', timeoutMs };
  return {
    rule,
    // Also runs when an assertion fails. Some listeners never finish their response, and `close`
    // alone would wait for these connections and keep the process running.
    [Symbol.dispose]() {
      server.closeAllConnections();
      server.close();
    },
  };
}

test('the page gets its files, its routes get the index page, and no other files are served', async (t) => {
  t.mock.method(console, 'error', () => {});
  const index = [200, 'text/html; charset=utf-8', 'no-cache', '<title>首页</title>'];
  const notFound = [404, 'text/plain; charset=utf-8', null, 'Not found'];
  // A path without a file extension counts as a route, even if it names a folder, as `/assets`
  // does; a missing `.png` is an error. The URL parser resolves a plain `..` itself, but `..%2f`
  // reaches the handler unchanged, and decoding it leads out of the folder. That gives 404 even
  // without an extension. The last path ends in an incomplete escape sequence, which cannot be
  // decoded, so the handler answers with 500.
  const cases: [string, unknown[]][] = [
    ['', index],
    ['/index.html?v=2', index],
    ['/cases/123/edit', index],
    ['/assets', index],
    ['/apis/x', index],
    ['/assets/missing.png', notFound],
    ['/..%2fdist-secret.txt', notFound],
    ['/%2e%2e%2fdist-secret', notFound],
    ['/broken%E0%A4%A', [500, 'text/plain; charset=utf-8', null, 'Internal error']],
  ];
  for (const [url, expected] of cases) {
    const { status, headers, ...answer } = await readAnswer(await sendRequest(url));
    assert.deepEqual(
      [status, headers.get('content-type'), headers.get('cache-control'), answer.body],
      expected,
      url,
    );
  }
  const logo = await sendRequest('/assets/logo.png');
  assert.equal(logo.headers.get('cache-control'), 'public, max-age=31536000, immutable');
  assert.deepEqual([...(await logo.bytes())], [0x89, 0xff, 0x00]);
  assert.equal(await (await sendRequest('/index.html', { method: 'HEAD' })).text(), '');
});

async function readAnswer(response: Response) {
  return { status: response.status, headers: response.headers, body: await response.text() };
}

test('requests are forwarded to the address that belongs to their path', () => {
  const rules = resolveProxyRules({
    MORVELIN_PROXY_BIZ: 'https://biz.example:8443/gw',
    MORVELIN_PROXY_MORVELIN: 'https://web.example/gw/',
    MORVELIN_PROXY_DATACENTER: 'https://data.example/datacenter',
    MORVELIN_PROXY_LAWYER: 'http://lawyer.example',
  });
  // The prefix `/api` is dropped: `/api/users/list` becomes `/gw/users/list`. The other prefixes
  // are kept, so `/morvelin/x` becomes `/gw/morvelin/x`. The datacenter target already ends with
  // its prefix, which must not appear twice.
  const cases: [string, string][] = [
    ['/api', 'https://biz.example:8443/gw/'],
    ['/api/users/list', 'https://biz.example:8443/gw/users/list'],
    ['/morvelin/x', 'https://web.example/gw/morvelin/x'],
    ['/datacenter/cases', 'https://data.example/datacenter/cases'],
    ['/lawyer-api', 'http://lawyer.example/lawyer-api'],
  ];
  for (const [requestPath, expected] of cases) {
    const rule = rules.find(({ prefix }) => requestPath === prefix || requestPath.startsWith(`${prefix}/`))!;
    // The query contains a raw space and quotes, to show that it is appended without being encoded
    // again.
    const { server, path: upstreamPath } = resolveTargetUrl(rule, requestPath, "?q='a b'");
    assert.equal(server.origin + upstreamPath, `${expected}?q='a b'`);
  }
  const rulesWithoutPath = resolveProxyRules({ MORVELIN_PROXY_DATACENTER: 'https://data.example' });
  // The index relies on the order in which `resolveProxyRules` returns its rules. Here the target
  // has no path of its own, so the prefix has to come from the request.
  assert.equal(resolveTargetUrl(rulesWithoutPath[2], '/datacenter/cases', '').path, '/datacenter/cases');
});

test('a request is forwarded completely, with a new origin, and the response comes back with its headers', async () => {
  let received: Record<string, unknown> = {};
  using upstream = await startUpstream(async (request, response) => {
    const { method, url, headers } = request;
    received = { method, url, headers, body: await text(request) };
    // The two cookies must arrive as separate headers, since joining them with a comma would make
    // them ambiguous. `upgrade` concerns only the connection between host and backend, so the page
    // must not see it.
    response.writeHead(201, { 'set-cookie': ['a=1', 'b=2'], 'x-trace': '7', upgrade: 'h2c' }).end('完成');
  });
  const answer = await sendRequest(
    '/up/form?page=2',
    {
      method: 'POST',
      body: '{"名":"值"}',
      headers: {
        'x-own': 'yes',
        te: 'trailers',
        origin: 'tqxapp://bundle',
        'content-type': 'application/json',
      },
    },
    [upstream.rule],
  );
  const { host: upstreamHost } = new URL(upstream.rule.target);
  // Compares the complete set of headers, so one header too many also fails: `te` is gone, and
  // `origin` and `referer` come from the rule. The length counts bytes: seven ASCII characters
  // plus two Chinese characters of three bytes each make 13.
  assert.deepEqual(received, {
    method: 'POST',
    url: '/base/up/form?page=2',
    body: '{"名":"值"}',
    headers: {
      'content-type': 'application/json',
      'x-own': 'yes',
      host: upstreamHost,
      origin: 'https://web.example',
      referer: 'https://web.example/',
      'content-length': '13',
      connection: 'keep-alive',
    },
  });
  assert.equal(answer.status, 201);
  assert.deepEqual(answer.headers.getSetCookie(), ['a=1', 'b=2']);
  assert.equal(answer.headers.get('x-trace'), '7');
  assert.equal(answer.headers.get('upgrade'), null);
  assert.equal(await answer.text(), '完成');
});

test('a streamed response arrives chunk by chunk, and cancelling it ends the request to the backend', async (t) => {
  const log = t.mock.method(console, 'error', () => {});
  const chunks = ['data: 一\n\n', 'data: 二\n\n'];
  // The server holds back the second chunk until the page has read the first. If the handler
  // collected the whole body before passing it on, the first read would never finish.
  const secondChunkAllowed = Promise.withResolvers<void>();
  const upstreamClosed = Promise.withResolvers<void>();
  using upstream = await startUpstream(async (request, response) => {
    // The listener never ends its response, so this socket closes during the test only if the
    // cancelled read travels back to the backend request.
    request.socket.on('close', upstreamClosed.resolve);
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write(chunks[0]);
    await secondChunkAllowed.promise;
    response.write(chunks[1]);
  });
  const answer = await sendRequest('/up/events', {}, [upstream.rule]);
  const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader();
  assert.equal((await reader.read()).value, chunks[0]);
  secondChunkAllowed.resolve();
  assert.equal((await reader.read()).value, chunks[1]);
  await reader.cancel();
  await upstreamClosed.promise;
  assert.deepEqual(log.mock.calls.at(-1)?.arguments, ['[desktop-proxy] aborted']);
});

test('if the backend fails, the page gets status 502, or an error while it reads the body', async (t) => {
  const log = t.mock.method(console, 'error', () => {});
  using silentUpstream = await startUpstream(() => {}, 30);
  using breakingUpstream = await startUpstream((_request, response) => {
    // The connection is cut only after `half` has been handed over, so the page already has status
    // 200 when the body breaks off.
    response.write('half', () => response.destroy());
  });
  const unreachable = { ...silentUpstream.rule, target: 'http://127.0.0.1:1' };
  const abortedSignal = AbortSignal.abort();
  // The three causes are a timeout after 30 ms, a refused connection and a request that was
  // cancelled before it began. Each logs one line, which gives the count of three below.
  for (const [rule, init] of [
    [silentUpstream.rule, {}],
    [unreachable, {}],
    [silentUpstream.rule, { signal: abortedSignal }],
  ] as const) {
    const { status, body } = await readAnswer(await sendRequest('/up', init, [rule]));
    assert.deepEqual([status, body], [502, 'Bad gateway']);
  }
  assert.equal(log.mock.callCount(), 3);

  const halfAnswer = await sendRequest('/up', {}, [breakingUpstream.rule]);
  assert.equal(halfAnswer.status, 200);
  await assert.rejects(halfAnswer.text());
  assert.equal(log.mock.callCount(), 4);

  // Without a scheme, the target is not a valid URL. This is a configuration error and not a
  // failing backend, hence 500 instead of 502.
  const misconfigured = await sendRequest('/up', {}, [{ ...silentUpstream.rule, target: 'backend.example' }]);
  assert.equal(misconfigured.status, 500);
});

test("the host follows one redirect to another server, without sending the user's token there", async (t) => {
  t.mock.method(console, 'error', () => {});
  let location = '';
  const received: [method?: string, url?: string, headers?: object][] = [];
  using fileServer = await startUpstream(({ method, url, headers }, response) => {
    received.push([method, url, headers]);
    if (url === '/on') response.writeHead(302, { location: '/file' });
    response.end('卷宗');
  });
  using upstream = await startUpstream((_request, response) => {
    response.writeHead(307, { location }).end();
  });
  const requestWithRedirect = async (redirectUrl: string, init: RequestInit) => {
    // The upstream listener reads `location` when a request arrives, so it must be set before
    // sending. The calls have to run one after the other.
    location = redirectUrl;
    const { status, body } = await readAnswer(await sendRequest('/up', init, [upstream.rule]));
    return [status, body];
  };
  const { host, origin } = new URL(fileServer.rule.target);
  const headers = { 'Vokt-Auth': 'bearer secret' };
  const refused = [502, 'Bad gateway'];
  // Node writes header text as Latin-1, so this string puts the raw UTF-8 bytes of the name on the
  // wire, as some servers do. The host must request the percent-encoded form.
  const file = `${origin}/file?name=${Buffer.from('合同').toString('latin1')}`;
  // The file server differs from the upstream only in its port, which is enough to count as
  // another server. GET and HEAD are followed there; other methods, a second redirect and other
  // schemes are refused. The last two cases point back to the upstream itself, and the page gets
  // that redirect unchanged.
  for (const [redirectUrl, init, answer] of [
    [file, {}, [200, '卷宗']],
    [file, { method: 'HEAD' }, [200, '']],
    [file, { method: 'POST', body: '{}' }, refused],
    [file, { method: 'DELETE' }, refused],
    [`${origin}/on`, {}, refused],
    ['ftp://elsewhere.example/file', {}, refused],
    ['/base/up/', {}, [307, '']],
    [new URL('/base/up/', upstream.rule.target).href, { method: 'POST' }, [307, '']],
  ] as const) {
    assert.deepEqual(await requestWithRedirect(redirectUrl, { ...init, headers }), answer, redirectUrl);
    // Without the `Vokt-Auth` header, the host follows nothing and passes each redirect on to the
    // page.
    assert.deepEqual(await requestWithRedirect(redirectUrl, init), [307, ''], redirectUrl);
  }
  const expectedHeaders = { host, connection: 'keep-alive' };
  const encodedPath = `/file?name=${encodeURIComponent('合同')}`;
  // Of the sixteen requests, only three reach the file server. The refused POST and DELETE were
  // never sent to it, and the token is not among the headers.
  assert.deepEqual(received, [
    ['GET', encodedPath, expectedHeaders],
    ['HEAD', encodedPath, expectedHeaders],
    ['GET', '/on', expectedHeaders],
  ]);
});

test('a response with status 304 is passed on without a body', async () => {
  using upstream = await startUpstream((_request, response) => {
    response.writeHead(304, { etag: '"7"' }).end();
  });
  const answer = await sendRequest('/up', {}, [upstream.rule]);
  // The `Response` constructor throws if status 304 comes with a body, even an empty one, so the
  // body has to be null.
  assert.deepEqual([answer.status, answer.headers.get('etag'), answer.body], [304, '"7"', null]);
});
