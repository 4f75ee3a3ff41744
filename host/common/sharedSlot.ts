// A named place through which one part of the host publishes a service to the others. Readers get null until
// something is registered, so neither side has to be built first.

export interface SharedSlot<T> {
  /** Publishes the value; gives the function that takes exactly this registration back. */
  register(value: T): () => void;
  get(): T | null;
  /** Empties the slot: at the application's end, and so that one test does not meet the services of another. */
  reset(): void;
}

/** `keeps` says whether the first registration stays in force or each new one replaces it. */
export function createSlot<T>(keptRegistration: 'first' | 'last'): SharedSlot<T> {
  let current: { readonly value: T } | null = null;
  return {
    register(value) {
      if (current !== null && keptRegistration === 'first') return () => {};
      const registration = { value };
      current = registration;
      return () => {
        if (current === registration) current = null;
      };
    },
    get: () => current?.value ?? null,
    reset() {
      current = null;
    },
  };
}
