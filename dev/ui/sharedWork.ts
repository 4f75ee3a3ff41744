// For what several may ask for at the same time.

/** Whoever asks meanwhile waits for the same. */
export function sharedWork(): (work: () => Promise<void>) => Promise<void> {
  let running: Promise<void> | null = null;
  return (work) => {
    running ??= work().finally(() => {
      running = null;
    });
    return running;
  };
}
