// Decides which tool calls of the agent may run.
export * from './accessModeAuthority.ts';
export * from './accessModeFileStore.ts';
export * from './approvalGrants.ts';
export * from './permissionBroker.ts';
export * from './preExecuteContract.ts';
export * from './preExecuteDecisionEndpoint.ts';
export * from './preExecuteDecisionSource.ts';
export * from './toolDecision.ts';
