// A stream of the engine that can be closed at any time, also while it is being opened.
import type { SidecarStreamHandle } from './sidecarStreams.ts';

/** The engine's messages can still arrive after `close`. So each handler must check `isClosed` and ignore them. */
export class ClosableStream implements SidecarStreamHandle {
  isClosed = false;
  #handle: SidecarStreamHandle | null = null;

  /** Call this when the stream is open. If `close` was called meanwhile, the stream is closed at once. */
  attach(handle: SidecarStreamHandle): void {
    this.#handle = handle;
    if (this.isClosed) handle.close();
  }

  close(): void {
    this.isClosed = true;
    this.#handle?.close();
  }
}
