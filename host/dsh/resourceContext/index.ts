// The exports of this folder: the texts that the model reads, and the proxy for the engine's model calls.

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
