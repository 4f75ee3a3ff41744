// A stand-in for the document worker, with the same protocol: each request and each answer is one line of JSON.
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { createLineSplitter } from '../../host/dsh/sidecarProcess.ts';
import { exportConversation } from './conversation.ts';
import { findTemplates, getTemplate, renderForm } from './courtForm.ts';
import { WorkFailure } from './failure.ts';
import { desensitize } from './masking.ts';
import { configure, registerWorkspaceFile, runCapability } from './workspaceFiles.ts';

export type Params = Readonly<Record<string, unknown>>;
type Method = (params: Params, signal: AbortSignal) => object | Promise<object>;

const METHODS: Readonly<Record<string, Method>> = {
  ping: () => ({}),
  configure,
  register_workspace_file: registerWorkspaceFile,
  invoke: runCapability,
  export_conversation: exportConversation,
  desensitize,
  element_templates: findTemplates,
  element_template: getTemplate,
  element_render: renderForm,
};

/** The running work that can be cancelled. The keys are the ids of the requests. */
const runningWork = new Map<string, AbortController>();

/**
 * After this time, the host stops waiting for an answer but doesn't cancel the work. So the worker cancels it, because
 * other requests may be waiting.
 */
const HOST_TIMEOUT_MS = 180_000;

const sendMessage = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);

async function handleRequest({ id, method, params }: Params): Promise<void> {
  const callParams = isRecord(params) ? params : {};
  if (method === 'shutdown') return exitWorker();
  if (method === 'cancel') return runningWork.get(textOrEmpty(callParams.requestId))?.abort();
  const abortController = new AbortController();
  const timeout = setTimeout(() => abortController.abort(), HOST_TIMEOUT_MS);
  const key = textOrEmpty(callParams.request_id) || textOrEmpty(id);
  runningWork.set(key, abortController);
  try {
    const run = METHODS[textOrEmpty(method)];
    if (!run) throw new WorkFailure('unknown-method');
    sendMessage({ id, ok: true, result: await run(callParams, abortController.signal) });
  } catch (error) {
    const code = error instanceof WorkFailure ? error.code : 'worker-error';
    sendMessage({ id, ok: false, error: { code, message: String(error) } });
  } finally {
    clearTimeout(timeout);
    runningWork.delete(key);
  }
}

/** Cancels all running work, then ends this process. The browser and other helper processes then end, too. */
function exitWorker(): void {
  for (const work of runningWork.values()) work.abort();
  process.exit();
}

const lineSplitter = createLineSplitter();
process.stdin.on('data', (chunk) => {
  for (const line of lineSplitter.push(chunk)) {
    const message = parseJson(line);
    if (isRecord(message)) void handleRequest(message);
  }
});
process.stdin.on('end', exitWorker);
sendMessage({ id: null, result: { event: 'ready', protocol: 1 } });
