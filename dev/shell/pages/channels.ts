// Stands in for Electron's messages between host and page. The page gets its messages in the order in which the host
// has sent them.
import type { IpcMain, IpcMainInvokeEvent } from 'electron';
import type { Frame } from 'playwright-core';
import { pause } from '../../../host/common/clock.ts';
import { offerBytes, withdrawBytes } from '../schemes.ts';
import { type Packed, pack, unpack } from './packing.ts';

type ChannelHandler = Parameters<IpcMain['handle']>[1];

export type PageRequest = { id: string; channel: string } & Packed;
export type MessageToPage =
  | ({ kind: 'push'; channel: string } & Packed)
  | ({ kind: 'answer'; id: string } & Packed)
  | { kind: 'answer'; id: string; error: string }
  | { kind: 'guest'; id: number };

/** At most this many messages are sent to the page at once. The page is blocked while it unpacks them. */
const MAX_BATCH = 100;

const handlersByChannel = new Map<string, ChannelHandler>();
/** For tests: how many milliseconds the answers are delayed, by channel. */
export const lateAnswers = new Map<string, number>();

export const ipcMain: Pick<IpcMain, 'handle' | 'removeHandler'> = {
  handle(channel, listener) {
    if (handlersByChannel.has(channel))
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    handlersByChannel.set(channel, listener);
  },
  removeHandler: (channel) => void handlersByChannel.delete(channel),
};

/** Calls the host's handler for a request of the page. Error messages have the same text as in Electron. */
export async function answerRequest(event: IpcMainInvokeEvent, request: PageRequest): Promise<MessageToPage> {
  const { id, channel } = request;
  try {
    const listener = handlersByChannel.get(channel);
    if (!listener) throw new Error(`No handler registered for '${channel}'`);
    return { kind: 'answer', id, ...pack(await listener(event, ...(unpack(request) as unknown[]))) };
  } catch (error) {
    return { kind: 'answer', id, error: `Error invoking remote method '${channel}': ${error}` };
  } finally {
    const delayMs = lateAnswers.get(channel);
    if (delayMs) await pause(delayMs);
  }
}

/**
 * Returns a function that sends messages to one page. While messages are being sent, new messages are collected and
 * then sent together.
 */
export function createMessageSender(): (frame: Frame, message: MessageToPage) => void {
  const pendingMessages: { frame: Frame; message: MessageToPage }[] = [];
  let isSending = false;

  async function sendAll(): Promise<void> {
    isSending = true;
    while (pendingMessages.length > 0) {
      const { frame } = pendingMessages[0];
      const next = pendingMessages.slice(0, MAX_BATCH);
      const end = next.findIndex((entry) => entry.frame !== frame);
      const nextMessages = pendingMessages
        .splice(0, end === -1 ? next.length : end)
        .map((entry) => entry.message);
      // The page fetches binary data itself, from a URL. Playwright would need a quarter of a second for each MB, and
      // everything else would have to wait.
      const batch = nextMessages.map((message) =>
        'bytes' in message ? { ...message, bytes: message.bytes.map(offerBytes) } : message,
      );
      // If the page has loaded another document in the meantime, the messages are lost, as in Electron.
      await frame
        .evaluate((messages) => (globalThis as never as PageGlobals).shellSide.receive(messages), batch)
        .catch(() => {});
      for (const message of batch) if ('bytes' in message) message.bytes.forEach(withdrawBytes);
    }
    isSending = false;
  }

  return (frame, message) => {
    pendingMessages.push({ frame, message });
    if (!isSending) void sendAll();
  };
}

interface PageGlobals {
  shellSide: { receive(messages: object[]): Promise<void> };
}
