// Fetches a file that a cloud task has made, and saves it in the user's workspace.
import path from 'node:path';
import type { CloudArtifactRequest, CloudArtifactResult } from '#shared/protocol/agentRequests.ts';
import { pause } from '../../../common/clock.ts';
import {
  type ArtifactLedger,
  type ArtifactRecord,
  buildCloudArtifactStagePlan,
  type CloudArtifactStageKeys,
  cloudArtifactStageKeys,
  cloudArtifactTextStagingPath,
  downloadCloudArtifactToSandbox,
  ensureEnding,
  isCloudArtifactTextualType,
  type PresentedArtifactFile,
  realCloudArtifactStagingIo,
  removeSandboxFile,
  writeCloudArtifactStagingAtomic,
} from '../../artifactCommit/index.ts';
import type { DelegatedTaskOutcome } from '../../tools/toolServices.ts';
import { type Bridge, workspaceOf } from '../bridge.ts';
import { type ArtifactService, currentArtifactOwnerScope, sandboxRootOf } from './artifactService.ts';
import { autoCommitOneCandidate, type SaveTarget } from './automaticSave.ts';
import { loadCloudAgent } from './cloudAgent.ts';

const POLL_MS = 500;

/** A file that has been written to the sandbox and can now be saved in the workspace. */
type StagedFile = Required<Omit<PresentedArtifactFile, 'presentedFileIndex'>>;

export async function stageCloudArtifact(
  bridge: Bridge,
  service: ArtifactService,
  ownerScope: string,
  request: CloudArtifactRequest,
): Promise<CloudArtifactResult> {
  const { sessionId, taskId, artifactId } = request;
  const { logger } = bridge;
  const target = { ownerScope, workspaceId: workspaceOf(bridge, sessionId, service.context) };
  if (loadCloudAgent(bridge) === null || !sandboxRootOf(bridge)) return { outcome: 'unavailable' };
  // True if another user has signed in: he must not get the file or be asked about it.
  const hasUserChanged = () => currentArtifactOwnerScope(service.context) !== ownerScope;
  const task = await waitForTaskOutcome(bridge, request);
  if (task === null || hasUserChanged()) return { outcome: 'failed' };
  const loggedTask = `task=${taskId.slice(0, 12)}…`;
  if (task === 'not-found') {
    logger.warn(`cloud artifact stage miss: task-not-found session=${sessionId.slice(0, 8)}… ${loggedTask}`);
    return { outcome: 'task-not-found' };
  }
  const artifactIndex = task.artifacts.findIndex((artifact) => artifact.artifactId === artifactId);
  if (artifactIndex === -1) {
    const detail = `${loggedTask} artifact=${artifactId.slice(0, 16)}… count=${task.artifacts.length}`;
    logger.warn(`cloud artifact stage miss: artifact-not-found ${detail}`);
    return { outcome: 'artifact-not-found' };
  }
  const event = { ownerScope, sessionId, ...cloudArtifactStageKeys({ taskId, artifactIndex }) };
  let { row, presentedEventSeq } = findStagingAttempt(service, event);
  if (!row) {
    const stagedFile = isCloudArtifactTextualType(task.artifacts[artifactIndex].artifactType)
      ? stageText(bridge, request, task, artifactIndex)
      : await stageDownload(bridge, request, task.artifacts[artifactIndex].title);
    if ('outcome' in stagedFile) return stagedFile;
    const files = [{ ...stagedFile, presentedFileIndex: event.presentedFileIndex }];
    if (!hasUserChanged()) {
      service.registry.notePresented({ ...event, presentedEventSeq, files, workspaceId: target.workspaceId });
      ({ row } = findStagingAttempt(service, event));
    }
    const sandboxRoot = sandboxRootOf(bridge);
    if (row?.status !== 'proposed') removeSandboxFile(sandboxRoot, path.join(sandboxRoot, stagedFile.path));
  }
  if (row?.status === 'created') return buildCreatedResult(row);
  return row?.status === 'proposed'
    ? saveCandidate(bridge, service, target, row.candidate_id)
    : { outcome: 'failed' };
}

type StageEvent = Parameters<ArtifactLedger['findArtifactCandidatesForEvent']>[0] &
  Pick<CloudArtifactStageKeys, 'presentedFileIndex'>;

/**
 * Finds the ledger's record of the last attempt to fetch the file. If there was no attempt, or if it expired or failed,
 * `row` is undefined, and the file can be fetched with the number `presentedEventSeq`.
 */
function findStagingAttempt({ registry, ledger }: ArtifactService, event: StageEvent) {
  // This call marks files that have waited too long as expired.
  registry.listCandidates(event.ownerScope, event.sessionId);
  for (let { presentedEventSeq } = event; ; presentedEventSeq += 1) {
    const row = ledger
      .findArtifactCandidatesForEvent({ ...event, presentedEventSeq })
      .find((one) => one.presented_file_index === event.presentedFileIndex);
    if (row?.status !== 'expired' && row?.status !== 'failed') return { row, presentedEventSeq };
  }
}

