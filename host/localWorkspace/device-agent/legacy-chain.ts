// The agent's own road for a task that the page can't run: the cloud answers with a description of the workspace at
// hand; where that fails, the PC says what it can by itself.
import { cutText, isRecord, textForm, textOrEmpty } from '../../../src/services/dsh/text.ts';
import type { PublicFile, PublicWorkspace } from '../../../src/services/dsh/workspaceRecords.ts';
import type { WorkspaceNews } from '../../../src/services/dsh/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import { buildArtifactsWrittenPayload } from '../artifacts-written-notify.ts';
import type { Errand } from './errand.ts';
import { asksAboutWorkspace, wantsDocument } from './instruction.ts';
import {
  describeWorkspace,
  fileLabel,
  gatherMaterials,
  listAllFiles,
  listFilesOf,
  type Materials,
  WITHHELD,
  workspaceLabel,
} from './materials.ts';
import {
  isRootAvailable,
  type LocalWorkspaceTask,
  listOf,
  reportProgress,
  sharedWorkspaces,
  TaskFailure,
  type TaskSurroundings,
  workspaceOf,
} from './task.ts';
import {
  type LocalResultArtifact,
  type ProposedDocument,
  writeLocalDocument,
  writeProposedDocument,
} from './written-documents.ts';

/**
 * Five minutes, used for the one request that askCloud sends.
 */
const CHAT_TIMEOUT_MS = 300_000;
/**
 * Documents without text are dropped before this limit applies, so they take no place: of seven
 * proposals with two empty ones, five are written.
 */
const MAX_PROPOSED_DOCUMENTS = 5;
/**
 * Applies to each file separately, so an answer that quotes three files can carry three such
 * excerpts.
 */
const QUOTE_LENGTH = 400;
/** The user reads it on the web as the answer. */
const NOT_DONE = '未能执行指令';

/**
 * The hook is optional and its result is ignored; a failure in it is logged and doesn't change the
 * answer.
 */
export interface LegacyHooks {
  readonly onArtifactsWritten?: (notice: WorkspaceNews<'onArtifactsWritten'>) => unknown;
}

/**
 * By the time a result is returned, its artifacts have been written on the PC. Only askCloud fills
 * in the message id.
 */
export interface ChainResult {
  readonly assistantMessage: string;
  /** Where the cloud has stored the answer already. */
  readonly assistantMessageId?: string;
  readonly artifacts: readonly LocalResultArtifact[];
}

/**
 * Built once, after the materials are read. It extends TaskSurroundings, so helpers that expect
 * the surroundings can be given the chain itself.
 */
interface Chain extends TaskSurroundings {
  readonly hooks: LegacyHooks;
  readonly errand: Errand;
  readonly task: LocalWorkspaceTask;
  readonly workspace: PublicWorkspace;
  readonly instruction: string;
  readonly materials: Materials;
}

/**
 * The order of the branches decides the outcome. An unclear name ends the task before the cloud is
 * asked or a document is written. A missing name only skips the cloud: a document can still be
 * generated from what was read. The remaining branches answer with text alone.
 */
export async function runLegacyChain(
  around: TaskSurroundings,
  hooks: LegacyHooks,
  errand: Errand,
  task: LocalWorkspaceTask,
): Promise<ChainResult> {
  const workspace = workspaceOf(around, errand, task);
  // Checked before the materials are gathered, so that a task without its folder fails before any
  // file is read.
  if (!isRootAvailable(around.store, errand.ownerScope, workspace.id))
    throw new TaskFailure('failed_workspace_unavailable', '本机工作空间目录当前不可用，请在PC端重新选择目录');
  const instruction = textOrEmpty(task.instruction.text).trim();
  const materials = await gatherMaterials(around, errand, task, instruction);
  const chain: Chain = { ...around, hooks, errand, task, workspace, instruction, materials };
  const readyMessage = `本机材料就绪（${materials.texts.length} 个文件），提交云端分析`;
  await reportProgress(around, errand, task, readyMessage);

  const unclearNote = noteUnclear(chain);
  if (unclearNote) return { assistantMessage: `${NOT_DONE}：\n${unclearNote}`, artifacts: [] };
  const missingNote = noteMissing(chain);
  // Null stands both for a skipped request and for one without a usable reply, so the same local
  // branches follow in either case.
  const answered = missingNote === '' ? await askCloud(chain) : null;
  if (answered) return answered;
  // Must come before the question about the workspace, because a text can match both. 生成当前文件夹的文件清单
  // asks for a document (生成…清单), but also contains 当前 and 文件清单; here it yields a document, not a
  // list in the chat.
  if (task.instruction.type === 'generate_document' || wantsDocument(instruction))
    return generateDocument(chain, missingNote);
  if (asksAboutWorkspace(instruction)) return { assistantMessage: listWorkspace(chain), artifacts: [] };
  const assistantMessage = missingNote ? `${NOT_DONE}：\n${missingNote}` : echoInstruction(chain);
  return { assistantMessage, artifacts: [] };
}

