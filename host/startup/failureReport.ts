// Reports uncaught errors and failures of the start. The first one is logged and shown to the user. Later ones are only
// printed on the console: otherwise, one fault could open many message boxes.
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
  /** Resolves when the user has closed the message. */
  showFailure(title: string, content: string): Promise<void>;
  now?(): number;
}

/**
 * Shows a failure to the user. `showErrorBox` blocks the whole host until the user clicks. So it is used only before
 * Electron is ready, when no other message box works yet.
 */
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
    // Some systems don't show `title`.
    message: title,
    detail: content,
    buttons: ['确定'],
  };
  // On macOS, a message box without a parent window blocks the host until the user clicks.
  if (mainWindow?.isVisible()) await dialog.showMessageBox(mainWindow, options);
  else await dialog.showMessageBox(options);
}

/** An error that is shown to the user without a stack trace. */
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
    // Don't let errors escape: they would be uncaught, and this function would be called again to report them.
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
