// Connects a window's page with the host. Installs two scripts that run before the page's own scripts: pageSide.js and
// the application's preload script. Handles the messages that these scripts send.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { IpcMainInvokeEvent, Rectangle } from 'electron';
import type { CDPSession, Frame, Page } from 'playwright-core';
import type { StandInPage } from '../pages.ts';
import { settings } from '../settings.ts';
import { answerRequest, type PageRequest } from './channels.ts';
import { createFilePathResolver } from './filePaths.ts';
import { frameOf } from './frames.ts';
import { type GuestElementMessage, handleGuestElement } from './guests.ts';
import { pack, replaceIn, unpack } from './packing.ts';

type PageMessage =
  | ({ kind: 'request' } & PageRequest)
  | { kind: 'context-menu'; params: object }
  /** The user has selected or dropped files. `words` are the placeholders for their paths. */
  | { kind: 'files'; words: string[] }
  | { kind: 'painted' }
  | { kind: 'resized'; bounds: Rectangle }
  | GuestElementMessage;

const readScript = (name: string) => readFileSync(path.join(import.meta.dirname, name), 'utf8');
/**
 * Joining turns each function into its source text, so `pageSide` can call `pack` and `unpack` by
 * name. The text is built once, when this module loads.
 */
const PAGE_SIDE_SOURCE = [
  replaceIn,
  pack,
  unpack,
  readScript('guestElements.js'),
  readScript('pageSide.js'),
].join('\n');

export async function connectToHost(
  page: StandInPage,
  browserPage: Page,
  cdp: CDPSession,
  preload: string | undefined,
): Promise<void> {
  const preloadScript = preload ? readFileSync(preload, 'utf8') : '';
  // The preload script becomes the body of a function whose parameters stand for the CommonJS
  // variables. The line break before the closing brace keeps a `//` comment at the script's end
  // from swallowing the brace. Without a preload script, the body is empty.
  const preloadFunctionSource = `(require, module, exports, process) => {\n${preloadScript}\n}`;
  const pageSideCall = `pageSide(${JSON.stringify(process.platform)}, ${preloadFunctionSource});`;
  const filePaths = createFilePathResolver(cdp);
  // The binding is set up before the script is added, because `pageSide` reads `window.toShell` in
  // its first statement.
  await browserPage.exposeBinding('toShell', ({ frame }, message: PageMessage) =>
    handleMessage(page, filePaths, frame, message),
  );
  // The enclosing function keeps names such as `pack` and `pageSide` out of the page's global
  // scope.
  await browserPage.addInitScript({ content: `(() => {\n${PAGE_SIDE_SOURCE}\n${pageSideCall}\n})();` });
}

function handleMessage(
  page: StandInPage,
  filePaths: ReturnType<typeof createFilePathResolver>,
  frame: Frame,
  message: PageMessage,
): unknown {
  switch (message.kind) {
    case 'request': {
      const event = { type: 'frame', sender: page, senderFrame: frameOf(frame), frameId: 0, processId: 0 };
      // Placeholders for files are swapped for their paths before the request is answered.
      const answer = filePaths
        .insertPaths(message.value)
        .then((value) => answerRequest(event as unknown as IpcMainInvokeEvent, { ...message, value }));
      // The reply isn't the result of `toShell`. It goes to the same frame as a separate message,
      // and `pageSide` finds the waiting promise by the request's id.
      return void answer.then((reply) => page.sendToPage(frame, reply));
    }
    case 'context-menu':
      return void page.emit('context-menu', {}, message.params);
    case 'painted':
      return void page.emit('painted');
    case 'resized':
      // Without a screen, the user can't have resized the window.
      if (!settings.isHeadless) page.emit('moved-by-user', message.bounds);
      return;
    case 'files':
      return filePaths.requestPaths(message.words);
    case 'guest':
      return handleGuestElement(page, message);
  }
}