/** Asks which is meant: another client's may have the same name. */
function noteUnclear(chain: Chain): string {
  // The note would reveal file names. Without permission to read, it stays empty and the chain
  // goes on.
  if (!chain.fileRelease.isReadable()) return '';
  return chain.materials.unclear
    .map(
      (files) =>
        `有几个同名的文件，请写明是哪一个：${files.map((file) => fileLabel(chain, file)).join('、')}`,
    )
    .join('\n');
}

/**
 * The missing names come from the user's own text, so they are repeated even if reading isn't
 * allowed. Only the names of the workspace's files are withheld.
 */
function noteMissing(chain: Chain): string {
  const { materials, errand, workspace } = chain;
  const { missing } = materials;
  if (missing.length === 0) return '';
  const names = chain.fileRelease.isReadable()
    ? listAllFiles(chain, errand.ownerScope, workspace.id).map((file) => fileLabel(chain, file))
    : [WITHHELD];
  return `未在当前工作区找到：${missing.join('、')}；可用文件：${names.join('、') || '（无）'}`;
}

/** Null when nothing came that could be used. */
async function askCloud(chain: Chain): Promise<ChainResult | null> {
  const { errand, task, materials, workspace, log } = chain;
  try {
    await reportProgress(chain, errand, task, '正在云端分析生成');
    const conversation = encodeURIComponent(task.conversationId);
    const cloudWorkspace = encodeURIComponent(task.conversationWorkspaceId);
    // The request id is derived from the task, so running the same task again sends the same id.
    const data = await errand.post(
      `/bank/agents/conversations/${conversation}/messages?conversation_workspace_id=${cloudWorkspace}`,
      {
        content: chain.instruction,
        request_id: `pc-task-${task.taskId}`,
        answer_mode: 'strict',
        local_workspace_context: describeWorkspace(chain, errand.ownerScope, workspace, materials.texts),
        ...selectedModel(task),
      },
      { timeoutMs: CHAT_TIMEOUT_MS },
    );
    // The reply may take minutes. This check must stay ahead of the writing, so that an errand
    // that is no longer current leaves no documents on the PC.
    errand.ensureCurrent();
    const reply = isRecord(data) ? data : {};
    const answer = textOrEmpty(reply.answer).trim();
    const assistantMessageId = textForm(reply.assistant_message_id).trim();
    // Both are required: without an id, the answer can't be tied to a stored message. Nothing has
    // been written yet, so the local branches start afresh.
    if (answer === '' || assistantMessageId === '') return null;

    const artifacts = await writeProposedDocuments(chain, answer, proposedDocuments(reply.metadata));
    const names = artifacts.map(({ name }) => name);
    announceWritten(chain, names);
    const written = names.length > 0 ? `\n\n已在本机生成文档：${names.join('、')}（请在PC查看）` : '';
    return { assistantMessage: answer + written, assistantMessageId, artifacts };
  } catch (error) {
    // The catch also receives what the check above throws. Checking again lets that error leave
    // the function; otherwise an outdated errand would go on to the local branches.
    errand.ensureCurrent();
    // Called only for what it may throw; the result isn't used.
    workspaceOf(chain, errand, task);
    log(`chat chain failed, fallback to local execution: ${errorText(error)}`);
    return null;
  }
}

/**
 * Keys with an empty value are left out of the request: with agent_id "a1" and an empty
 * model_code, only agent_id is sent.
 */
function selectedModel({ conversationSelection }: LocalWorkspaceTask): object {
  const chosen = ['agent_id', 'model_provider', 'model_code'].filter((key) => conversationSelection[key]);
  return Object.fromEntries(chosen.map((key) => [key, conversationSelection[key]]));
}

/**
 * Writes one document after the other, so the artifacts keep the order of the proposals. The
 * position is taken after the push: the second of three is reported as 2/3.
 */
async function writeProposedDocuments(
  chain: Chain,
  answer: string,
  proposed: readonly ProposedDocument[],
): Promise<LocalResultArtifact[]> {
  const { errand, task } = chain;
  if (proposed.length > 0)
    await reportProgress(chain, errand, task, `已收到生成结果（${answer.length} 字），准备写入本机`);
  const artifacts: LocalResultArtifact[] = [];
  for (const document of proposed) {
    const artifact = await writeProposedDocument(chain, errand, task, document);
    artifacts.push(artifact);
    const position = `${artifacts.length}/${proposed.length}`;
    await reportProgress(chain, errand, task, `产出文件已写入本机：${artifact.name}（${position}）`);
  }
  return artifacts;
}

/**
 * The first of the three fields that isn't null or undefined wins, even if it is an empty list. A
 * single document is wrapped in a list, so that the same steps handle it.
 */
function proposedDocuments(metadata: unknown): ProposedDocument[] {
  if (!isRecord(metadata)) return [];
  const { document_artifacts, artifacts, document_artifact } = metadata;
  const one = document_artifact == null ? undefined : [document_artifact];
  return listOf(document_artifacts ?? artifacts ?? one)
    .map((given) => ({
      title: (textOrEmpty(given.title) || textOrEmpty(given.document_type)).trim(),
      markdown: (textOrEmpty(given.markdown) || textOrEmpty(given.draft)).trim(),
      documentType: textOrEmpty(given.document_type).trim(),
      archetype: textOrEmpty(given.archetype).trim(),
      documentModel: isRecord(given.document_model) ? given.document_model : null,
    }))
    .filter(({ markdown }) => markdown !== '')
    .slice(0, MAX_PROPOSED_DOCUMENTS);
}

