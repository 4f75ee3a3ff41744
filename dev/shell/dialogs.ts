// Stands in for the system's dialogs. A test can prepare the answers. If there is no prepared answer, the user is asked
// in the browser window. Without a screen, the dialog is cancelled.
import type { Dialog, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron';
import { app } from './app.ts';
import { BrowserWindow } from './browserWindow.ts';
import { type DialogKind, desk } from './desktopState.ts';
import { settings } from './settings.ts';

const ERROR_BOX_BLOCK_MS = 150_000;

export const dialog = {
  async showOpenDialog(...args: unknown[]) {
    const options = recordDialog<OpenDialogOptions>('open', args);
    const prepared = desk.answers.shift() ?? (await askForPath(options));
    return { canceled: true as boolean, filePaths: [] as string[], ...prepared };
  },
  async showSaveDialog(...args: unknown[]) {
    const options = recordDialog<SaveDialogOptions>('save', args);
    const prepared = desk.answers.shift() ?? (await askForPath(options));
    return { canceled: true as boolean, filePath: '', ...prepared };
  },
  async showMessageBox(...args: unknown[]) {
    const options = recordDialog<MessageBoxOptions>('message', args);
    const prepared = desk.answers.shift() ?? (await askForButton(options));
    return { response: options.cancelId ?? 0, checkboxChecked: false as boolean, ...prepared };
  },
  showErrorBox(title, content) {
    recordDialog('error', [{ title, content }]);
    process.stderr.write(`${title}\n${content}\n`);
    // In Electron, the whole application stands still until the user closes the box. Here, it stands still for longer
    // than any test waits.
    if (app.isReady()) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ERROR_BOX_BLOCK_MS);
  },
} satisfies Partial<Dialog>;

/** Records a dialog and returns its options. They are the last argument: the dialog's window may come before them. */
function recordDialog<Options extends object>(kind: DialogKind, args: unknown[]): Options {
  const options = args.at(-1) as Options;
  desk.dialogs.push({ kind, options });
  return options;
}

async function askForPath({
  title = '',
  defaultPath = '',
}: {
  title?: string;
  defaultPath?: string;
}): Promise<object> {
  const path = await askInWindow('prompt', title, defaultPath);
  return path ? { canceled: false, filePath: path, filePaths: [path] } : {};
}

async function askForButton({ message, detail = '', defaultId = 0 }: MessageBoxOptions): Promise<object> {
  return (await askInWindow('confirm', `${message}\n${detail}`)) ? { response: defaultId } : {};
}

async function askInWindow(kind: 'prompt' | 'confirm', ...texts: string[]): Promise<unknown> {
  const page = BrowserWindow.getFocusedWindow()?.webContents.browserPage;
  if (settings.isHeadless || !page) return null;
  // Playwright closes dialogs immediately unless there is a listener.
  const leaveOpen = () => {};
  page.on('dialog', leaveOpen);
  const answer = await page
    .evaluate(`${kind}(${texts.map((text) => JSON.stringify(text)).join()})`)
    .catch(() => null);
  page.off('dialog', leaveOpen);
  return answer;
}
