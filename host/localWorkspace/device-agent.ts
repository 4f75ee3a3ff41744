// The device agent: it does on this computer what the user has asked for on the web.
export { DEFAULT_BASE_URL } from '../common/backendOrigins.ts';
export { LocalDeviceAgent } from './device-agent/agent.ts';
export { DeviceRequestError } from './device-agent/cloudAccess.ts';
export { type FileRelease, TaskFailure } from './device-agent/task.ts';
