// A prompt that is being sent to the engine. Until the engine has accepted it, the user can stop it. Signing out stops
// it too, because another user may sign in next.
import { type Bridge, currentSignInIdOf } from '../bridge.ts';

export class PendingPrompt {
  readonly sessionId: string;
  /** The number of the sign-in during which the user sent the prompt. Null if nobody was signed in. */
  readonly signInId: number | null;
  /**
   * True once the prompt is being prepared for the engine. Until it is sent, other prompts of the session are refused.
   */
  isAdmitted = false;
  readonly #bridge: Bridge;
  #wasStopped = false;
  readonly #stopSignal = Promise.withResolvers<null>();

  constructor(bridge: Bridge, sessionId: string) {
    this.#bridge = bridge;
    this.sessionId = sessionId;
    this.signInId = currentSignInIdOf(bridge);
  }

  get isStopped(): boolean {
    return this.#wasStopped || this.hasUserChanged;
  }

  get hasUserChanged(): boolean {
    return currentSignInIdOf(this.#bridge) !== this.signInId;
  }

  stop(): void {
    this.#wasStopped = true;
    this.#stopSignal.resolve(null);
  }

  /**
   * Returns the result of `work`, or null if the user stops the prompt or signs out before `work` is done. After a
   * stop, doesn't wait for `work`.
   */
  async unlessStopped<T>(work: Promise<T>): Promise<T | null> {
    const result = await Promise.race([work, this.#stopSignal.promise]);
    return this.isStopped ? null : result;
  }
}

/**
 * True if a prompt of the session is being sent. A prompt from before a sign-out doesn't count, even if its files are
 * still being read.
 */
export function isSendingPrompt({ pendingPrompts }: Bridge, sessionId: string): boolean {
  return pendingPrompts
    .values()
    .some(
      (pendingPrompt) =>
        pendingPrompt.isAdmitted && !pendingPrompt.hasUserChanged && pendingPrompt.sessionId === sessionId,
    );
}

/** Stops the session's prompts that the engine hasn't accepted yet. Returns false if there are none. */
export function cancelPendingPrompts({ pendingPrompts }: Bridge, sessionId: string): boolean {
  const sessionPrompts = [...pendingPrompts].filter((pendingPrompt) => pendingPrompt.sessionId === sessionId);
  for (const pendingPrompt of sessionPrompts) pendingPrompt.stop();
  return sessionPrompts.length > 0;
}
