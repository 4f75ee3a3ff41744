// Runs a task if the page can't. The host sends the instruction to the cloud, with a description of the workspace. If
// the cloud doesn't answer, the host writes a simple answer or document itself.
import { cutText, isRecord, textOrEmpty, toText } from '#shared/simpleValues.ts';
import type { PublicFile, PublicWorkspace } from '#shared/workspaceRecords.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import { buildArtifactsWrittenPayload } from '../artifacts-written-notify.ts';
import type { CloudAccess } from './cloudAccess.ts';
import { asksAboutWorkspace, wantsDocument } from './instruction.ts';
import {
  describeWorkspace,
  fileLabel,
  gatherMaterials,
  listFilesOf,
  listNewestFiles,
  type Materials,
  WITHHELD_NOTE,
  workspaceLabel,
} from './materials.ts';
import {
  isRootAvailable,
  type LocalWorkspaceTask,
  listSharedWorkspaces,
  recordsIn,
  reportProgress,
  type TaskContext,
  TaskFailure,
  workspaceOf,
} from './task.ts';
import {
  type LocalResultArtifact,
  type ProposedDocument,
  writeExcerptDocument,
  writeProposedDocument,
} from './writtenDocuments.ts';

const CHAT_TIMEOUT_MS = 300_000;
/**
 * Counted after entries without text are dropped: of seven entries with two empty ones, the other
 * five are all written.
 */
const MAX_PROPOSED_DOCUMENTS = 5;
const MAX_QUOTE_LENGTH = 400;
const NOT_DONE = '未能执行指令';

export interface HostRunHooks {
  readonly onArtifactsWritten?: (notice: WorkspacePushPayload<'onArtifactsWritten'>) => unknown;
}

export interface HostRunResult {
  readonly assistantMessage: string;
  /** The answer's id, if the cloud has already saved the answer. */
  readonly assistantMessageId?: string;
  readonly artifacts: readonly LocalResultArtifact[];
}

interface HostRun extends TaskContext {
  readonly hooks: HostRunHooks;
  readonly cloudAccess: CloudAccess;
  readonly task: LocalWorkspaceTask;
  readonly workspace: PublicWorkspace;
  readonly instruction: string;
  readonly materials: Materials;
}

/**
 * Tries its possible endings in a fixed order: a question about unclear file names, the cloud's
 * answer, a new document, an overview of the workspace, and last a message that the instruction
 * wasn't carried out. The first that applies ends the run. A failed cloud request leads on to the
 * local endings, while an error from gathering the materials or from writing the excerpt document
 * reaches the caller.
 */
export async function executeInHost(
  context: TaskContext,
  hooks: HostRunHooks,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
): Promise<HostRunResult> {
  const workspace = workspaceOf(context, cloudAccess, task);
  if (!isRootAvailable(context.store, cloudAccess.ownerScope, workspace.id))
    throw new TaskFailure('failed_workspace_unavailable', '本机工作空间目录当前不可用，请在PC端重新选择目录');
  const instruction = textOrEmpty(task.instruction.text).trim();
  const materials = await gatherMaterials(context, cloudAccess, task, instruction);
  const run: HostRun = { ...context, hooks, cloudAccess, task, workspace, instruction, materials };
  const readyMessage = `本机材料就绪（${materials.texts.length} 个文件），提交云端分析`;
  await reportProgress(context, cloudAccess, task, readyMessage);

  // Must come before the cloud request and the local document, because both would otherwise go
  // ahead without knowing which file is meant.
  const unclearNote = describeUnclearFiles(run);
  if (unclearNote) return { assistantMessage: `${NOT_DONE}：\n${unclearNote}`, artifacts: [] };
  const missingNote = describeMissingFiles(run);
  // If a named file is missing, the cloud isn't asked, but the run goes on: a request for a
  // document still gets one, with the note about the missing file in the message.
  const cloudResult = missingNote === '' ? await askCloud(run) : null;
  if (cloudResult) return cloudResult;
  // Comes before the question about the workspace, so an instruction that matches both gets a
  // document. The task's type is enough, whatever the words say.
  if (task.instruction.type === 'generate_document' || wantsDocument(instruction))
    return generateDocument(run, missingNote);
  if (asksAboutWorkspace(instruction))
    return { assistantMessage: buildWorkspaceOverview(run), artifacts: [] };
  const assistantMessage = missingNote ? `${NOT_DONE}：\n${missingNote}` : buildNotDoneAnswer(run);
  return { assistantMessage, artifacts: [] };
}

