// The one place that knows the shapes of what the engine sends on a session's follow stream. Pure readers:
// each takes a raw value and gives a small typed record, or null where the value has another shape.
export * from './wireRecords.ts';
export * from './wireStreams.ts';
export * from './wireTools.ts';
export * from './wireTurns.ts';
