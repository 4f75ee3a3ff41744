// One prompt while the page waits for its answer: until the engine has taken it, the user can still stop it.
import type { Bridge } from '../bridge.ts';

export class PromptHandover {
  readonly sessionId: string;
  /** From then on no other prompt of the session is handed over. */
  isAdmitted = false;
  isStopped = false;
  readonly #stopped = Promise.withResolvers<null>();

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }

  stop(): void {
    this.isStopped = true;
    this.#stopped.resolve(null);
  }

  /** What the work gives, or null as soon as the user stops the prompt. */
  unlessStopped<T>(work: Promise<T>): Promise<T | null> {
    return Promise.race([work, this.#stopped.promise]);
  }
}

export function isHandingOver({ handovers }: Bridge, sessionId: string): boolean {
  return handovers.values().some((handover) => handover.isAdmitted && handover.sessionId === sessionId);
}

/** True when there was a prompt to stop. */
export function stopHandovers({ handovers }: Bridge, sessionId: string): boolean {
  const own = [...handovers].filter((handover) => handover.sessionId === sessionId);
  for (const handover of own) handover.stop();
  return own.length > 0;
}
