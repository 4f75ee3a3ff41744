// Stands in for the document worker: speaks its whole protocol, a line of JSON for each message, and does the work with
// what this repository has anyway.
import { createLineSplitter } from '../../host/dsh/sidecarProcess.ts';
import { isRecord, parseJson, textOrEmpty } from '../../src/services/dsh/text.ts';
import { exportConversation } from './conversation.ts';
import { elementRender, elementTemplate, elementTemplates } from './courtForm.ts';
import { WorkFailure } from './failure.ts';
import { desensitize } from './masking.ts';
import { configure, invoke, registerWorkspaceFile } from './workspaceFiles.ts';

export type Params = Readonly<Record<string, unknown>>;
type Method = (params: Params, signal: AbortSignal) => object | Promise<object>;

const METHODS: Readonly<Record<string, Method>> = {
  ping: () => ({}),
  configure,
  register_workspace_file: registerWorkspaceFile,
  invoke,
  export_conversation: exportConversation,
  desensitize,
  element_templates: elementTemplates,
  element_template: elementTemplate,
  element_render: elementRender,
};

/** Work that can be cancelled, by the request id that came with it. */
const running = new Map<string, AbortController>();

/** Then it gives up without a word, and others wait. */
const HOST_WAITS_MS = 180_000;

const say = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);

async function answer({ id, method, params }: Params): Promise<void> {
  const given = isRecord(params) ? params : {};
  if (method === 'shutdown') return end();
  if (method === 'cancel') return running.get(textOrEmpty(given.requestId))?.abort();
  const work = new AbortController();
  const limit = setTimeout(() => work.abort(), HOST_WAITS_MS);
  const key = textOrEmpty(given.request_id) || textOrEmpty(id);
  running.set(key, work);
  try {
    const run = METHODS[textOrEmpty(method)];
    if (!run) throw new WorkFailure('unknown-method');
    say({ id, ok: true, result: await run(given, work.signal) });
  } catch (error) {
    const code = error instanceof WorkFailure ? error.code : 'worker-error';
    say({ id, ok: false, error: { code, message: String(error) } });
  } finally {
    clearTimeout(limit);
    running.delete(key);
  }
}

/** Takes along the programs that work for this one. */
function end(): void {
  for (const work of running.values()) work.abort();
  process.exit();
}

const lines = createLineSplitter();
process.stdin.on('data', (chunk) => {
  for (const line of lines.push(chunk)) {
    const message = parseJson(line);
    if (isRecord(message)) void answer(message);
  }
});
process.stdin.on('end', end);
say({ id: null, result: { event: 'ready', protocol: 1 } });
