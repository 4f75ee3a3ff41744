// The files of the workspace that a task works with, as texts, and the description of the workspace that goes to the
// cloud with its question.
import path from 'node:path';
import { cutText, textForm } from '../../../src/services/dsh/text.ts';
import { copyNameOf } from '../../../src/services/dsh/workspaceCopies.ts';
import {
  type PublicFile,
  type PublicWorkspace,
  USER_FILE_AREAS,
  type UserFileArea,
} from '../../../src/services/dsh/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { isStoreError } from '../store/errors.ts';
import { MAX_LISTED_FILES } from '../store/listings.ts';
import type { Errand } from './errand.ts';
import { createNameCheck, findNamedFiles } from './instruction.ts';
import { type LocalWorkspaceTask, reportProgress, sharedWorkspaces, type TaskSurroundings } from './task.ts';

const MAX_CONTEXT_LENGTH = 65_536;
const MAX_READ_CHUNK = 16_384;
/** Of each area. */
const MAX_DESCRIBED_FILES = 100;
/** In place of what the user hasn't let the assistant read, the names of files included. */
export const WITHHELD = '（电脑上没有勾选“可读文件”，这里的文件没有发给助手）';
export const EXCERPT_LENGTH = 4_000;

/** As it may leave the computer. */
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
  /** Files of one name, of which the instruction doesn't say which is meant: none of them was read. */
  readonly unclear: readonly (readonly PublicFile[])[];
}

export async function gatherMaterials(
  around: TaskSurroundings,
  errand: Errand,
  task: LocalWorkspaceTask,
  instruction: string,
): Promise<Materials> {
  const areas = USER_FILE_AREAS.map((area) =>
    listFilesOf(around, errand.ownerScope, task.localWorkspaceId, area, MAX_LISTED_FILES),
  );
  const listed = areas.flat();
  // A name may belong to a file beyond a full list.
  const isAllListed = areas.every((files) => files.length < MAX_LISTED_FILES);
  const wanted = task.requiredFileRefs.filter(({ purpose }) => purpose === 'read_context');
  const texts: ContextFileText[] = [];
  for (const [index, { local_file_id: givenId }] of wanted.entries()) {
    const fileId = textForm(givenId);
    const known = listed.find(({ id }) => id === fileId);
    const file = readText(around, errand, task, fileId, known ? copyNameOf(known.relative_path) : fileId);
    texts.push(file);
    await reportProgress(
      around,
      errand,
      task,
      `正在读取本机材料：${file.name}（${index + 1}/${wanted.length}）`,
    );
  }

  // A file that came with the instruction is meant by its name, and not the file that was at that path before.
  const attached = task.serverFileRefs.map(({ fileName }) => ({ relative_path: path.basename(fileName) }));
  const isListed = (file: object): file is PublicFile => 'id' in file;
  const older = isAllListed ? [] : await olderFiles(around, errand, task, instruction);
  const named = findNamedFiles(instruction, [...listed, ...older, ...attached]);
  for (const { id, relative_path } of named.found.filter(isListed)) {
    if (!texts.some(({ fileId }) => fileId === id))
      texts.push(readText(around, errand, task, id, copyNameOf(relative_path)));
  }
  return {
    texts,
    missing: listed.length > 0 && isAllListed ? named.missing : [],
    // What came along with the task says it, too.
    unclear: named.unclear
      .map((files) => files.filter(isListed))
      .filter((files) => !files.some(({ id }) => texts.some(({ fileId }) => fileId === id))),
  };
}

/** Those whose whole name stands in the instruction: one that isn't listed may be meant, or a listed one's namesake. */
async function olderFiles(
  { store }: TaskSurroundings,
  { ownerScope, ensureCurrent }: Errand,
  { localWorkspaceId: workspaceId }: LocalWorkspaceTask,
  instruction: string,
): Promise<PublicFile[]> {
  const isWanted = createNameCheck(instruction);
  const found = await store.findFilesByName({ ownerScope, workspaceId, isWanted, limit: MAX_LISTED_FILES });
  ensureCurrent();
  return found;
}

