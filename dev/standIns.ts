// What the application talks to in a development run and in tests of the whole road: the stand-in backend, the
// stand-in engine, and this PC's entry as a device of the user's account.
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type BackendOptions, startBackend } from './cloud/backend.ts';

/** Starts the backend on a free port; the settings lead the host there. What it keeps is told by `BackendOptions`. */
export async function startStandIns(userDataDir: string, backendOptions: BackendOptions = {}) {
  registerDevice(path.join(userDataDir, 'local-agent'));
  const backend = await startBackend(backendOptions);
  const { origin } = backend;
  const settings = {
    MORVELIN_MODEL_GATEWAY_BASE_URL: origin,
    MORVELIN_API_BASE_URL: `${origin}/morvelin/api`,
    MORVELIN_PROXY_LAWYER: origin,
    MORVELIN_PROXY_MORVELIN: origin,
    MORVELIN_PROXY_DATACENTER: `${origin}/datacenter`,
    MORVELIN_PROXY_BIZ: origin,
    MORVELIN_DSH_ROOT: path.join(import.meta.dirname, 'engine'),
    MORVELIN_DSH_NODE_BIN: process.execPath,
  };
  return { backend, settings };
}

/** The device agent keeps this file. Without it the host stores no access tier, which belongs to a user on a device. */
function registerDevice(folder: string): void {
  const file = path.join(folder, 'device.json');
  if (existsSync(file)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify({ device_id: `desktop_${randomBytes(8).toString('hex')}` }));
}
