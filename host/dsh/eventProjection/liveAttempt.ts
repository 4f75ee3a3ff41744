// Notices when the engine calls the model a second time within one step (a second attempt). Live text is then hidden
// until the next step, because it would be appended to the text of the first attempt.

export function createLiveAttemptTracker() {
  let attemptId: string | null = null;
  let isSuppressed = false;
  return {
    get isSuppressed(): boolean {
      return isSuppressed;
    },
    /**
     * Call this for each live frame that names its attempt. If the attempt has changed, live text is hidden from now
     * on. Returns true only for the frame that causes this.
     */
    switchTo(nextAttemptId: string): boolean {
      const startsSuppression = !isSuppressed && attemptId !== null && attemptId !== nextAttemptId;
      isSuppressed ||= startsSuppression;
      attemptId = nextAttemptId;
      return startsSuppression;
    },
    /** Forgets the attempt, so that live text is shown again. Returns false if no attempt was known. */
    clear(): boolean {
      const hadAttempt = isSuppressed || attemptId !== null;
      attemptId = null;
      isSuppressed = false;
      return hadAttempt;
    },
  };
}
