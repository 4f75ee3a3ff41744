// What happens when something goes wrong that nobody caught. The first failure of the process's life is recorded
// and shown to the user; every later one leaves a line on the console, so that a broken state neither floods the
// user with boxes nor stays silent.
import { appendFileSync } from 'node:fs';
import path from 'node:path';
import { APP_DISPLAY_NAME } from '../common/application.ts';
import { failureText } from '../common/errorText.ts';
import { sanitizeLogText } from '../dsh/logSanitizer.ts';

export interface FailureReportDeps {
  userDataDir(): string;
  showErrorBox(title: string, content: string): void;
  now?(): number;
}

/** A failure whose message is all that the user should read, without the stack. */
export class StartupError extends Error {
  constructor(message: string) {
    super(message);
    this.stack = '';
  }
}

export function createFailureReport(deps: FailureReportDeps): (failure: unknown) => void {
  let startupFailureReported = false;

  return function reportStartupFailure(failure) {
    const isFirst = !startupFailureReported;
    startupFailureReported = true;
    // Whatever goes wrong here would come back as the next uncaught failure.
    try {
      const text = sanitizeLogText(failureText(failure)) ?? '';
      if (isFirst) {
        record(text);
        deps.showErrorBox(`${APP_DISPLAY_NAME} 无法启动`, text);
      } else {
        console.error(`[startup] ${inOneLine(text)}`);
      }
    } catch {}
  };

  function record(text: string): void {
    const time = new Date((deps.now ?? Date.now)()).toISOString();
    try {
      appendFileSync(path.join(deps.userDataDir(), 'startup-error.log'), `${time}\n${text}\n\n`);
    } catch {}
  }
}

function inOneLine(text: string): string {
  const lines = text.split('\n').map((line) => line.trim());
  return lines.join(' | ');
}
