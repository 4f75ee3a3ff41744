// Short messages over the page. One at a time, gone after a while, some with a way to take back what was done.
import { signal } from '@preact/signals';

const SHOWN_MS = 8000;

export interface Notice {
  readonly text: string;
  /** Of the button; without one there is none. */
  readonly label: string;
  action(): Promise<unknown>;
  /** Waits for its answer. */
  readonly isQuestion?: boolean;
}

export const notice = signal<Notice | null>(null);
let timer = 0;

export function notify(text: string, label = '', action: Notice['action'] = async () => {}): void {
  notice.value = { text, label, action };
  clearTimeout(timer);
  timer = setTimeout(hide, SHOWN_MS);
}

/** Before what can't be taken back. */
export function askFirst(text: string, label: string, action: Notice['action']): void {
  clearTimeout(timer);
  notice.value = { text, label, action, isQuestion: true };
}

/** Runs what the user has asked for, and tells where it fails. */
export async function attempt(work: () => Promise<unknown>): Promise<void> {
  hide();
  await work().catch(notifyFailure);
}

export function notifyFailure(error: unknown): void {
  notify((error as Error).message);
}

/** Of what nobody has asked for: it takes the place of nothing that the user was told or asked. */
export function notifyQuietly(error: unknown): void {
  if (notice.value === null) notifyFailure(error);
}

function hide(): void {
  notice.value = null;
}
