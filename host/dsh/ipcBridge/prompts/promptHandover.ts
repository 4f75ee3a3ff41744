// One prompt while the page waits for its answer: until the engine has taken it, the user can still stop it. It also
// stops when he signs out: whoever signs in next has nothing to do with it, and he himself finds it in his box again.
import { type Bridge, currentSignInIdOf } from '../bridge.ts';

export class PendingPrompt {
  readonly sessionId: string;
  /** That of whoever asks; null while nobody is signed in. */
  readonly signIn: number | null;
  /** From then on no other prompt of the session is handed over. */
  isAdmitted = false;
  readonly #bridge: Bridge;
  #wasStopped = false;
  readonly #stopped = Promise.withResolvers<null>();

  constructor(bridge: Bridge, sessionId: string) {
    this.#bridge = bridge;
    this.sessionId = sessionId;
    this.signIn = currentSignInIdOf(bridge);
  }

  get isStopped(): boolean {
    return this.#wasStopped || this.hasUserChanged;
  }

  get hasUserChanged(): boolean {
    return currentSignInIdOf(this.#bridge) !== this.signIn;
  }

  stop(): void {
    this.#wasStopped = true;
    this.#stopped.resolve(null);
  }

  /** What the work gives, or null as soon as the user stops the prompt. */
  async unlessStopped<T>(work: Promise<T>): Promise<T | null> {
    const result = await Promise.race([work, this.#stopped.promise]);
    return this.isStopped ? null : result;
  }
}

/** What was begun before a sign-out may still be reading its files for minutes, and is in nobody's way. */
export function isSendingPrompt({ pendingPrompts }: Bridge, sessionId: string): boolean {
  return pendingPrompts
    .values()
    .some(
      (pendingPrompt) =>
        pendingPrompt.isAdmitted && !pendingPrompt.hasUserChanged && pendingPrompt.sessionId === sessionId,
    );
}

/** True when there was a prompt to stop. */
export function cancelPendingPrompts({ pendingPrompts }: Bridge, sessionId: string): boolean {
  const sessionPrompts = [...pendingPrompts].filter((pendingPrompt) => pendingPrompt.sessionId === sessionId);
  for (const pendingPrompt of sessionPrompts) pendingPrompt.stop();
  return sessionPrompts.length > 0;
}
