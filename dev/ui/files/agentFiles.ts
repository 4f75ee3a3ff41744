// The files that the agent has made. Those that are saved stand under their answers; the others wait there for the
// user's word, also where the host has given one up since: who wants it is told so. As nothing tells of these, they are
// asked for when one may have come.
import type {
  ArtifactDecision,
  ArtifactDecisionOutcome,
} from '../../../src/services/dsh/protocol/agentRequests.ts';
import { CLOUD_TASK_TURN_PREFIX } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import {
  type DshProjectedEventDto,
  eventsOfType,
  isTurnEnd,
} from '../../../src/services/dsh/protocol/eventFields.ts';
import type { ArtifactRefDto } from '../../../src/services/dsh/protocol/projectedEvents.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { ShownTurn } from '../conversation/question.ts';
import type { TurnProps } from '../conversation/turn.tsx';
import { desk, followDuring } from '../desk.ts';
import { wordsForUnsavedFile } from '../failures.ts';
import { askAgent } from '../host.ts';
import { notify, notifyFailure } from '../notices.ts';
import type { AgentNews } from '../occasions.ts';
import { hasLeftWorkspace } from '../workspace/workspaces.ts';
import type { CaseFiles } from './caseFiles.ts';
import { openFile } from './openDocument.ts';

/** What the page reads of the host's record, and where it stands. */
export interface WaitingFile {
  readonly candidateId: string;
  readonly turnId: string;
  readonly displayName: string;
  readonly conversation: Conversation;
}

/** A name that another file has. */
export interface TakenName {
  readonly suggestedName: string;
  /** Missing where that file can't be replaced from here. */
  readonly replacing?: FileDecision;
}

type FileDecision = Omit<ArtifactDecision, 'candidateId'>;

/** What the host answers where a file isn't saved, which then stays in the cloud: what waits here is gone after a while. */
const CLOUD_FILE_REFUSALS: Readonly<Record<string, string>> = {
  'task-not-found': '云端已经没有这份文件',
  'artifact-not-found': '云端已经没有这份文件',
  'empty-answer': '这份文件是空的',
  'unsupported-type': '不支持这种格式的文件',
  pending: wordsForUnsavedFile('workspace-unavailable'),
};

const CLOUD_URI = /^cloud-artifact:\/\/([^/]+)\/(.+)$/;
const SAVED_URI = /^artifact:\/\/local\/[^/]+\/([^/]+)$/;
/** The host saves most files by itself, one after the other. */
const READ_DELAY_MS = 300;

const readTimers = new Map<string, number>();
/** The turns of files that were fetched from the cloud, by the files' ids, until the page has heard of these. */
const turnByFetchedFile = new Map<string, string | undefined>();

/** Once the answer is written: until then the host saves what it can. */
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
  if (news.events.some(mayHaveMadeFiles)) readWaitingFilesSoon(conversation);
}

/** One that has waited for the user stays with its turn. */
function addAgentFile(conversation: Conversation, file: ArtifactRefDto): void {
  const cloudTask = CLOUD_URI.exec(file.uri)?.[1];
  const waitingFile = conversation.waitingFiles.value.find(
    ({ candidateId }) => candidateId === file.artifactId,
  );
  const turnId = cloudTask
    ? conversation.turnOfTask(cloudTask)
    : (waitingFile?.turnId ?? turnByFetchedFile.get(savedFileIdOf(file)));
  turnByFetchedFile.delete(savedFileIdOf(file));
  conversation.addFile({ ...file, displayName: file.displayName ?? '' }, turnId);
}

/** Once it has become quiet. Without a workspace there is no place for any. */
export function readWaitingFilesSoon(conversation: Conversation): void {
  const { id } = conversation;
  if (id === null || !desk.value.files) return;
  clearTimeout(readTimers.get(id));
  readTimers.set(
    id,
    setTimeout(() => readWaitingFiles(conversation).catch(notifyFailure), READ_DELAY_MS),
  );
}

