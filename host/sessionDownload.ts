// Handles downloads from the UI. The user chooses where to save each file. The page is told whether the file was saved,
// unless the user has cancelled.

import path from 'node:path';
import type { BrowserWindow, DownloadItem, Session } from 'electron';
import { livePageOf } from './common/callerCheck.ts';
import { pushToPage } from './common/mainPageChannel.ts';
import { createSaveDialogOptions } from './common/saveDialog.ts';

const DOWNLOAD_SAVE_DIALOG_TITLE = '保存文件';
const FALLBACK_DOWNLOAD_FILENAME = '下载文件';

export function registerSessionDownloadHandler(
  session: Session,
  getWindow: () => BrowserWindow | null,
  getDownloadsFolder: () => string,
): void {
  session.on('will-download', (event, item) => {
    if (!isErrorMessage(item)) return attachSaveFlow(item, getWindow, getDownloadsFolder());
    event.preventDefault();
    const refused = { filename: item.getFilename(), path: '', state: 'interrupted' } as const;
    pushToPage(livePageOf(getWindow()), 'onDownloadSaved', refused);
  });
}

/** The extensions of files that may have these types. */
const EXTENSIONS_BY_MESSAGE_TYPE = { 'application/json': ['.json'], 'text/html': ['.html', '.htm'] };

/**
 * True if JSON or a web page has arrived instead of the requested file. It is an error message or a sign-in page, for
 * example because the sign-in has expired.
 */
function isErrorMessage(item: DownloadItem): boolean {
  const [, extensions] =
    Object.entries(EXTENSIONS_BY_MESSAGE_TYPE).find(([type]) => item.getMimeType().startsWith(type)) ?? [];
  if (!extensions) return false;
  const requested = path.posix.parse(new URL(item.getURL()).pathname.toLowerCase());
  const { name, ext } = path.parse(item.getFilename().toLowerCase());
  // If the page proposes no name, the browser takes it from the address, and adds the extension of what has arrived.
  const isNameFromAddress = encodeURI(name).toLowerCase() === requested.name;
  return !extensions.includes(ext) || (isNameFromAddress && !extensions.includes(requested.ext));
}

export function attachSaveFlow(
  item: DownloadItem,
  getWindow: () => BrowserWindow | null,
  downloadsFolder: string,
): void {
  // Electron shows the save dialog itself, because no path has been set with `setSavePath`.
  const suggestedPath = resolveSuggestedDownloadPath(downloadsFolder, item.getFilename());
  item.setSaveDialogOptions(createSaveDialogOptions(DOWNLOAD_SAVE_DIALOG_TITLE, suggestedPath));
  item.once('done', (_event, state) => {
    if (state === 'cancelled') return;
    const saved = { filename: item.getFilename(), path: item.getSavePath() };
    pushToPage(
      livePageOf(getWindow()),
      'onDownloadSaved',
      state === 'interrupted' ? { ...saved, state } : saved,
    );
  });
}

export function resolveSuggestedDownloadPath(downloadsFolder: string, filename: string): string {
  const cleaned = filename.trim().replace(/[\\/:*?"<>|\x00-\x1f]/g, '_');
  return path.join(downloadsFolder, cleaned || FALLBACK_DOWNLOAD_FILENAME);
}
