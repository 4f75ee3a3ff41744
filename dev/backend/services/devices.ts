// Services for the user's devices. Each registration starts a new session. Earlier sessions of the device remain valid.
import { errorReply, type ServiceGroup } from '../service.ts';
import { workspacesOf } from '../sync/workspaces.ts';
import type { UserState } from '../userStates.ts';

/**
 * Twelve hours, which is 43,200,000 ms.
 */
const SESSION_LIFETIME_MS = 12 * 60 * 60 * 1000;

interface Device {
  readonly name: string;
  /** The times when the sessions end, by session id. */
  readonly sessions: Record<string, number>;
}

/**
 * Callers change the returned record in place, and later calls are expected to see those changes.
 */
const devicesOf = (state: UserState) => state.document('devices', (): Record<string, Device> => ({}));

export function hasSession(state: UserState, { device_id, session_id }: Record<string, unknown>): boolean {
  // An unknown device or session counts as ending at time 0, so it fails the comparison just as an
  // expired one does.
  return (devicesOf(state)[String(device_id)]?.sessions[String(session_id)] ?? 0) > Date.now();
}

export const devices: ServiceGroup = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/devices/register'({ state, body }) {
      const id = String(body.device_id);
      const sessionId = crypto.randomUUID();
      // Copies the device's sessions before adding the new one, because the next line replaces the
      // whole entry. For a new device the spread adds nothing.
      const sessions = { ...devicesOf(state)[id]?.sessions, [sessionId]: Date.now() + SESSION_LIFETIME_MS };
      devicesOf(state)[id] = { name: String(body.device_name), sessions };
      return { device_id: id, session_id: sessionId };
    },
    'POST /morvelin/api/devices/heartbeat'({ state, body }) {
      if (!hasSession(state, body)) return errorReply(401);
      // Accepts a list or a single id: flat turns both into a plain list.
      const sharedIds = [body.local_workspace_ids].flat();
      // Sets the flag in both directions: a workspace of this device that is absent from the list
      // stops being shared. Workspaces of other devices keep their flag.
      for (const workspace of Object.values(workspacesOf(state)))
        if (workspace.deviceId === body.device_id) workspace.isShared = sharedIds.includes(workspace.localId);
      return {};
    },
    'POST /morvelin/api/devices/revoke'({ state, body }) {
      // Removing a session of an unknown device does nothing and still succeeds, so a repeated
      // revoke is harmless.
      delete devicesOf(state)[String(body.device_id)]?.sessions[String(body.session_id)];
      return {};
    },
  },
};
