// The user's devices: each registration begins a session of the device.
import type { Subject } from '../service.ts';
import type { UserState } from '../userStates.ts';

interface Device {
  readonly name: string;
  readonly sessionId: string;
}

const devicesOf = (state: UserState) => state.document('devices', (): Record<string, Device> => ({}));

export const devices: Subject = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/devices/register'({ state, body }) {
      const sessionId = crypto.randomUUID();
      // Registering the same `device_id` again overwrites its entry, so the record keeps the
      // newest session alone. The record has to be changed in place, because saving writes out
      // that same object.
      devicesOf(state)[String(body.device_id)] = { name: String(body.device_name), sessionId };
      return { device_id: body.device_id, session_id: sessionId };
    },
  },
};
