// This PC as a device of the user's cloud account, which carries out what he asks of it on the web.
export { DEFAULT_BASE_URL } from '../common/backendOrigins.ts';
export { LocalDeviceAgent } from './device-agent/agent.ts';
export { DeviceRequestError } from './device-agent/errand.ts';
export { type FileRelease, TaskFailure } from './device-agent/task.ts';