function readText(
  { store, fileRelease, log }: TaskSurroundings,
  { ownerScope }: Errand,
  { localWorkspaceId: workspaceId }: LocalWorkspaceTask,
  fileId: string,
  knownName: string,
): ContextFileText {
  const unread = { fileId, name: fileRelease.mask(knownName), truncated: false };
  if (!fileRelease.isReadable()) return { ...unread, text: WITHHELD, unreadable: false };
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
      if (text === '') name = copyNameOf(page.relative_path) || fileId;
      text += page.content;
      if (!page.has_more || page.content === '' || text.length >= MAX_CONTEXT_LENGTH) break;
    }
    const truncated = text.length >= MAX_CONTEXT_LENGTH;
    return {
      fileId,
      name: fileRelease.mask(name),
      text: cutText(fileRelease.mask(text), MAX_CONTEXT_LENGTH),
      truncated,
      unreadable: false,
    };
  } catch (error) {
    log(`local file context read failed: ${fileId}: ${errorText(error)}`);
    return { ...unread, text: '', unreadable: true };
  }
}

/** The newest of both areas, the user's own first. Fails where the workspace has been removed. */
export function listAllFiles(
  around: TaskSurroundings,
  ownerScope: string,
  workspaceId: string,
): PublicFile[] {
  return USER_FILE_AREAS.flatMap((area) => listFilesOf(around, ownerScope, workspaceId, area));
}

export function listFilesOf(
  { store }: TaskSurroundings,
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
  around: TaskSurroundings,
  ownerScope: string,
  workspace: PublicWorkspace,
  texts: readonly ContextFileText[],
): object {
  const files = describeFiles(around, ownerScope, workspace, texts);
  return {
    workspace_name: workspaceLabel(around, workspace),
    ...(workspace.directory_display
      ? { directory_display: around.fileRelease.mask(workspace.directory_display) }
      : {}),
    total_files: files.length,
    files,
    workspaces: sharedWorkspaces(around.store, ownerScope).map((one) => ({
      name: workspaceLabel(around, one),
      type: 'local_hosted',
    })),
  };
}

function describeFiles(
  around: TaskSurroundings,
  ownerScope: string,
  workspace: PublicWorkspace,
  texts: readonly ContextFileText[],
): readonly object[] {
  if (!around.fileRelease.isReadable()) return [{ name: WITHHELD, size: 0, area: 'my_file' }];
  const described = USER_FILE_AREAS.flatMap((area) =>
    newestWith(texts, listFilesOf(around, ownerScope, workspace.id, area, MAX_LISTED_FILES)),
  );
  return described.map((file) => {
    const text = texts.find(({ fileId }) => fileId === file.id)?.text ?? '';
    return {
      name: fileLabel(around, file),
      size: file.size || 0,
      area: file.area === 'output_file' ? file.area : 'my_file',
      ...(text ? { excerpt: cutText(text, EXCERPT_LENGTH) } : {}),
    };
  });
}

/** The newest files, with older ones among them that the task is about: their texts go with their description. */
function newestWith(texts: readonly ContextFileText[], files: readonly PublicFile[]): PublicFile[] {
  const wanted = new Set(texts.map(({ fileId }) => fileId));
  let room = MAX_DESCRIBED_FILES - files.filter(({ id }) => wanted.has(id)).length;
  return files.filter(({ id }) => wanted.has(id) || room-- > 0).slice(0, MAX_DESCRIBED_FILES);
}

export function workspaceLabel({ fileRelease }: TaskSurroundings, { name, id }: PublicWorkspace): string {
  return fileRelease.mask(name) || id;
}

/** As the web shows it. */
export function fileLabel({ fileRelease }: TaskSurroundings, { relative_path, id }: PublicFile): string {
  return fileRelease.mask(copyNameOf(relative_path)) || id;
}
