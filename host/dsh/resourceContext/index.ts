// What the model gets to read, and the proxy on whose way it gets there: the folder's face to the rest of the host.
export * from './contentRedaction.ts';
export * from './contextStore.ts';
export * from './documentExtraction.ts';
export * from './injectionGate.ts';
export * from './loopbackProxy.ts';
export * from './modelCallRewriting.ts';
export * from './turnContext.ts';
export * from './workspaceResourceResolver.ts';
export * from './workspaceStoreAdapter.ts';
