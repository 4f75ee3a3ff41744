// Reads the files that a task needs, and describes the workspace for the cloud.
import path from 'node:path';
import { cutText, toText } from '#shared/simpleValues.ts';
import { cloudFileNameOf } from '#shared/workspaceCopies.ts';
import {
  type PublicFile,
  type PublicWorkspace,
  USER_FILE_AREAS,
  type UserFileArea,
} from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { isStoreError } from '../store/errors.ts';
import { MAX_LISTED_FILES } from '../store/listings.ts';
import type { CloudAccess } from './cloudAccess.ts';
import { createNameMatcher, findNamedFiles } from './instruction.ts';
import { type LocalWorkspaceTask, listSharedWorkspaces, reportProgress, type TaskContext } from './task.ts';

const MAX_FILE_TEXT_LENGTH = 65_536;
const MAX_READ_CHUNK = 16_384;
/** At most this many of the user's own files are listed for the cloud, and as many output files. */
const MAX_DESCRIBED_FILES = 100;
/** Sent to the cloud instead of file names and texts, if the user doesn't let the assistant read his files. */
export const WITHHELD_NOTE = '（电脑上没有勾选“可读文件”，这里的文件没有发给助手）';
export const MAX_EXCERPT_LENGTH = 4_000;

/** A file's name and text as they may be sent to the cloud: phone numbers and other personal data are masked. */
export interface ContextFileText {
  readonly fileId: string;
  readonly name: string;
  readonly text: string;
  readonly truncated: boolean;
  readonly unreadable: boolean;
}

export interface Materials {
  readonly texts: ContextFileText[];
  /** Files that the instruction names and the workspace doesn't have. */
  readonly missing: readonly string[];
  /** Each group holds the files that one name in the instruction could mean. None of these files was read. */
  readonly unclear: readonly (readonly PublicFile[])[];
}

export async function gatherMaterials(
  context: TaskContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  instruction: string,
): Promise<Materials> {
  const filesByArea = USER_FILE_AREAS.map((area) =>
    listFilesOf(context, cloudAccess.ownerScope, task.localWorkspaceId, area, MAX_LISTED_FILES),
  );
  const listedFiles = filesByArea.flat();
  // If a list is full, the workspace may have more files.
  const isAllListed = filesByArea.every((files) => files.length < MAX_LISTED_FILES);
  const requiredFiles = task.requiredFileRefs.filter(({ purpose }) => purpose === 'read_context');
  const texts: ContextFileText[] = [];
  for (const [index, { local_file_id: givenId }] of requiredFiles.entries()) {
    const fileId = toText(givenId);
    const listedFile = listedFiles.find(({ id }) => id === fileId);
    const file = readText(
      context,
      cloudAccess,
      task,
      fileId,
      listedFile ? cloudFileNameOf(listedFile.relative_path) : fileId,
    );
    texts.push(file);
    await reportProgress(
      context,
      cloudAccess,
      task,
      `正在读取本机材料：${file.name}（${index + 1}/${requiredFiles.length}）`,
    );
  }

  // If an attached file and an older file have the same name, the instruction means the attached file.
  const attachedFiles = task.serverFileRefs.map(({ fileName }) => ({
    relative_path: path.basename(fileName),
  }));
  const isWorkspaceFile = (file: object): file is PublicFile => 'id' in file;
  const unlistedFiles = isAllListed ? [] : await findUnlistedFiles(context, cloudAccess, task, instruction);
  const mentionedFiles = findNamedFiles(instruction, [...listedFiles, ...unlistedFiles, ...attachedFiles]);
  for (const { id, relative_path } of mentionedFiles.found.filter(isWorkspaceFile)) {
    if (!texts.some(({ fileId }) => fileId === id))
      texts.push(readText(context, cloudAccess, task, id, cloudFileNameOf(relative_path)));
  }
  return {
    texts,
    missing: listedFiles.length > 0 && isAllListed ? mentionedFiles.missing : [],
    // If one file of a group came with the task, the instruction means that file, and nothing is unclear.
    unclear: mentionedFiles.unclear
      .map((files) => files.filter(isWorkspaceFile))
      .filter((files) => !files.some(({ id }) => texts.some(({ fileId }) => fileId === id))),
  };
}

/** Finds files whose whole name is in the instruction. The lists of a large workspace don't contain all files. */
async function findUnlistedFiles(
  { store }: TaskContext,
  { ownerScope, ensureCurrent }: CloudAccess,
  { localWorkspaceId: workspaceId }: LocalWorkspaceTask,
  instruction: string,
): Promise<PublicFile[]> {
  const isWanted = createNameMatcher(instruction);
  const found = await store.findFilesByName({ ownerScope, workspaceId, isWanted, limit: MAX_LISTED_FILES });
  ensureCurrent();
  return found;
}

