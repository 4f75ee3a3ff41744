// Which attempt of the model the live frames belong to. Once a second attempt speaks within a step, live frames
// are held back, because its text would be appended to that of the first.

export function createLiveAttempt() {
  let attemptId: string | null = null;
  let suppressed = false;
  return {
    get suppressed(): boolean {
      return suppressed;
    },
    /** True when this frame's attempt is the one that starts the holding back. */
    follow(nextAttemptId: string): boolean {
      const supersedes = !suppressed && attemptId !== null && attemptId !== nextAttemptId;
      suppressed ||= supersedes;
      attemptId = nextAttemptId;
      return supersedes;
    },
    /** Gives whether there was anything to forget. */
    clear(): boolean {
      const held = suppressed || attemptId !== null;
      attemptId = null;
      suppressed = false;
      return held;
    },
  };
}
