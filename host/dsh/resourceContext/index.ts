// What the model gets to read, and the proxy on whose way it gets there: the folder's face to the rest of the host.

export * from './attachedFiles.ts';
export * from './contextStore.ts';
export * from './fileNames.ts';
export * from './fileText/documentExtraction.ts';
export * from './fileText/workspaceResourceResolver.ts';
export * from './fileText/workspaceStoreAdapter.ts';
export * from './modelCalls/contentRedaction.ts';
export * from './modelCalls/injectionGate.ts';
export * from './modelCalls/loopbackProxy.ts';
export * from './modelCalls/modelCallRewriting.ts';