/** Returns a question to the user if a file name could mean several files: the wrong file may be another client's. */
function describeUnclearFiles(run: HostRun): string {
  // While files aren't readable, no question is asked, because it would show their labels. The run
  // then goes on as if no name were unclear.
  if (!run.fileRelease.isReadable()) return '';
  return run.materials.unclear
    .map(
      (files) => `有几个同名的文件，请写明是哪一个：${files.map((file) => fileLabel(run, file)).join('、')}`,
    )
    .join('\n');
}

function describeMissingFiles(run: HostRun): string {
  const { materials, cloudAccess, workspace } = run;
  const { missing } = materials;
  if (missing.length === 0) return '';
  const names = run.fileRelease.isReadable()
    ? listNewestFiles(run, cloudAccess.ownerScope, workspace.id).map((file) => fileLabel(run, file))
    : [WITHHELD_NOTE];
  return `未在当前工作区找到：${missing.join('、')}；可用文件：${names.join('、') || '（无）'}`;
}

/**
 * Gets an answer from the cloud, and saves the documents that come with it. Returns null if there is no answer, or if a
 * document can't be saved.
 */
async function askCloud(run: HostRun): Promise<HostRunResult | null> {
  const { cloudAccess, task, materials, workspace, log } = run;
  // The progress report is inside `try` too, so if it fails, the run falls back to local work just
  // as after a failed request.
  try {
    await reportProgress(run, cloudAccess, task, '正在云端分析生成');
    const conversation = encodeURIComponent(task.conversationId);
    const cloudWorkspace = encodeURIComponent(task.conversationWorkspaceId);
    // The request id comes from the task's id alone, so a task that is run again sends the same
    // one: task `t7` gives `pc-task-t7` each time.
    const data = await cloudAccess.post(
      `/bank/agents/conversations/${conversation}/messages?conversation_workspace_id=${cloudWorkspace}`,
      {
        content: run.instruction,
        request_id: `pc-task-${task.taskId}`,
        answer_mode: 'strict',
        local_workspace_context: describeWorkspace(run, cloudAccess.ownerScope, workspace, materials.texts),
        ...selectedModelFields(task),
      },
      { timeoutMs: CHAT_TIMEOUT_MS },
    );
    // The user may have signed out during the wait. The error thrown here lands in `catch`, where
    // the same check throws again, so no document is written and no local answer is made.
    cloudAccess.ensureCurrent();
    const reply = isRecord(data) ? data : {};
    const answer = textOrEmpty(reply.answer).trim();
    const assistantMessageId = toText(reply.assistant_message_id).trim();
    // Both are needed. Text without an id is dropped in favour of a local result, because
    // `assistantMessageId` tells the caller that the cloud has saved the answer.
    if (answer === '' || assistantMessageId === '') return null;

    const artifacts = await writeProposedDocuments(run, answer, readProposedDocuments(reply.metadata));
    const names = artifacts.map(({ name }) => name);
    notifyDocumentsWritten(run, names);
    const writtenNote = names.length > 0 ? `\n\n已在本机生成文档：${names.join('、')}（请在PC查看）` : '';
    return { assistantMessage: answer + writtenNote, assistantMessageId, artifacts };
  } catch (error) {
    // These two calls are made for what they throw: if the user has changed, or `workspaceOf` no
    // longer accepts the task, the error leaves this method. Only otherwise is null returned,
    // which starts the local fallback.
    cloudAccess.ensureCurrent();
    workspaceOf(run, cloudAccess, task);
    log(`chat chain failed, fallback to local execution: ${errorText(error)}`);
    return null;
  }
}

