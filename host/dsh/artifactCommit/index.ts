// Checks the files that the agent hands over and saves them in a workspace. The rest of the host imports from this
// file.
export * from './artifactCandidateRegistry.ts';
export * from './candidates.ts';
export * from './cloudArtifactChecks.ts';
export * from './cloudArtifactDownload.ts';
export * from './cloudArtifacts.ts';
export * from './contentChecks.ts';
export * from './fileTypes.ts';
export * from './safeRead.ts';
export * from './sandboxFiles.ts';
