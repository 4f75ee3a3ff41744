// Short messages and questions that are shown over the page, one at a time. Messages disappear after a few seconds.
import { type ReadonlySignal, signal } from '@preact/signals';

const NOTICE_SHOWN_MS = 8000;
const BUSY_AFTER_MS = 300;

export interface Notice {
  /** A signal if the text changes when another workspace is opened. */
  readonly text: string | ReadonlySignal<string>;
  /** The label of the button that runs `action`. If it is empty, there is no button. */
  readonly label: string;
  action(): Promise<unknown>;
  /** A question doesn't disappear by itself, and also has a cancel button. */
  readonly isQuestion?: boolean;
  /** True if the question appeared while the user was writing. Then it doesn't get the focus. */
  readonly isInterruption?: boolean;
}

export const notice = signal<Notice | null>(null);
let hideTimer = 0;

export function notify(text: Notice['text'], label = '', action: Notice['action'] = async () => {}): void {
  notice.value = { text, label, action };
  clearTimeout(hideTimer);
  hideTimer = setTimeout(hideNotice, NOTICE_SHOWN_MS);
}

/** Runs the action only if the user confirms it. */
export function askToConfirm(text: Notice['text'], label: string, action: Notice['action']): void {
  clearTimeout(hideTimer);
  notice.value = { text, label, action, isQuestion: true, isInterruption: isWriting };
}

/** True if the user's last click or key was in a text field or on its submit button, and wasn't Esc or a shortcut. */
let isWriting = false;
const trackWriting = ({ target, key, ctrlKey, metaKey }: Partial<KeyboardEvent>) => {
  const isCommand = key === 'Escape' || ctrlKey || metaKey;
  isWriting = !isCommand && (target as Element).matches(':read-write, [type=submit]');
};
// Listen to `input` as well: Ctrl+V counts as a shortcut, but the user is writing.
for (const type of ['click', 'keydown', 'input']) addEventListener(type, trackWriting, true);

/** The last action that the user has started. Null once it is finished. */
let runningAction: { readonly button: Element | null } | null = null;

/**
 * Runs an action that the user has started, and shows a message if it fails. While it is running, another click on the
 * same button does nothing, unless the user has started something else since.
 */
export async function attempt(work: () => Promise<unknown>, button: Element | null = null): Promise<void> {
  if (button && runningAction?.button === button) return;
  // Hide the current notice. But if the user is only sending his text, a question that appeared meanwhile stays.
  if (!isWriting || !notice.value?.isInterruption) hideNotice();
  const thisAction = { button };
  runningAction = thisAction;
  const busyTimer = setTimeout(() => button?.setAttribute('aria-busy', 'true'), BUSY_AFTER_MS);
  await work().catch(notifyFailure);
  // Wait until the result is drawn. Until then, the user could click a button that is about to disappear.
  requestAnimationFrame(() => {
    clearTimeout(busyTimer);
    button?.removeAttribute('aria-busy');
    if (runningAction === thisAction) runningAction = null;
  });
}

/** Shows the error's `told` text if there is one, otherwise its message, which may name a client's files. */
export function notifyFailure(error: unknown): void {
  const { message, told = message } = error as Error & { readonly told?: Notice['text'] };
  notify(told);
}

/** For errors in the background. Shows the error only if no other notice is shown. */
export function notifyFailureQuietly(error: unknown): void {
  if (notice.value === null) notifyFailure(error);
}

function hideNotice(): void {
  notice.value = null;
}
