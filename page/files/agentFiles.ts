// Files that the agent has made, which are listed below their answers. The user can open saved files, and save the
// others. He can also refuse unsaved files that aren't in the cloud. The host doesn't report those files, so the page
// asks for them whenever there may be new ones.
import type { ArtifactDecision, ArtifactDecisionOutcome } from '#shared/protocol/agentRequests.ts';
import { CLOUD_TASK_TURN_PREFIX } from '#shared/protocol/bridgeTables.ts';
import { type DshProjectedEventDto, eventsOfType, isTurnEnd } from '#shared/protocol/eventFields.ts';
import type { ArtifactRefDto } from '#shared/protocol/projectedEvents.ts';
import { desk, followDuring } from '../activeWorkspace.ts';
import { wordsForUnsavedFile } from '../common/errorTexts.ts';
import { notify, notifyFailure } from '../common/notices.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { ShownTurn } from '../conversation/question.ts';
import type { TurnProps } from '../conversation/turn.tsx';
import { askAgent } from '../host.ts';
import type { AgentNews } from '../pageEvents.ts';
import { hasLeftWorkspace } from '../workspace/workspaces.ts';
import type { CaseFiles } from './caseFiles.ts';
import { openFile } from './openDocument.ts';

/** A file that waits until the user saves or refuses it. */
export interface WaitingFile {
  readonly candidateId: string;
  readonly turnId: string;
  readonly displayName: string;
  readonly conversation: Conversation;
}

/** What the user can do if another file already has the name. */
export interface NameConflict {
  readonly suggestedName: string;
  /** The decision that replaces the other file. Missing if that isn't possible. */
  readonly replaceDecision?: FileDecision;
}

type FileDecision = Omit<ArtifactDecision, 'candidateId'>;

/** Messages for the user if a file from the cloud couldn't be saved, by the outcome of the request. */
const CLOUD_FILE_REFUSALS: Readonly<Record<string, string>> = {
  'task-not-found': '云端已经没有这份文件',
  'artifact-not-found': '云端已经没有这份文件',
  'empty-answer': '这份文件是空的',
  'unsupported-type': '不支持这种格式的文件',
  pending: wordsForUnsavedFile('workspace-unavailable'),
};

const CLOUD_URI = /^cloud-artifact:\/\/([^/]+)\/(.+)$/;
const SAVED_URI = /^artifact:\/\/local\/[^/]+\/([^/]+)$/;
/** How long to wait for more events before asking for waiting files. The host often saves several files in a row. */
const READ_DELAY_MS = 300;

const timerByConversation = new Map<string, number>();
/** The turns of files that were fetched from the cloud, by file id. Needed until the host reports the file. */
const turnByFetchedFile = new Map<string, string | undefined>();

/** Returns the turn's files that wait for the user. During the answer, there are none: the host may still save them. */
export function waitingFilesOf({ turn, conversation }: TurnProps): readonly WaitingFile[] {
  const { turnId, view, agentFiles = [] } = turn;
  if (view?.status === 'streaming') return [];
  const isSaved = ({ candidateId }: WaitingFile) =>
    agentFiles.some(({ artifactId }) => artifactId === candidateId);
  return conversation.waitingFiles.value.filter((file) => file.turnId === turnId && !isSaved(file));
}

export function handleFileEvents({ conversation, news }: AgentNews): void {
  if (news.kind !== 'events') return;
  for (const { artifact } of eventsOfType(news.events, 'artifact.created'))
    addAgentFile(conversation, artifact);
  const mayHaveMadeFiles = (event: DshProjectedEventDto) =>
    event.type === 'tool.completed' || event.type === 'artifact.created' || isTurnEnd(event);
  if (news.events.some(mayHaveMadeFiles)) loadWaitingFilesSoon(conversation);
}

/** Adds a file to its turn. The host's event doesn't say which turn that is. */
function addAgentFile(conversation: Conversation, file: ArtifactRefDto): void {
  const cloudTask = CLOUD_URI.exec(file.uri)?.[1];
  const waitingFile = conversation.waitingFiles.value.find(
    ({ candidateId }) => candidateId === file.artifactId,
  );
  const turnId = cloudTask
    ? conversation.turnOfTask(cloudTask)
    : (waitingFile?.turnId ?? turnByFetchedFile.get(savedFileIdOf(file)));
  turnByFetchedFile.delete(savedFileIdOf(file));
  if (cloudTask) conversation.markTaskWithResult(cloudTask);
  conversation.addAgentFile({ ...file, displayName: file.displayName ?? '' }, turnId);
}

/** Asks for the waiting files after a short pause. Does nothing if no workspace is open: files couldn't be saved. */
export function loadWaitingFilesSoon(conversation: Conversation): void {
  const { id } = conversation;
  if (id === null || !desk.value.files) return;
  clearTimeout(timerByConversation.get(id));
  timerByConversation.set(
    id,
    setTimeout(() => loadWaitingFiles(conversation).catch(notifyFailure), READ_DELAY_MS),
  );
}

async function loadWaitingFiles(conversation: Conversation, decidedId?: string): Promise<void> {
  const { id, waitingFiles } = conversation;
  timerByConversation.delete(id!);
  const { candidates } = await askAgent('artifacts', { op: 'list-candidates', sessionId: id! });
  // Files from the cloud are left out. Until they are saved, the page shows them as files in the cloud.
  const localCandidates = candidates.filter(({ turnId }) => !turnId.startsWith(CLOUD_TASK_TURN_PREFIX));
  /** Files that the host no longer offers stay in the list. If the user tries to save them, he learns why he can't. */
  const isNoLongerOffered = ({ candidateId, displayName, turnId }: WaitingFile) =>
    candidateId !== decidedId &&
    !localCandidates.some(
      (file) =>
        file.candidateId === candidateId || (file.displayName === displayName && file.turnId === turnId),
    );
  waitingFiles.value = [
    ...waitingFiles.value.filter(isNoLongerOffered),
    ...localCandidates.map((file) => ({ ...file, conversation })),
  ];
  await desk.value.files?.refresh();
}