async function readWaitingFiles(conversation: Conversation, decidedId?: string): Promise<void> {
  const { id, waitingFiles } = conversation;
  readTimers.delete(id!);
  const { candidates } = await askAgent('artifacts', { op: 'list-candidates', sessionId: id! });
  // What was fetched from the cloud is offered as lying there until it is saved.
  const localCandidates = candidates.filter(({ turnId }) => !turnId.startsWith(CLOUD_TASK_TURN_PREFIX));
  const isGivenUp = ({ candidateId, displayName, turnId }: WaitingFile) =>
    candidateId !== decidedId &&
    !localCandidates.some(
      (file) =>
        file.candidateId === candidateId || (file.displayName === displayName && file.turnId === turnId),
    );
  waitingFiles.value = [
    ...waitingFiles.value.filter(isGivenUp),
    ...localCandidates.map((file) => ({ ...file, conversation })),
  ];
  await desk.value.files?.refresh();
}

/** Gives what stands in the way where that is a name; the user can choose then. */
export async function saveFile(
  file: WaitingFile,
  choice: FileDecision = { decision: 'create' },
): Promise<TakenName | null> {
  const displayName = choice.displayName ?? file.displayName;
  // The user may open another case meanwhile, which may have a file of that name, too.
  const { files } = desk.value;
  // The host would also replace one that was renamed to be kept.
  if (
    choice.overwriteFileId &&
    (await findFileToReplace(files, displayName))?.overwriteFileId !== choice.overwriteFileId
  )
    throw new Error(wordsForUnsavedFile('version-mismatch'));
  const result = await sendDecision(file, choice);
  if (result.outcome !== 'name-conflict') return null;
  const replacing = await findFileToReplace(files, displayName).catch(() => undefined);
  return { suggestedName: result.suggestedName, replacing };
}

/** As it is on the disk: the list may not tell yet what another program has done to it. */
async function findFileToReplace(
  files: CaseFiles | null,
  displayName: string,
): Promise<FileDecision | undefined> {
  await files?.refresh();
  const listed = files?.listed.value.find(({ relative_path }) => relative_path === displayName);
  if (!listed) return undefined;
  const { version } = await files!.read(listed.id);
  return { decision: 'overwrite', displayName, overwriteFileId: listed.id, overwriteContentVersion: version };
}

export const refuseFile = (file: WaitingFile) => sendDecision(file, { decision: 'reject' });

async function sendDecision(
  { candidateId, conversation }: WaitingFile,
  choice: FileDecision,
): Promise<ArtifactDecisionOutcome> {
  const { result } = await askAgent('artifacts', { op: 'decide', candidateId, ...choice });
  if (result.outcome === 'name-conflict') return result;
  await readWaitingFiles(conversation, candidateId);
  // Nobody misses one that he doesn't want.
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

/** Settles once the file stands under its answer and is kept there. */
async function fetchFile(
  conversation: Conversation,
  { turnId }: ShownTurn,
  file: ArtifactRefDto,
): Promise<void> {
  // Of a conversation in which nothing was asked since its start, the host doesn't know the case: it takes the open one.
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
  moveToTurn(conversation, ownTurnId, result.fileId);
  readWaitingFilesSoon(conversation);
  await conversation.removeFile(file);
}

/** The news of the file mostly comes first, and has put it under the newest answer. */
function moveToTurn(conversation: Conversation, turnId: string | undefined, fileId: string): void {
  const files = conversation.turns.flatMap(({ agentFiles = [] }) => agentFiles);
  const saved = files.find((file) => savedFileIdOf(file) === fileId);
  if (saved) {
    void conversation.removeFile(saved);
    conversation.addFile(saved, turnId);
  } else turnByFetchedFile.set(fileId, turnId);
}

/** Beside the conversation. */
export async function openSavedFile(saved: ArtifactRefDto): Promise<void> {
  const fileId = savedFileIdOf(saved);
  const find = () => desk.value.files?.listed.value.find(({ id }) => id === fileId);
  if (!find()) await desk.value.files?.refresh();
  const file = find();
  if (file) await openFile(file);
  else notify('文件已不在这个工作空间');
}
