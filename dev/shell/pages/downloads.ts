// Stands in for Electron's downloads. The host can set the path or the options of the save dialog, and learns how the
// download has ended.
import { EventEmitter } from 'node:events';
import type { DownloadItem, SaveDialogOptions } from 'electron';
import type { Download } from 'playwright-core';
import { dialog } from '../dialogs.ts';
import { heldBack } from '../events.ts';
import type { StandInPage } from '../pages.ts';
import { fromBrowserUrl } from '../schemes.ts';

/**
 * Wraps a browser download in an item, offers it to the host with the session's `will-download`
 * event, and then cancels or saves it. Listeners run synchronously during that event, so a path or
 * dialog options set there are in place when `save` reads them. Each outcome goes through `#end`,
 * which emits `done`.
 */
type UsedMember =
  | 'getFilename'
  | 'getMimeType'
  | 'getURL'
  | 'getState'
  | 'getSavePath'
  | 'setSavePath'
  | 'savePath'
  | 'setSaveDialogOptions'
  | 'getSaveDialogOptions'
  | 'cancel';

class StandInDownload extends EventEmitter implements Pick<DownloadItem, UsedMember> {
  savePath = '';
  #download: Download;
  #dialogOptions: SaveDialogOptions = {};
  #state: ReturnType<DownloadItem['getState']> = 'progressing';

  constructor(download: Download) {
    super();
    this.#download = download;
  }
  getFilename = () => this.#download.suggestedFilename();
  /** Always empty, because Playwright doesn't report the type. */
  getMimeType = () => '';
  getURL = () => fromBrowserUrl(this.#download.url());
  getState = () => this.#state;
  getSavePath = () => this.savePath;
  setSavePath = (path: string) => {
    this.savePath = path;
  };
  getSaveDialogOptions = () => this.#dialogOptions;
  setSaveDialogOptions = (options: SaveDialogOptions) => {
    this.#dialogOptions = options;
  };
  cancel = () => void this.#download.cancel().then(() => this.#end('cancelled'));

  async save() {
    // An empty path means that the host has chosen none, and only then is the dialog shown.
    if (!this.savePath) {
      const { canceled, filePath } = await dialog.showSaveDialog(this.#dialogOptions);
      if (canceled) return this.cancel();
      this.savePath = filePath;
    }
    await this.#download.saveAs(this.savePath).then(
      () => this.#end('completed'),
      () => this.#end('interrupted'),
    );
  }

  #end(state: 'completed' | 'cancelled' | 'interrupted') {
    // Only the first outcome counts. If a cancellation also makes a running `saveAs` fail, both
    // call this method, and `done` would otherwise be emitted twice.
    if (this.#state !== 'progressing') return;
    this.#state = state;
    this.emit('done', {}, state);
  }
}

export function handleDownload(page: StandInPage, download: Download): void {
  const item = new StandInDownload(download);
  if (heldBack(page.session, 'will-download', {}, item, page)) item.cancel();
  else void item.save();
}
