// A stream of the engine that falls silent when its follower is done with it.
import type { SidecarStreamHandle } from './sidecarStreams.ts';

/** Once closed, nothing that the engine still delivers on it is heard, its own end included. */
export class FollowStream implements SidecarStreamHandle {
  isClosed = false;
  #handle: SidecarStreamHandle | null = null;

  /** It may have been closed while it was being opened. */
  hold(handle: SidecarStreamHandle): void {
    this.#handle = handle;
    if (this.isClosed) handle.close();
  }

  close(): void {
    this.isClosed = true;
    this.#handle?.close();
  }
}
