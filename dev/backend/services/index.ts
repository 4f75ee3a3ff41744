// The services of the stand-in backend. `startBackend` offers all groups that are exported here.
export { account, signIn } from './account.ts';
export { cloudAgent } from './cloudAgent.ts';
export { conversations } from './conversations.ts';
export { devices } from './devices.ts';
export { materials } from './materials.ts';
export { judgments, knowledgeBases, searches } from './searches.ts';
export { taskArtifacts } from './taskArtifacts.ts';
export { tasks } from './tasks.ts';
export { webSide } from './webSide.ts';
export { workspaces } from './workspaces.ts';
