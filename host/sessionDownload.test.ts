import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import path from 'node:path';
import { test } from 'node:test';
import type { BrowserWindow, DownloadItem, SaveDialogOptions, Session } from 'electron';
import { registerSessionDownloadHandler } from './sessionDownload.ts';

test('the user chooses where to save a download, and the page learns whether that worked', () => {
  const session = new EventEmitter();
  const pushes: unknown[] = [];
  const window = {
    isDestroyed: () => false,
    webContents: { send: (...push: unknown[]) => pushes.push(push) },
  };
  let getWindow = () => window as unknown as BrowserWindow | null;
  registerSessionDownloadHandler(
    session as Session,
    () => getWindow(),
    () => '/home/a/Downloads',
  );

  function download(filename: string, state: string): unknown {
    let dialog: SaveDialogOptions = {};
    const item = Object.assign(new EventEmitter(), {
      getFilename: () => filename,
      getSavePath: () => '/cases/7.pdf',
      setSaveDialogOptions(options: object) {
        dialog = options;
      },
    });
    session.emit('will-download', {}, item as unknown as DownloadItem);
    item.emit('done', {}, state);
    return [dialog.defaultPath, dialog.filters];
  }

  const suggestedPath = (name: string) => path.join('/home/a/Downloads', name);
  const pdf = { name: 'PDF 文件', extensions: ['pdf'] };
  assert.deepEqual(download(' a:b*c?.PDF', 'completed'), [suggestedPath('a_b_c_.PDF'), [pdf]]);
  assert.deepEqual(download('  ', 'interrupted'), [suggestedPath('下载文件'), []]);
  download('判决书.pdf', 'cancelled');
  getWindow = () => null;
  download('判决书.pdf', 'completed');
  const saved = { filename: ' a:b*c?.PDF', path: '/cases/7.pdf' };
  assert.deepEqual(pushes, [
    ['morvelin:download-saved', saved],
    ['morvelin:download-saved', { ...saved, filename: '  ', state: 'interrupted' }],
  ]);
});
