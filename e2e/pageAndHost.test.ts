// Tests how the page gets responses, events and files from the host. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, describe, test } from 'node:test';
import { type Application, launchApplication } from './application.ts';

describe('a running application', () => {
  let application: Application;
  // Stands in for the backend whose events the host passes on. The two routes work on one shared
  // response: the first opens the stream, and the second finishes it.
  const backend = createServer((request, response) => {
    if (request.url === '/morvelin/events') openStream(response);
    else if (request.url === '/morvelin/next') sendSecondEvent(response);
    else response.writeHead(404).end();
  });
  // The response to the first request. It stays open between the two requests, so /morvelin/next
  // may be called only after /morvelin/events.
  let stream: ServerResponse;

  function openStream(response: ServerResponse) {
    stream = response.writeHead(200, { 'content-type': 'text/event-stream' });
    // write without end keeps the response open. The page can therefore get this event only if it
    // is passed on before the response is complete.
    stream.write('data: 一\n\n');
  }
  /**
   * Sends the second event when the page asks for it. The page does this after it has received the first event. If the
   * host held back the first event, the test would hang.
   */
  function sendSecondEvent(response: ServerResponse) {
    // Ending the stream also ends the loop in the page that reads it. The request that triggered
    // this gets its own empty response.
    stream.end('data: 二\n\n');
    response.end();
  }

  before(async () => {
    // Port 0 lets the operating system choose a free port. The port is known only once the server
    // listens, so the application must start after this.
    await new Promise<void>((resolve) => backend.listen(0, '127.0.0.1', resolve));
    const { port } = backend.address() as AddressInfo;
    application = await launchApplication({ env: { MORVELIN_PROXY_MORVELIN: `http://127.0.0.1:${port}` } });
  });
  after(async () => {
    await application[Symbol.asyncDispose]();
    backend.close();
  });

  test('shows its version to the user', async () => {
    // The path is relative to the working directory, so the tests must run from the folder that
    // contains package.json.
    const { version } = JSON.parse(readFileSync('package.json', 'utf8'));
    await application.page.getByRole('definition').filter({ hasText: version }).waitFor();
  });

  test('answers requests of the page, but refuses those of a frame inside the page', async () => {
    const { page } = application;
    // The call is a string, so that exactly the same code can run in the page and in the frame.
    // Only the caller differs.
    const call = 'shellSide.invoke("desktop:getVersion")';
    assert.equal(await page.evaluate(call), await page.evaluate('desktop.getVersion()'));

    await page.evaluate(
      'document.body.append(Object.assign(document.createElement("iframe"), { src: "/inner" }))',
    );
    // The frame must have loaded before the call. Otherwise the call could fail for another reason
    // than the refusal that is expected below.
    const innerFrame = await page.waitForSelector('iframe').then((element) => element.contentFrame());
    await innerFrame!.waitForLoadState();
    await assert.rejects(innerFrame!.evaluate(call), /Untrusted window chrome caller/);
  });

  test('delivers responses and events to the page in the order in which the host sent them', async () => {
    const channel = 'local-workspace:artifacts-written';
    // The function given to run gets the channel as an argument, because it runs in the
    // application's process and can't see the variables of the test.
    await application.run(({ ipcMain }, channel) => {
      ipcMain.handle('test:order', ({ sender }) => {
        sender.send(channel, 'before');
        // This message is sent after the handler has returned its answer.
        setImmediate(() => sender.send(channel, 'after'));
        return 'answer';
      });
    }, channel);
    // The page subscribes before it invokes the handler, or it could miss 'before'. Events and the
    // answer go into the same list, so the list shows their order across both ways of delivery.
    // The promise is fulfilled when 'after' arrives.
    const order = await application.page.evaluate(`new Promise(async (resolve) => {
      const order = [];
      hollarvineDesktop.onArtifactsWritten((text) => {
        order.push(text);
        if (text === 'after') resolve(order);
      });
      order.push(await shellSide.invoke('test:order'));
    })`);
    assert.deepEqual(order, ['before', 'answer', 'after']);
  });

  test('delivers binary data to the page in order, and delivers other messages even if binary data is lost', async () => {
    const channel = 'local-workspace:artifacts-written';
    await application.run(({ ipcMain }, channel) => {
      ipcMain.handle('test:bytes', ({ sender }, given: { buffer: ArrayBuffer }) => {
        const answer = { bytes: Buffer.from('字'), buffer: given.buffer };
        // Sends a text, binary data and a text again, all before the answer is returned. If binary
        // data took a slower way without waiting, 'last' would overtake it.
        for (const text of ['first', answer, 'last']) sender.send(channel, text);
        return answer;
      });
    }, channel);
    // Runs the same call twice. The second time, fetch always fails, so the event with bytes is
    // missing and the call is rejected, but both texts still arrive. Texts have no property bytes
    // and are recorded as they are. fetch is restored afterwards because later tests use the same
    // page.
    const received = await application.page.evaluate(`(async () => {
      const received = [];
      const stop = hollarvineDesktop.onArtifactsWritten((news) => received.push(news.bytes ?? news));
      const given = { buffer: new TextEncoder().encode('甲').buffer };
      const { bytes, buffer } = await shellSide.invoke('test:bytes', given);
      received.push(bytes, buffer instanceof ArrayBuffer, new Uint8Array(buffer));
      const { fetch } = window;
      window.fetch = () => Promise.reject(new Error('lost'));
      received.push(await shellSide.invoke('test:bytes', given).catch(({ message }) => message));
      window.fetch = fetch;
      stop();
      return received;
    })()`);
    // Each of the two characters has three bytes in UTF-8, so the comparison covers the content of
    // the binary data and not only its presence.
    const [character, party] = ['字', '甲'].map((text) => new TextEncoder().encode(text));
    assert.deepEqual(received, [
      ...['first', character, 'last', character, true, party],
      ...['first', 'last', 'Error: lost'],
    ]);
  });

  test("returns the page for the page's own routes, and 404 for missing files", async () => {
    const { page } = application;
    const read = (url: string) =>
      page.evaluate(`fetch('${url}').then(async (r) => [r.status, await r.text()])`);
    // A path that only the page knows gives the same status and text as index.html. This lets a
    // reload work there, while a missing picture must not be answered with the page.
    assert.deepEqual(await read('/cases/123/edit'), await read('/index.html'));
    assert.deepEqual(await read('/assets/missing.png'), [404, 'Not found']);
  });

  test('passes on each event of a backend stream immediately', async () => {
    // Asks for the second event only after the first has been read. Two separate entries in the
    // list show that the host didn't join the events.
    const events = await application.page.evaluate(`(async () => {
      const response = await fetch('/morvelin/events');
      const events = [];
      for await (const chunk of response.body.pipeThrough(new TextDecoderStream())) {
        events.push(chunk);
        if (events.length === 1) await fetch('/morvelin/next');
      }
      return events;
    })()`);
    assert.deepEqual(events, ['data: 一\n\n', 'data: 二\n\n']);
  });
});
