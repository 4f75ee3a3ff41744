// A stream of the engine that can be closed at any time, also while it is being opened.
import type { SidecarStreamHandle } from './sidecarStreams.ts';

/** Once closed, nothing that the engine still delivers on it is heard, its own end included. */
export class ClosableStream implements SidecarStreamHandle {
  isClosed = false;
  #handle: SidecarStreamHandle | null = null;

  /** Takes the stream once it is open. */
  attach(handle: SidecarStreamHandle): void {
    this.#handle = handle;
    if (this.isClosed) handle.close();
  }

  close(): void {
    this.isClosed = true;
    this.#handle?.close();
  }
}
