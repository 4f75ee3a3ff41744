// Files that the agent makes, on their way into a workspace: the folder's face to the rest of the host.
export * from './artifactCandidateRegistry.ts';
export * from './candidates.ts';
export * from './cloudArtifactChecks.ts';
export * from './cloudArtifactDownload.ts';
export * from './cloudArtifacts.ts';
export * from './contentChecks.ts';
export * from './fileTypes.ts';
export * from './safeRead.ts';
export * from './sandboxFiles.ts';
