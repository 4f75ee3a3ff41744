// Re-exports what the host needs for the page's requests about the agent: constants, and type guards for prompts and
// for the events that the page gets.
export * from '#shared/protocol/bridgeTables.ts';
export * from '#shared/protocol/projectedEvents.ts';
export * from './bridgeContract/promptGuards.ts';
