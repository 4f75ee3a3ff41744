// Which attempt of the model the live frames belong to. Once a second attempt speaks within a step, live frames
// are held back, because its text would be appended to that of the first.

export function createLiveAttempt() {
  let attemptId: string | null = null;
  let isSuppressed = false;
  return {
    get isSuppressed(): boolean {
      return isSuppressed;
    },
    /** True when this frame's attempt is the one that starts the holding back. */
    switchTo(nextAttemptId: string): boolean {
      const startsSuppression = !isSuppressed && attemptId !== null && attemptId !== nextAttemptId;
      isSuppressed ||= startsSuppression;
      attemptId = nextAttemptId;
      return startsSuppression;
    },
    /** Gives whether there was anything to forget. */
    clear(): boolean {
      const hadAttempt = isSuppressed || attemptId !== null;
      attemptId = null;
      isSuppressed = false;
      return hadAttempt;
    },
  };
}