/**
 * Leaves out keys without a value, so that no empty choice is sent: `{ agent_id: 'a1', model_code:
 * '' }` becomes `{ agent_id: 'a1' }`.
 */
function selectedModelFields({ conversationSelection }: LocalWorkspaceTask): object {
  const chosenKeys = ['agent_id', 'model_provider', 'model_code'].filter((key) => conversationSelection[key]);
  return Object.fromEntries(chosenKeys.map((key) => [key, conversationSelection[key]]));
}

async function writeProposedDocuments(
  run: HostRun,
  answer: string,
  documents: readonly ProposedDocument[],
): Promise<LocalResultArtifact[]> {
  const { cloudAccess, task } = run;
  if (documents.length > 0)
    await reportProgress(run, cloudAccess, task, `已收到生成结果（${answer.length} 字），准备写入本机`);
  const artifacts: LocalResultArtifact[] = [];
  for (const document of documents) {
    const artifact = await writeProposedDocument(run, cloudAccess, task, document);
    artifacts.push(artifact);
    const position = `${artifacts.length}/${documents.length}`;
    await reportProgress(run, cloudAccess, task, `产出文件已写入本机：${artifact.name}（${position}）`);
  }
  return artifacts;
}

/**
 * Takes the documents from the first of three fields that isn't null or undefined. An empty
 * `document_artifacts` list counts as present, so `artifacts` isn't looked at then. Metadata that
 * isn't a record gives no documents.
 */
function readProposedDocuments(metadata: unknown): ProposedDocument[] {
  if (!isRecord(metadata)) return [];
  const { document_artifacts, artifacts, document_artifact } = metadata;
  const singleDocument = document_artifact == null ? undefined : [document_artifact];
  return recordsIn(document_artifacts ?? artifacts ?? singleDocument)
    .map((artifact) => ({
      title: (textOrEmpty(artifact.title) || textOrEmpty(artifact.document_type)).trim(),
      markdown: (textOrEmpty(artifact.markdown) || textOrEmpty(artifact.draft)).trim(),
      documentType: textOrEmpty(artifact.document_type).trim(),
      archetype: textOrEmpty(artifact.archetype).trim(),
      documentModel: isRecord(artifact.document_model) ? artifact.document_model : null,
    }))
    .filter(({ markdown }) => markdown !== '')
    .slice(0, MAX_PROPOSED_DOCUMENTS);
}

async function generateDocument(run: HostRun, missingNote: string): Promise<HostRunResult> {
  const { cloudAccess, task, instruction, materials } = run;
  const artifact = await writeExcerptDocument(run, cloudAccess, task, instruction, materials.texts);
  notifyDocumentsWritten(run, [artifact.name]);
  await reportProgress(run, cloudAccess, task, `产出文件已写入本机：${artifact.name}（1/1）`);
  const sources = materials.texts.map(({ name }) => name).join('、');
  const lines = [
    '已在本机生成文档并保存到当前工作空间。',
    `产物：${artifact.name}`,
    sources && `已读取本机材料：${sources}`,
    missingNote,
    '完整文件保存在本机，请在PC端查看或编辑。',
  ];
  return { assistantMessage: lines.filter(Boolean).join('\n'), artifacts: [artifact] };
}

