// Says how to start the document worker. An installed build contains the worker's program. A development run uses a
// checkout of the worker's sources. Environment variables can replace each value.
import path from 'node:path';
import type { PackagedWorkerPaths } from '../../packagedResources.ts';

export interface DocumentWorkerLaunch extends Omit<PackagedWorkerPaths, 'dshRoot'> {
  /** The folder in which the worker stores its own files. */
  readonly rootDir: string;
  readonly dshRoot: string | null;
}

interface LaunchOptions {
  readonly rootDir?: string | null;
  readonly env?: NodeJS.ProcessEnv;
}

export const WORKER_MODULE =
  'morvelin_backend.domains.agents.document_processing.providers.pc_local.host_worker';

/**
 * Returns how to start the worker in a development run. `checkoutRoot` contains the folder `backend` with the worker's
 * sources.
 */
export function defaultWorkerLaunch(checkoutRoot: string, options: LaunchOptions = {}): DocumentWorkerLaunch {
  const { env = process.env } = options;
  const interpreter = process.platform === 'win32' ? 'Scripts/python.exe' : 'bin/python';
  const checkoutPaths = {
    pythonBin: path.join(checkoutRoot, 'backend/.venv', interpreter),
    pythonPath: path.join(checkoutRoot, 'backend/src'),
    dshRoot: env.MORVELIN_DSH_ROOT?.trim() || null,
  };
  return buildLaunch(checkoutPaths, options);
}

export function packagedWorkerLaunch(
  packaged: PackagedWorkerPaths,
  options: LaunchOptions = {},
): DocumentWorkerLaunch {
  return buildLaunch(packaged, options);
}

function buildLaunch(
  { pythonBin, pythonPath, dshRoot }: Omit<DocumentWorkerLaunch, 'rootDir'>,
  { rootDir, env = process.env }: LaunchOptions,
): DocumentWorkerLaunch {
  const readSetting = (name: string) => env[`MORVELIN_DOC_WORKER_${name}`]?.trim();
  const root = readSetting('ROOT') || rootDir?.trim();
  if (!root)
    throw Object.assign(
      new Error('document worker has no root directory: supply one or set MORVELIN_DOC_WORKER_ROOT'),
      { code: 'DOCUMENT_TOOL_WORKER_ROOT_UNSET' },
    );
  return {
    pythonBin: readSetting('PYTHON') || pythonBin,
    pythonPath: readSetting('PYTHONPATH') || pythonPath,
    rootDir: root,
    dshRoot: readSetting('DSH_ROOT') || dshRoot,
  };
}

export function workerEnvironment(
  { pythonPath, rootDir, dshRoot }: DocumentWorkerLaunch,
  env: NodeJS.ProcessEnv,
  platform = process.platform,
): NodeJS.ProcessEnv {
  return {
    ...env,
    PYTHONPATH: pythonPath,
    // Without this variable, Python on Windows reads and writes pipes in the system's code page instead of UTF-8.
    ...(platform === 'win32' && { PYTHONIOENCODING: 'utf-8' }),
    // By default, Python stores compiled modules beside their sources. macOS distrusts an application whose files
    // change.
    ...(platform === 'darwin' && { PYTHONPYCACHEPREFIX: `${rootDir}-pycache` }),
    R302U_HOST_WORKER_ROOT: rootDir,
    ...(dshRoot && { MORVELIN_DSH_REPO_ROOT: dshRoot }),
  };
}