function readText(
  { store, fileRelease, log }: TaskContext,
  { ownerScope }: CloudAccess,
  { localWorkspaceId: workspaceId }: LocalWorkspaceTask,
  fileId: string,
  knownName: string,
): ContextFileText {
  const unreadFile = { fileId, name: fileRelease.mask(knownName), truncated: false };
  // The name may tell who the client is, so it is withheld too.
  if (!fileRelease.isReadable()) return { ...unreadFile, name: WITHHELD_NOTE, text: '', unreadable: false };
  try {
    let text = '';
    let name = fileId;
    for (;;) {
      const page = store.readDocumentById({
        ownerScope,
        workspaceId,
        fileId,
        offset: text.length,
        length: MAX_READ_CHUNK,
      });
      if (text === '') name = cloudFileNameOf(page.relative_path) || fileId;
      text += page.content;
      if (!page.has_more || page.content === '' || text.length >= MAX_FILE_TEXT_LENGTH) break;
    }
    const truncated = text.length >= MAX_FILE_TEXT_LENGTH;
    return {
      fileId,
      name: fileRelease.mask(name),
      text: cutText(fileRelease.mask(text), MAX_FILE_TEXT_LENGTH),
      truncated,
      unreadable: false,
    };
  } catch (error) {
    log(`local file context read failed: ${fileId}: ${errorText(error)}`);
    return { ...unreadFile, text: '', unreadable: true };
  }
}

/** Lists the newest files: first the user's own, then the output files. Throws if the workspace was removed. */
export function listNewestFiles(context: TaskContext, ownerScope: string, workspaceId: string): PublicFile[] {
  return USER_FILE_AREAS.flatMap((area) => listFilesOf(context, ownerScope, workspaceId, area));
}

export function listFilesOf(
  { store }: TaskContext,
  ownerScope: string,
  workspaceId: string,
  area: UserFileArea,
  limit?: number,
): PublicFile[] {
  try {
    return store.listFiles({ ownerScope, workspaceId, area, limit });
  } catch (error) {
    if (isStoreError(error, 'WORKSPACE_NOT_FOUND')) throw error;
    return [];
  }
}

export function describeWorkspace(
  context: TaskContext,
  ownerScope: string,
  workspace: PublicWorkspace,
  texts: readonly ContextFileText[],
): object {
  const files = describeFiles(context, ownerScope, workspace, texts);
  return {
    workspace_name: workspaceLabel(context, workspace),
    ...(workspace.directory_display
      ? { directory_display: context.fileRelease.mask(workspace.directory_display) }
      : {}),
    total_files: files.length,
    files,
    workspaces: listSharedWorkspaces(context.store, ownerScope).map((one) => ({
      name: workspaceLabel(context, one),
      type: 'local_hosted',
    })),
  };
}

function describeFiles(
  context: TaskContext,
  ownerScope: string,
  workspace: PublicWorkspace,
  texts: readonly ContextFileText[],
): readonly object[] {
  if (!context.fileRelease.isReadable()) return [{ name: WITHHELD_NOTE, size: 0, area: 'my_file' }];
  const describedFiles = USER_FILE_AREAS.flatMap((area) =>
    selectDescribedFiles(texts, listFilesOf(context, ownerScope, workspace.id, area, MAX_LISTED_FILES)),
  );
  return describedFiles.map((file) => {
    const text = texts.find(({ fileId }) => fileId === file.id)?.text ?? '';
    return {
      name: fileLabel(context, file),
      size: file.size || 0,
      area: file.area === 'output_file' ? file.area : 'my_file',
      ...(text ? { excerpt: cutText(text, MAX_EXCERPT_LENGTH) } : {}),
    };
  });
}

/** Selects the files that were read for the task, and then the newest ones until the limit is reached. */
function selectDescribedFiles(texts: readonly ContextFileText[], files: readonly PublicFile[]): PublicFile[] {
  const taskFileIds = new Set(texts.map(({ fileId }) => fileId));
  let freeCount = MAX_DESCRIBED_FILES - files.filter(({ id }) => taskFileIds.has(id)).length;
  return files.filter(({ id }) => taskFileIds.has(id) || freeCount-- > 0).slice(0, MAX_DESCRIBED_FILES);
}

export function workspaceLabel({ fileRelease }: TaskContext, { name, id }: PublicWorkspace): string {
  return fileRelease.mask(name) || id;
}

/** Returns the file's name as the web shows it, with personal data masked. */
export function fileLabel({ fileRelease }: TaskContext, { relative_path, id }: PublicFile): string {
  return fileRelease.mask(cloudFileNameOf(relative_path)) || id;
}
