// Decisions about the agent's tool calls: the folder's face to the rest of the host.
export * from './accessModeAuthority.ts';
export * from './accessModeFileStore.ts';
export * from './approvalGrants.ts';
export * from './permissionBroker.ts';
export * from './preExecuteContract.ts';
export * from './preExecuteDecisionEndpoint.ts';
export * from './preExecuteDecisionSource.ts';
export * from './toolDecision.ts';