/**
 * The missing note becomes part of the answer, so that the user learns which named files the
 * document was made without.
 */
async function generateDocument(chain: Chain, missingNote: string): Promise<ChainResult> {
  const { errand, task, instruction, materials } = chain;
  const artifact = await writeLocalDocument(chain, errand, task, instruction, materials.texts);
  announceWritten(chain, [artifact.name]);
  await reportProgress(chain, errand, task, `产出文件已写入本机：${artifact.name}（1/1）`);
  const sources = materials.texts.map(({ name }) => name).join('、');
  // Lines without content, such as the sources when no file was read, are removed by the filter
  // below.
  const lines = [
    '已在本机生成文档并保存到当前工作空间。',
    `产物：${artifact.name}`,
    sources && `已读取本机材料：${sources}`,
    missingNote,
    '完整文件保存在本机，请在PC端查看或编辑。',
  ];
  return { assistantMessage: lines.filter(Boolean).join('\n'), artifacts: [artifact] };
}

/** The page synchronises the files of a shared workspace, so that they can be opened on the web, too. */
function announceWritten({ hooks, errand, task, workspace, log }: Chain, names: readonly string[]): void {
  const complain = (error: unknown) => log(`artifacts-written notify failed: ${errorText(error)}`);
  // The workspace's own cloud id takes precedence; the task's id fills in if it is empty.
  const notice = buildArtifactsWrittenPayload({
    workspace: {
      ...workspace,
      conversation_workspace_id: workspace.conversation_workspace_id || task.conversationWorkspaceId,
    },
    ownerScope: errand.ownerScope,
    names,
  });
  if (!notice) return;
  try {
    // Not awaited, so the answer doesn't wait for the hook. The catch here handles a rejected
    // promise, the outer one a hook that throws at once.
    Promise.resolve(hooks.onArtifactsWritten?.(notice)).catch(complain);
  } catch (error) {
    complain(error);
  }
}

function listWorkspace(chain: Chain): string {
  if (!chain.fileRelease.isReadable()) return WITHHELD;
  const { workspace, store } = chain;
  const { ownerScope } = chain.errand;
  const own = listFilesOf(chain, ownerScope, workspace.id, 'my_file');
  const made = listFilesOf(chain, ownerScope, workspace.id, 'output_file');
  // An empty section loses its title and blank line too. Numbering starts again at 1 in each
  // section.
  const section = (title: string, lines: readonly string[]) =>
    lines.length > 0 ? ['', title, ...lines.map((line, index) => `${index + 1}. ${line}`)] : [];
  const fileLine = (file: PublicFile) => fileLabel(chain, file) + formatFileSize(file.size);
  const workspaces = sharedWorkspaces(store, ownerScope).map(
    (one) => workspaceLabel(chain, one) + (one.id === workspace.id ? '（当前）' : ''),
  );
  return [
    `当前工作空间为：${workspaceLabel(chain, workspace)}（本地）。`,
    '',
    `工作区文件共 ${own.length + made.length} 个。`,
    ...section('我的文件：', own.map(fileLine)),
    ...section('产出文件：', made.map(fileLine)),
    ...(own.length + made.length === 0 ? ['当前没有可见文件。'] : []),
    ...section('你的工作空间：', workspaces),
  ].join('\n');
}

/**
 * Gives 512 as 512 B, 1536 as 1.5 KB and 5242880 as 5.0 MB. A size that is zero, negative or not a
 * number gives an empty text, so the file's name stands alone.
 */
function formatFileSize(size: unknown): string {
  const bytes = Number(size);
  if (!Number.isFinite(bytes) || bytes <= 0) return '';
  if (bytes < 1024) return `（${Math.round(bytes)} B）`;
  const [value, unit] = bytes < 1024 * 1024 ? [bytes / 1024, 'KB'] : [bytes / 1024 / 1024, 'MB'];
  return `（${value.toFixed(1)} ${unit}）`;
}

function echoInstruction({ instruction, materials: { texts } }: Chain): string {
  const names = texts
    .map(({ name, unreadable }) => name + (unreadable ? '（暂无法读取正文）' : ''))
    .join('、');
  // A file without text, such as an unreadable one, gets no excerpt but is still named above.
  const quotes = texts
    .filter(({ text }) => text !== '')
    .map(({ name, text }) => `【${name}】内容摘录：\n${cutText(text, QUOTE_LENGTH)}`);
  // What is quoted goes to the cloud with this answer.
  const stayed = quotes.length === 0 ? '（内容未离开本机）' : '';
  return [
    `${NOT_DONE}：${instruction}`,
    names && `读取的本机材料：${names}${stayed}`,
    ...quotes,
    '提示：说“生成一份××文档/纪要/清单”会直接在本机产出文件。',
  ]
    .filter(Boolean)
    .join('\n\n');
}
