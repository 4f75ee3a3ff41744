// The agent event protocol: the words of a session's events, the guards of the records they name, and the
// rule by which a session takes an event.
export * from './guards.ts';
export * from './sessionEvents.ts';
export * from './vocabulary.ts';
