// Short messages over the page. One at a time, gone after a while, some with a way to take back what was done.
import { type ReadonlySignal, signal } from '@preact/signals';

const NOTICE_SHOWN_MS = 8000;
const BUSY_AFTER_MS = 300;

export interface Notice {
  /** Changes with what else is shown, where that matters. */
  readonly text: string | ReadonlySignal<string>;
  /** Of the button; without one there is none. */
  readonly label: string;
  action(): Promise<unknown>;
  /** Waits for its answer. */
  readonly isQuestion?: boolean;
  /** A question that came while the user was writing. He turns to it when he likes. */
  readonly isInterruption?: boolean;
}

export const notice = signal<Notice | null>(null);
let hideTimer = 0;

export function notify(text: Notice['text'], label = '', action: Notice['action'] = async () => {}): void {
  notice.value = { text, label, action };
  clearTimeout(hideTimer);
  hideTimer = setTimeout(hideNotice, NOTICE_SHOWN_MS);
}

/** Before what can't be taken back. */
export function askToConfirm(text: Notice['text'], label: string, action: Notice['action']): void {
  clearTimeout(hideTimer);
  notice.value = { text, label, action, isQuestion: true, isInterruption: isWriting };
}

/** What the user did last was for a text, or sent it. Esc and the command keys turn to something else. */
let isWriting = false;
const trackWriting = ({ target, key, ctrlKey, metaKey }: Partial<KeyboardEvent>) => {
  const isCommand = key === 'Escape' || ctrlKey || metaKey;
  isWriting = !isCommand && (target as Element).matches(':read-write, [type=submit]');
};
// What is pasted is written, too.
for (const type of ['click', 'keydown', 'input']) addEventListener(type, trackWriting, true);

/** What the user has asked for last, until it is done. */
let runningAction: { readonly button: Element | null } | null = null;

/**
 * Runs what the user has asked for, and tells where it fails. A button that is still at work isn't started again, unless
 * something else was asked for since.
 */
export async function attempt(work: () => Promise<unknown>, button: Element | null = null): Promise<void> {
  if (button && runningAction?.button === button) return;
  // Whoever sends what he was writing hasn't answered a question that came meanwhile.
  if (!isWriting || !notice.value?.isInterruption) hideNotice();
  const thisAction = { button };
  runningAction = thisAction;
  const busyTimer = setTimeout(() => button?.setAttribute('aria-busy', 'true'), BUSY_AFTER_MS);
  await work().catch(notifyFailure);
  // Until the outcome is drawn, a button that goes with it can still be pressed.
  requestAnimationFrame(() => {
    clearTimeout(busyTimer);
    button?.removeAttribute('aria-busy');
    if (runningAction === thisAction) runningAction = null;
  });
}

/** `told` takes the place of a message that isn't for every page. */
export function notifyFailure(error: unknown): void {
  const { message, told = message } = error as Error & { readonly told?: Notice['text'] };
  notify(told);
}

/** Of what nobody has asked for: it takes the place of nothing that the user was told or asked. */
export function notifyQuietly(error: unknown): void {
  if (notice.value === null) notifyFailure(error);
}

function hideNotice(): void {
  notice.value = null;
}
