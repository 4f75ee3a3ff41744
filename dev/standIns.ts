// Starts the stand-ins for the backend, the engine and the document worker. They are used by `npm start` and by tests
// of the whole application.
import path from 'node:path';
import { type BackendOptions, startBackend } from './cloud/backend.ts';

/**
 * Starts the backend on a free port. The returned settings are environment variables that make the host use the
 * stand-ins.
 */
export async function startStandIns(backendOptions: BackendOptions = {}) {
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
    MORVELIN_DOC_WORKER_PYTHON: path.join(import.meta.dirname, 'worker/start.sh'),
  };
  return { backend, settings };
}
