// What happens when something goes wrong that nobody caught. The first failure of the process's life is recorded
// and shown to the user; every later one leaves a line on the console, so that a broken state neither floods the
// user with boxes nor stays silent.
import { appendFileSync } from 'node:fs';
import path from 'node:path';
import type { MessageBoxOptions } from 'electron';
import { APP_DISPLAY_NAME } from '../common/application.ts';
import { stackOrMessage } from '../common/errorText.ts';
import type { Shell } from '../common/platform.ts';
import { sanitizeLogText } from '../dsh/logSanitizer.ts';
import type { ShellState } from '../shellState.ts';

export interface FailureReportDeps {
  userDataDir(): string;
  /** Settles once the user has read it. */
  showFailure(title: string, content: string): Promise<void>;
  now?(): number;
}

/** The error box holds up the whole host until somebody clicks, so it is for the time before there is any other. */
export async function showFailure(
  { app, dialog }: Pick<Shell, 'app' | 'dialog'>,
  { mainWindow }: Pick<ShellState, 'mainWindow'>,
  title: string,
  content: string,
): Promise<void> {
  if (!app.isReady()) return dialog.showErrorBox(title, content);
  const options: MessageBoxOptions = {
    type: 'error',
    title,
    // Not every system shows a title.
    message: title,
    detail: content,
    buttons: ['确定'],
  };
  // On macOS only a box that belongs to a window lets the host go on.
  if (mainWindow?.isVisible()) await dialog.showMessageBox(mainWindow, options);
  else await dialog.showMessageBox(options);
}

/** A failure whose message is all that the user should read, without the stack. */
export class StartupError extends Error {
  constructor(message: string) {
    super(message);
    this.stack = '';
  }
}

export function createFailureReporter(deps: FailureReportDeps): (failure: unknown) => Promise<void> {
  let startupFailureReported = false;

  return async function reportStartupFailure(failure) {
    const isFirst = !startupFailureReported;
    startupFailureReported = true;
    // Whatever goes wrong here would come back as the next uncaught failure.
    try {
      const text = sanitizeLogText(stackOrMessage(failure)) ?? '';
      if (isFirst) {
        appendToErrorLog(text);
        await deps.showFailure(`${APP_DISPLAY_NAME} 无法启动`, text);
      } else {
        console.error(`[startup] ${joinLines(text)}`);
      }
    } catch {}
  };

  function appendToErrorLog(text: string): void {
    const time = new Date((deps.now ?? Date.now)()).toISOString();
    try {
      appendFileSync(path.join(deps.userDataDir(), 'startup-error.log'), `${time}\n${text}\n\n`);
    } catch {}
  }
}

function joinLines(text: string): string {
  const lines = text.split('\n').map((line) => line.trim());
  return lines.join(' | ');
}
