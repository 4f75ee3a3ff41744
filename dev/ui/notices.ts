// Short messages over the page. One at a time, gone after a while, some with a way to take back what was done.
import { h } from './dom.ts';

const SHOWN_MS = 8000;

const board = h('div', { className: 'notice', role: 'status', hidden: true });
let timer = 0;

export const noticeBoard = board;

export function notify(text: string, label = '', action: () => Promise<unknown> = async () => {}): void {
  const button = h('button', { type: 'button', hidden: !label, onclick: () => attempt(action) }, label);
  board.replaceChildren(text, button);
  board.hidden = false;
  clearTimeout(timer);
  timer = setTimeout(hide, SHOWN_MS);
}

/** Runs what the user has asked for, and tells where it fails. */
export async function attempt(work: () => Promise<unknown>): Promise<void> {
  hide();
  await work().catch(notifyFailure);
}

export function notifyFailure(error: unknown): void {
  notify((error as Error).message);
}

function hide(): void {
  board.hidden = true;
}