/** Saves one file at a time. If two files with the same name were saved at once, both could get the same new name. */
async function saveCandidate(
  bridge: Bridge,
  service: ArtifactService,
  target: SaveTarget,
  candidateId: string,
): Promise<CloudArtifactResult> {
  const currentSave = service.lastCloudSave.then(() =>
    autoCommitOneCandidate(bridge, service, target, candidateId),
  );
  service.lastCloudSave = currentSave.catch(() => {});
  const outcome = await currentSave;
  const { ownerScope } = target;
  const row = service.ledger.getArtifactCandidateRecord({ ownerScope, candidateId });
  // Another page may have saved the file in the meantime.
  if (outcome === 'created' || row?.status === 'created') return buildCreatedResult(row);
  return { outcome: outcome === 'deferred' ? 'pending' : 'failed' };
}

function buildCreatedResult(row: ArtifactRecord | null): CloudArtifactResult {
  return {
    outcome: 'created',
    displayName: row?.display_name ?? '',
    fileId: row?.file_id ?? '',
    contentVersion: row?.content_version ?? '',
  };
}

/**
 * Returns the task's result. Waits for it if the task is still running, and asks the cloud if the host doesn't have the
 * complete result. Returns null if the result isn't available now.
 */
async function waitForTaskOutcome(
  bridge: Bridge,
  { sessionId, taskId, artifactId }: CloudArtifactRequest,
): Promise<DelegatedTaskOutcome | 'not-found' | null> {
  const { deps, clock } = bridge;
  const { cloudArtifactActiveFactWaitMs = 120_000 } = deps;
  const deadline = clock.now() + Math.max(0, cloudArtifactActiveFactWaitMs);
  for (;;) {
    const cloudAgent = loadCloudAgent(bridge);
    const task = cloudAgent?.findTaskOutcome(sessionId, taskId);
    if (task && !task.isPreview) return task;
    if (!cloudAgent?.activeTaskCount(sessionId, taskId))
      return cloudAgent?.readTaskOutcome(taskId, artifactId) ?? null;
    if (clock.now() >= deadline) return null;
    await pause(POLL_MS, clock);
  }
}

/** Writes a text file to the sandbox. It needn't be downloaded, because its text is the task's answer. */
function stageText(
  bridge: Bridge,
  { taskId, artifactId }: CloudArtifactRequest,
  { answerText, artifacts }: DelegatedTaskOutcome,
  artifactIndex: number,
): StagedFile | CloudArtifactResult {
  const { title, artifactType } = artifacts[artifactIndex];
  const plan = buildCloudArtifactStagePlan({ artifactId, title, artifactType, answerText });
  if (!plan.ok) return { outcome: plan.code === 'empty-content' ? 'empty-answer' : 'unsupported-type' };
  const { writeSandboxFile = writeAtomically } = bridge.deps;
  const relativePath = cloudArtifactTextStagingPath(taskId, artifactId);
  if (!writeSandboxFile(sandboxRootOf(bridge), relativePath, Buffer.from(plan.content))) {
    bridge.logger.warn('cloud artifact stage write failed (sandbox unavailable)');
    return { outcome: 'unavailable' };
  }
  return { path: relativePath, description: plan.description, displayName: plan.fileName };
}

function writeAtomically(sandboxRoot: string, relativePath: string, bytes: Uint8Array): boolean {
  return writeCloudArtifactStagingAtomic(realCloudArtifactStagingIo, sandboxRoot, relativePath, bytes).ok;
}

async function stageDownload(
  bridge: Bridge,
  { taskId, artifactId }: CloudArtifactRequest,
  title: string,
): Promise<StagedFile | CloudArtifactResult> {
  const { deps, logger } = bridge;
  const { cloudAgentConfig, cloudArtifactBinaryDownload: download = downloadCloudArtifactToSandbox } = deps;
  const voktToken = cloudAgentConfig?.voktTokenProvider();
  if (!cloudAgentConfig?.baseUrl || !voktToken) {
    logger.warn('cloud artifact binary download unavailable: cloud agent config missing');
    return { outcome: 'unavailable' };
  }
  const result = await download(
    { voktToken, taskId, artifactId, sandboxRoot: sandboxRootOf(bridge) },
    { baseUrl: cloudAgentConfig.baseUrl, logger },
  );
  if (!result.ok) {
    logger.warn(`cloud artifact binary download failed: kind=${result.kind}`);
    const isGone = result.kind === 'not-found' || result.kind === 'gone';
    return { outcome: isGone ? 'artifact-not-found' : 'failed' };
  }
  const { relativePath, fileName } = result.staged;
  const name = title.replace(/[\\/:*?"<>|\r\n]/g, '').trim();
  const extension = /\.[A-Za-z0-9]+$/.exec(fileName)?.[0] ?? '';
  return {
    path: relativePath,
    description: 'Hollarvine 云端委托产物（云端原件二进制）',
    displayName: name && extension ? ensureEnding(name, extension) : fileName,
  };
}
