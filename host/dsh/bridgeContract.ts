// The contract of the agent bridge as the host reads it: its tables, the guards of what a prompt may carry
// and the guards of the events that the page is shown.
export * from '../../src/services/dsh/protocol/bridgeTables.ts';
export * from '../../src/services/dsh/protocol/projectedEvents.ts';
export * from './bridgeContract/promptGuards.ts';