/** Saves a file. Returns null if it is saved, or what the user can do if another file has the same name. */
export async function saveFile(
  file: WaitingFile,
  choice: FileDecision = { decision: 'create' },
): Promise<NameConflict | null> {
  const displayName = choice.displayName ?? file.displayName;
  // Read this now: the user may open another case meanwhile, and that case may also have a file with this name.
  const { files } = desk.value;
  // The user may have renamed the other file to keep it. The host would replace it all the same, so check first.
  if (
    choice.overwriteFileId &&
    (await buildReplaceDecision(files, displayName))?.overwriteFileId !== choice.overwriteFileId
  )
    throw new Error(wordsForUnsavedFile('version-mismatch'));
  const result = await sendDecision(file, choice);
  if (result.outcome !== 'name-conflict') return null;
  const replaceDecision = await buildReplaceDecision(files, displayName).catch(() => undefined);
  return { suggestedName: result.suggestedName, replaceDecision };
}

/** Returns the decision that replaces the file with this name. The list may be out of date, so the file is read. */
async function buildReplaceDecision(
  files: CaseFiles | null,
  displayName: string,
): Promise<FileDecision | undefined> {
  await files?.refresh();
  const listedFile = files?.listed.value.find(({ relative_path }) => relative_path === displayName);
  if (!listedFile) return undefined;
  const { version } = await files!.read(listedFile.id);
  return {
    decision: 'overwrite',
    displayName,
    overwriteFileId: listedFile.id,
    overwriteContentVersion: version,
  };
}

export const refuseFile = (file: WaitingFile) => sendDecision(file, { decision: 'reject' });

async function sendDecision(
  { candidateId, conversation }: WaitingFile,
  choice: FileDecision,
): Promise<ArtifactDecisionOutcome> {
  const { result } = await askAgent('artifacts', { op: 'decide', candidateId, ...choice });
  if (result.outcome === 'name-conflict') return result;
  await loadWaitingFiles(conversation, candidateId);
  // If the user refuses a file that no longer exists, that isn't an error.
  const isGone = choice.decision === 'reject' && ['expired', 'not-found'].includes(result.outcome);
  if (result.outcome !== 'created' && result.outcome !== 'rejected' && !isGone)
    throw new Error(wordsForUnsavedFile(result.outcome, 'reason' in result ? result.reason : undefined));
  return result;
}

export const isInCloud = ({ uri }: ArtifactRefDto): boolean => CLOUD_URI.test(uri);
const savedFileIdOf = ({ uri }: ArtifactRefDto): string => SAVED_URI.exec(uri)?.[1] ?? '';

export const fetchFromCloud = (
  conversation: Conversation,
  turn: ShownTurn,
  file: ArtifactRefDto,
): Promise<void> => followDuring(conversation, fetchFile(conversation, turn, file));

/** Saves a file from the cloud in the workspace, and lists it below its answer. */
async function fetchFile(
  conversation: Conversation,
  { turnId }: ShownTurn,
  file: ArtifactRefDto,
): Promise<void> {
  // If no question was asked in this conversation since the application started, the host doesn't know its case. The
  // file would then be saved in the open case, which may already be another one.
  if (hasLeftWorkspace(desk.value.conversations.workspaceId))
    throw new Error('刚才切换了工作空间，文件没有保存。它留在原来工作空间的回答下面');
  const [, taskId = '', artifactId = ''] = CLOUD_URI.exec(file.uri) ?? [];
  if (conversation.id === null) return;
  const request = { op: 'stage-cloud-artifact', sessionId: conversation.id, taskId, artifactId } as const;
  const ownTurnId = turnId ?? undefined;
  conversation.addCloudTask(taskId, ownTurnId);
  const { result } = await askAgent('artifacts', request);
  if (result.outcome !== 'created')
    throw new Error(CLOUD_FILE_REFUSALS[result.outcome] ?? '没能取回这份文件，请稍后再试');
  moveFileToTurn(conversation, ownTurnId, result.fileId);
  loadWaitingFilesSoon(conversation);
  await conversation.removeAgentFile(file);
}

/**
 * Assigns a fetched file to its turn. Usually, the host has already reported the file, and the page has assigned it to
 * the newest turn.
 */
function moveFileToTurn(conversation: Conversation, turnId: string | undefined, fileId: string): void {
  const files = conversation.turns.flatMap(({ agentFiles = [] }) => agentFiles);
  const savedFile = files.find((file) => savedFileIdOf(file) === fileId);
  if (savedFile) {
    void conversation.removeAgentFile(savedFile);
    conversation.addAgentFile(savedFile, turnId);
  } else turnByFetchedFile.set(fileId, turnId);
}

export async function openSavedFile(saved: ArtifactRefDto): Promise<void> {
  const fileId = savedFileIdOf(saved);
  const findFile = () => desk.value.files?.listed.value.find(({ id }) => id === fileId);
  if (!findFile()) await desk.value.files?.refresh();
  const file = findFile();
  if (file) await openFile(file);
  else notify('文件已不在这个工作空间');
}
