// Lets one part of the host offer a service to the others. Until the service is registered, the others get null, so the
// parts can be created in any order.

export interface SharedSlot<T> {
  /**
   * Makes the value available to `get`. The returned function removes this value, but not a newer one that has replaced
   * it.
   */
  register(value: T): () => void;
  get(): T | null;
  /** Removes the value, whoever has registered it. */
  reset(): void;
}

/** If there is a value already, `first` ignores a new one and `last` replaces the old one. */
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
