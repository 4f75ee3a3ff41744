// Reads the id that this PC has in the user's cloud account, and registers the PC again if the backend may have
// forgotten the id. The file with the id is written only by the device agent.
import { hostname as systemHostname } from 'node:os';
import { cutText, isRecord, parseJson, withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendHttp, callBackend, tokenHeader } from '../common/backendClient.ts';
import { DEFAULT_BASE_URL } from '../common/backendOrigins.ts';
import { deviceIdOf, readDeviceId } from '../localWorkspace/device-agent/deviceId.ts';

const REQUEST_TIMEOUT_MS = 10_000;
const DEVICE_NAME_MAX_LENGTH = 100;

export interface DeviceAgentBridgeDeps {
  /** The folder of device.json, which contains the id. */
  readonly stateDir: string;
  /** The base URL of the backend's API, such as `https://HOST/morvelin/api`. */
  readonly baseUrl?: string;
  readonly http?: BackendHttp;
  readonly hostname?: string;
  readonly log?: (message: string) => void;
  readonly requestTimeoutMs?: number;
}

export interface DeviceAgentBridge {
  getStableDeviceId(): string | null;
  /** Returns the id that the backend now uses for this device, or null if the registration failed. */
  reregisterDevice(voktToken: string): Promise<string | null>;
}

export function createDeviceAgentBridge(deps: DeviceAgentBridgeDeps): DeviceAgentBridge {
  const { log = () => {}, requestTimeoutMs = REQUEST_TIMEOUT_MS } = deps;
  const getStableDeviceId = () => readDeviceId(deps.stateDir);
  return {
    getStableDeviceId,
    async reregisterDevice(voktToken) {
      const deviceId = getStableDeviceId();
      if (deviceId === null) {
        log('device re-registration skipped: no persisted stable device id (device-agent not ready)');
        return null;
      }
      const deviceName = cutText(deps.hostname || systemHostname() || 'PC', DEVICE_NAME_MAX_LENGTH);
      const reply = await callBackend({
        url: `${withoutTrailing(deps.baseUrl || DEFAULT_BASE_URL, '/')}/devices/register`,
        headers: tokenHeader.device(voktToken),
        json: { client_type: 'desktop', device_id: deviceId, device_name: deviceName },
        timeoutMs: requestTimeoutMs,
        http: deps.http,
      });
      if (reply.status === 0 || reply.failure === 'timeout') {
        log('device re-registration failed: network error');
        return null;
      }
      const payload = parseJson(reply.text ?? '');
      if (reply.status < 200 || reply.status > 299 || !isRecord(payload) || payload.success === false) {
        log(`device re-registration rejected: http ${reply.status}`);
        return null;
      }
      const registeredId = deviceIdOf(payload.data) ?? deviceId;
      log(`device re-registered: ${registeredId}`);
      return registeredId;
    },
  };
}