/** Tells the page about new documents. The page copies them to the cloud, so that the user can open them on the web. */
function notifyDocumentsWritten(
  { hooks, cloudAccess, task, workspace, log }: HostRun,
  names: readonly string[],
): void {
  const logFailure = (error: unknown) => log(`artifacts-written notify failed: ${errorText(error)}`);
  const notice = buildArtifactsWrittenPayload({
    workspace: {
      ...workspace,
      conversation_workspace_id: workspace.conversation_workspace_id || task.conversationWorkspaceId,
    },
    ownerScope: cloudAccess.ownerScope,
    names,
  });
  if (!notice) return;
  // `try` catches a hook that throws at once, and the promise's `catch` one that fails later.
  // `Promise.resolve` also accepts the undefined of a missing hook or a plain return value.
  // Nothing waits for the promise, so a slow hook doesn't delay the answer.
  try {
    Promise.resolve(hooks.onArtifactsWritten?.(notice)).catch(logFailure);
  } catch (error) {
    logFailure(error);
  }
}

function buildWorkspaceOverview(run: HostRun): string {
  // The whole overview is withheld, including the list of workspaces, and not only the names of
  // the files.
  if (!run.fileRelease.isReadable()) return WITHHELD_NOTE;
  const { workspace, store } = run;
  const { ownerScope } = run.cloudAccess;
  const userFiles = listFilesOf(run, ownerScope, workspace.id, 'my_file');
  const outputFiles = listFilesOf(run, ownerScope, workspace.id, 'output_file');
  // Numbering starts at 1 in each section, and an empty section vanishes together with its title.
  // Two files give a blank line, the title, `1. …` and `2. …`.
  const formatSection = (title: string, lines: readonly string[]) =>
    lines.length > 0 ? ['', title, ...lines.map((line, index) => `${index + 1}. ${line}`)] : [];
  const formatFileLine = (file: PublicFile) => fileLabel(run, file) + formatFileSize(file.size);
  const workspaces = listSharedWorkspaces(store, ownerScope).map(
    (one) => workspaceLabel(run, one) + (one.id === workspace.id ? '（当前）' : ''),
  );
  return [
    `当前工作空间为：${workspaceLabel(run, workspace)}（本地）。`,
    '',
    `工作区文件共 ${userFiles.length + outputFiles.length} 个。`,
    ...formatSection('我的文件：', userFiles.map(formatFileLine)),
    ...formatSection('产出文件：', outputFiles.map(formatFileLine)),
    ...(userFiles.length + outputFiles.length === 0 ? ['当前没有可见文件。'] : []),
    ...formatSection('你的工作空间：', workspaces),
  ].join('\n');
}

/**
 * Gives an empty string for a missing, negative or zero size and for text that isn't a number, so
 * the file's line then ends with its label. 1536 becomes `（1.5 KB）`, and the text `'2048'` becomes
 * `（2.0 KB）`.
 */
function formatFileSize(size: unknown): string {
  const bytes = Number(size);
  if (!Number.isFinite(bytes) || bytes <= 0) return '';
  if (bytes < 1024) return `（${Math.round(bytes)} B）`;
  const [value, unit] = bytes < 1024 * 1024 ? [bytes / 1024, 'KB'] : [bytes / 1024 / 1024, 'MB'];
  return `（${value.toFixed(1)} ${unit}）`;
}

/**
 * The last resort, when no other ending applies. Without materials, only the instruction and the
 * closing hint remain, since empty parts are filtered out.
 */
function buildNotDoneAnswer({ instruction, materials: { texts } }: HostRun): string {
  const names = texts
    .map(({ name, unreadable }) => name + (unreadable ? '（暂无法读取正文）' : ''))
    .join('、');
  const quotes = texts
    .filter(({ text }) => text !== '')
    .map(({ name, text }) => `【${name}】内容摘录：\n${cutText(text, MAX_QUOTE_LENGTH)}`);
  // The answer is sent to the cloud. If it quotes files, it must not say that their content stayed on this computer.
  const keptLocalNote = quotes.length === 0 ? '（内容未离开本机）' : '';
  return [
    `${NOT_DONE}：${instruction}`,
    names && `读取的本机材料：${names}${keptLocalNote}`,
    ...quotes,
    '提示：说“生成一份××文档/纪要/清单”会直接在本机产出文件。',
  ]
    .filter(Boolean)
    .join('\n\n');
}
