/*
 * Checks how the worker's paths, its environment and the delay of its early start follow from
 * settings. Settings and platform are passed as arguments, so the tests neither change the real
 * environment nor start a process.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { defaultWorkerLaunch, packagedWorkerLaunch, workerEnvironment } from './launch.ts';
import { resolveDocumentWorkerPrewarmDelayMs } from './prewarm.ts';

test('environment variables replace the worker’s default paths', () => {
  const packaged = { pythonBin: '/app/python3', pythonPath: '/app/src', dshRoot: '/app/dsh' };
  assert.deepEqual(packagedWorkerLaunch(packaged, { rootDir: ' /data ', env: {} }), {
    ...packaged,
    rootDir: '/data',
  });
  // The blank `PYTHONPATH` setting is trimmed to an empty string and so counts as not set: the
  // path in the checkout stays. The root setting wins over the `rootDir` option.
  const env = {
    MORVELIN_DOC_WORKER_PYTHON: ' /mine/python ',
    MORVELIN_DOC_WORKER_PYTHONPATH: ' ',
    MORVELIN_DOC_WORKER_ROOT: '/mine/root',
  };
  assert.deepEqual(defaultWorkerLaunch('/code', { rootDir: '/data', env }), {
    pythonBin: '/mine/python',
    pythonPath: path.join('/code', 'backend/src'),
    rootDir: '/mine/root',
    dshRoot: null,
  });
  assert.throws(() => defaultWorkerLaunch('/code', { env: {} }), { code: 'DOCUMENT_TOOL_WORKER_ROOT_UNSET' });
});

test('the worker’s environment says where its source code and its data folder are', () => {
  const launch = { pythonBin: '', pythonPath: '/src', rootDir: '/data', dshRoot: null };
  const env = { PYTHONPATH: '/other', MORVELIN_DSH_REPO_ROOT: '/kept' };
  // `PYTHONPATH` is replaced, not extended. As `dshRoot` is null, the inherited
  // `MORVELIN_DSH_REPO_ROOT` stays.
  assert.deepEqual(workerEnvironment(launch, env, 'linux'), {
    ...env,
    PYTHONPATH: '/src',
    R302U_HOST_WORKER_ROOT: '/data',
  });
  assert.equal(workerEnvironment(launch, env, 'win32').PYTHONIOENCODING, 'utf-8');
  assert.equal(workerEnvironment(launch, env, 'darwin').PYTHONPYCACHEPREFIX, '/data-pycache');
});

test('a setting changes the delay of the worker’s early start, or turns the early start off', () => {
  // Null means no early start, whereas 0 means a start without delay. Negative, infinite and
  // unreadable values give the default of 3000.
  const delays: Readonly<Record<string, number | null>> = {
    '': 3000,
    ' OFF ': null,
    Disabled: null,
    '0': null,
    '-5': 3000,
    '5 s': 3000,
    Infinity: 3000,
    '2500.9': 2500,
    '0.5': 0,
  };
  for (const [setting, delay] of Object.entries(delays))
    assert.equal(resolveDocumentWorkerPrewarmDelayMs(setting), delay, setting);
});
