// Changes the console's methods, such as `console.log`, so that they remove sensitive data from the texts and objects
// that they log.
import { cutText } from '#shared/simpleValues.ts';
import { sanitizeLogText } from './logSanitizer.ts';

const SANITIZED_CONSOLE_METHODS = ['log', 'info', 'warn', 'error', 'debug', 'trace'] as const;
const MAX_OBJECT_DUMP_LENGTH = 8192;
const INSTALLED_KEY = '__morvelinLogSanitized__';

type MarkedConsole = Console & { [INSTALLED_KEY]?: boolean };

/**
 * Makes the console sanitize what it logs. Returns a function that restores the console. If the sanitizer is already
 * installed, neither this call nor the returned function changes anything.
 */
export function installMainProcessConsoleSanitizer(target: MarkedConsole = console): () => void {
  if (target[INSTALLED_KEY]) return () => {};
  const originals = SANITIZED_CONSOLE_METHODS.map((method) => [method, target[method]] as const);
  for (const [method, original] of originals) {
    target[method] = (...args: unknown[]) => original.apply(target, args.map(sanitizeConsoleArg));
  }
  target[INSTALLED_KEY] = true;
  return () => {
    for (const [method, original] of originals) target[method] = original;
    target[INSTALLED_KEY] = false;
  };
}

export function sanitizeConsoleArg(arg: unknown): unknown {
  if (typeof arg === 'string') return sanitizeLogText(arg);
  if (arg instanceof Error) return sanitizeLogText(arg.stack || `${arg.name}: ${arg.message}`);
  if (typeof arg === 'object' && arg !== null) return sanitizeLogText(stringifyObject(arg));
  return arg;
}

function stringifyObject(value: object): unknown {
  try {
    const text = JSON.stringify(value) as string | undefined;
    if (text === undefined) return value;
    return text.length > MAX_OBJECT_DUMP_LENGTH ? `${cutText(text, MAX_OBJECT_DUMP_LENGTH)}…` : text;
  } catch {
    return value;
  }
}
