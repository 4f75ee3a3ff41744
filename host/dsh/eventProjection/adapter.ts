// Functions that read what the engine sends on a session's follow stream. Most of them take any value and return a
// typed record, or null if the value has the wrong form.
export * from './wireRecords.ts';
export * from './wireStreams.ts';
export * from './wireTools.ts';
export * from './wireTurns.ts';
