/*
 * Drives the download handler with plain event emitters in place of Electron's session and
 * download item. `openDownloads` registers the handler once, and each `download` call then fires
 * `will-download` and `done` in turn, as a real download would. A call returns what the save
 * dialog was given, while messages to the page collect in `pushes` across all calls of one
 * registration. The tests therefore compare the whole list, or its first entry, after several
 * downloads.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import path from 'node:path';
import { test } from 'node:test';
import type { BrowserWindow, DownloadItem, SaveDialogOptions, Session } from 'electron';
import { registerSessionDownloadHandler } from './sessionDownload.ts';

/** Registers the handler. `download` returns the save dialog's path and filters, or 'refused'. */
function openDownloads() {
  const session = new EventEmitter();
  const pushes: unknown[] = [];
  const window = {
    isDestroyed: () => false,
    webContents: { send: (...push: unknown[]) => pushes.push(push) },
  };
  // The window sits in an object so that a test can replace it after registration. The handler
  // asks for the window at each event and so sees the change.
  const state = { window: window as unknown as BrowserWindow | null };
  registerSessionDownloadHandler(
    session as Session,
    () => state.window,
    () => '/home/a/Downloads',
  );

  function download(filename: string, end: string, { mimeType = '', address = '' } = {}): unknown {
    let dialog: SaveDialogOptions = {};
    let isRefused = false;
    const preventDefault = () => {
      isRefused = true;
    };
    const item = Object.assign(new EventEmitter(), {
      getFilename: () => filename,
      getMimeType: () => mimeType,
      getURL: () => address,
      getSavePath: () => '/cases/7.pdf',
      setSaveDialogOptions(options: object) {
        dialog = options;
      },
    });
    // `emit` runs its listeners synchronously, so `dialog` and `isRefused` are already set when
    // the next line reads them.
    session.emit('will-download', { preventDefault }, item as unknown as DownloadItem);
    // A refused item has no `done` listener, so this reaches nobody and the refusal itself gives
    // the only message.
    item.emit('done', {}, isRefused ? 'cancelled' : end);
    return isRefused ? 'refused' : [dialog.defaultPath, dialog.filters];
  }
  return { download, pushes, state };
}

const suggestedPath = (name: string) => path.join('/home/a/Downloads', name);

test('the user chooses where to save a download, and the page learns whether that worked', () => {
  const { download, pushes, state } = openDownloads();
  const pdf = { name: 'PDF 文件', extensions: ['pdf'] };
  // Trimming drops the leading space, then `:`, `*` and `?` each become `_`. The filter's
  // extension is lower case although the name ends in `.PDF`.
  assert.deepEqual(download(' a:b*c?.PDF', 'completed'), [suggestedPath('a_b_c_.PDF'), [pdf]]);
  // Two spaces trim to an empty name, so the fallback name is suggested. It has no extension,
  // hence no filter.
  assert.deepEqual(download('  ', 'interrupted'), [suggestedPath('下载文件'), []]);
  download('判决书.pdf', 'cancelled');
  // This download completes, so only the absent window keeps it out of `pushes`.
  state.window = null;
  download('判决书.pdf', 'completed');
  const saved = { filename: ' a:b*c?.PDF', path: '/cases/7.pdf' };
  // The page gets the name as the item reports it, not the cleaned one, and `state` only after an
  // interruption.
  assert.deepEqual(pushes, [
    ['morvelin:download-saved', saved],
    ['morvelin:download-saved', { ...saved, filename: '  ', state: 'interrupted' }],
  ]);
});

test('an error message or sign-in page is not saved as the requested document, and the page learns that it failed', () => {
  const { download, pushes } = openDownloads();
  const json = 'application/json';
  const webPage = 'text/html; charset=utf-8';
  // `合同.json` is refused because its name, once percent-encoded, equals the one in the address,
  // where the extension is `.docx`. `证据清单.json` passes at `/download`, because there the names
  // differ.
  for (const [name, mimeType, address, isExpected] of [
    ['合同.docx', json, 'tqxapp://bundle/api/files/7/download', false],
    // The browser has derived these names from the address and the arrived type.
    ['download.json', json, 'tqxapp://bundle/api/files/7/download', false],
    ['合同.json', json, 'tqxapp://bundle/api/files/合同.docx?version=1', false],
    ['download.html', webPage, 'tqxapp://bundle/api/files/7/download', false],
    ['证据清单.JSON', json, 'tqxapp://bundle/api/files/7/download', true],
    ['证据清单.json', json, 'tqxapp://bundle/api/files/证据清单.json', true],
    ['设置.json', json, 'blob:tqxapp://bundle/d1ff2a6c', true],
    ['合同.docx', webPage, 'tqxapp://bundle/login.html', false],
    ['网页证据.htm', webPage, 'tqxapp://bundle/api/files/7/download', true],
    ['回答.html', webPage, 'blob:tqxapp://bundle/d1ff2a6c', true],
    ['合同.docx', 'application/octet-stream', 'tqxapp://bundle/api/files/7/download', true],
  ] as const) {
    const result = download(name, 'completed', { mimeType, address });
    assert.equal(result === 'refused', !isExpected, `${name} from ${address}`);
  }
  // The first row was refused, so nothing was written and the path is empty.
  assert.deepEqual(pushes[0], [
    'morvelin:download-saved',
    { filename: '合同.docx', path: '', state: 'interrupted' },
  ]);
});
