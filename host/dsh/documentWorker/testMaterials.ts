// For tests of tools that work on the user's files. Opens a workspace whose files are all attached to the question. The
// test decides what the document worker answers and what the user allows.
import type { TestContext } from 'node:test';
import { registerLocalWorkspaceEntryPoints } from '../../localWorkspace/access.ts';
import { openTestWorkspace } from '../../localWorkspace/testStore.ts';
import type { LocalApprovalAsk } from '../permissionBroker/approvalChannel.ts';
import type { ClientToolRequest } from '../permissionBroker/toolDecision.ts';
import { createResourceContextStore, formatDurableResourceMarkerLine } from '../resourceContext/index.ts';
import type { DocumentWorkerManager } from './manager.ts';
import type { DocumentWorkerCall } from './workerProcess.ts';

/**
 * The files are registered under this session, so a tool call has to come from it, or from a
 * sub-agent working for it, to find r1.
 */
export const MATERIAL_SESSION = 'dshs_12345678';

type AnswerCall = (method: string, params: Readonly<Record<string, unknown>>) => object;

/**
 * With the default answer, `invoke` gets a result without `status`, so `invokeWorker` returns a
 * failure with an empty code, which `toolErrorForWorkerCode` turns into [500, 'WORKER_FAILED'].
 * For a successful call, `answer` has to return `status: 'succeeded'`.
 */
export function openTestMaterials(
  t: TestContext,
  files: Readonly<Record<string, string | Uint8Array>> = {},
  answer: AnswerCall = () => ({}),
) {
  const { store, scope, addFile, root, folder } = openTestWorkspace(t);
  for (const [name, content] of Object.entries(files)) addFile(name, content);
  store.scanWorkspace(scope);
  // The fakes below read this object anew on each call, so a test can change a field at any
  // moment, even in the middle of a tool call.
  const state = {
    answer,
    decision: 'allowed-once' as 'allowed-once' | 'rejected',
    ownerScope: scope.ownerScope as string | null,
    workspaceId: scope.workspaceId as string | null,
    onCard: () => {},
    onWorkerStart: () => {},
    isGone: false,
  };
  const workspaceAccess = { store, activeWorkspaceId: () => null, ownerScope: () => state.ownerScope ?? '' };
  t.after(registerLocalWorkspaceEntryPoints({ getDshLocalWorkspaceAccess: () => workspaceAccess }));

  const contextStore = createResourceContextStore();
  const listed = store.listFiles(scope);
  const markerLines = Object.keys(files).map((displayName, index) => {
    // Looks the file up by name because the numbers follow the order of `files`, not that of the
    // store's list: with a.docx and b.xlsx, a.docx is r1 and b.xlsx is r2.
    const file = listed.find(({ name }) => name === displayName)!;
    return formatDurableResourceMarkerLine({
      resourceIndex: index + 1,
      uri: `local://${scope.workspaceId}/${file.id}`,
      displayName,
      contentVersion: `sha256:${file.content_hash}`,
      truncated: false,
      mediaType: '',
      content: '',
      byteLength: 0,
    });
  });
  contextStore.register({
    sessionId: MATERIAL_SESSION,
    requestId: 'prompt',
    markerLines,
    modelContext: { kind: 'dsh-sensitive-model-context', sensitive: true, openForInjection: () => '' },
    auditMetadata: [],
  });

  const asked: { readonly method: string; readonly params: Readonly<Record<string, unknown>> }[] = [];
  const cancelled: string[] = [];
  const worker: DocumentWorkerCall = async (method, params = {}) => {
    // Recorded before the answer is computed, so a call whose `answer` throws is listed too.
    asked.push({ method, params: params as Record<string, unknown> });
    return state.answer(method, params as Record<string, unknown>) as Record<string, unknown>;
  };
  const ensure = async () => {
    // Runs on each `ensure`, not just the first. If it throws, `ensure` rejects, as when a worker
    // can't start.
    state.onWorkerStart();
    return worker;
  };
  const manager = { ensure, cancel: (id: string) => void cancelled.push(id), needsRestart: () => undefined };
  const cards: LocalApprovalAsk[] = [];
  const written: { readonly fileName: string }[] = [];
  const deps = {
    broker: {
      decide: ({ toolId }: ClientToolRequest) => ({ kind: 'ask', capabilityKey: `tool:${toolId}` }) as const,
    },
    channel: {
      async askLocal(card: LocalApprovalAsk) {
        cards.push(card);
        // Runs while the tool is still waiting for the decision, so a test can sign the user out
        // or switch the workspace here. The decision is read afterwards and can be changed here as
        // well.
        state.onCard();
        return state.decision;
      },
      pendingCount: () => 2,
    },
    ownerScope: () => state.ownerScope,
    activeWorkspaceId: () => state.workspaceId,
    resourceContextStore: contextStore,
    // The cast hides that only `ensure`, `cancel` and `needsRestart` exist. A tool that calls
    // another method of the manager, such as `status`, fails with a TypeError.
    getWorker: () => manager as unknown as DocumentWorkerManager,
    onFileWritten: (file: { readonly fileName: string }) => void written.push(file),
  };
  // Reads the store on each call and covers only the area in which `saveAsNewFile` creates
  // documents.
  const names = () => store.listFiles({ ...scope, area: 'output_file' }).map(({ name }) => name);
  return { deps, state, asked, cards, written, cancelled, names, root, folder, scope, store };
}
