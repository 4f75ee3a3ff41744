// Makes the host use the stand-ins for the backend, the engine and the document worker. Used by `npm start` and by
// tests of the whole application.
import path from 'node:path';
import { type BackendOptions, startBackend } from './backend/backend.ts';

/**
 * Starts the stand-in backend on a free port. Also returns the environment variables for the host: with them, the host
 * uses this backend, and starts the stand-ins for the engine and the document worker.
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
