// What the application talks to in a development run and in tests of the whole road: the stand-in backend, engine
// and document worker.
import path from 'node:path';
import { type BackendOptions, startBackend } from './cloud/backend.ts';

/** Starts the backend on a free port; the settings lead the host there. What it keeps is told by `BackendOptions`. */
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
