// The protocol for the events of an agent session: allowed values, type guards, and the rules for accepting an event.
export * from './guards.ts';
export * from './sessionEvents.ts';
export * from './vocabulary.ts';
