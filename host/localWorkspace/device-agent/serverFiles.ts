// Files that the user has attached on the web are copied into the task's workspace, where the agent can read them.
import path from 'node:path';
import { cutText } from '#shared/simpleValues.ts';
import type { RequiredFile } from '#shared/workspaceCopies.ts';
import type { PublicFile } from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import { isStoreError } from '../store/errors.ts';
import { extensionOf, mimeForExtension } from '../store/fileKinds.ts';
import { hasWantedName } from '../store/fileNames.ts';
import { MAX_LISTED_FILES } from '../store/listings.ts';
import type { CloudAccess } from './cloudAccess.ts';
import {
  type LocalWorkspaceTask,
  reportProgress,
  type ServerFileReference,
  type TaskContext,
} from './task.ts';

const WORKSPACE_FILE_ID_PATTERN = /^wf_[a-f0-9]{32}$/;
const MAX_NAME_LENGTH = 255;

/** Returns the task's files, including the copied ones. A file that can't be copied is left out. */
export async function copyServerFiles(
  context: TaskContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
): Promise<readonly RequiredFile[]> {
  const { serverFileRefs: references } = task;
  if (references.length === 0) return task.requiredFileRefs;
  const files = [...task.requiredFileRefs];
  const failedNames: string[] = [];
  for (const [index, reference] of references.entries()) {
    const name = toSafeFileName(reference.fileName, reference.workspaceFileId);
    const position = `${index + 1}/${references.length}`;
    await reportProgress(context, cloudAccess, task, `正在同步网页文件到本机：${name}（${position}）`);
    try {
      const copy = await copyServerFile(context, cloudAccess, task, reference);
      const originalName = copy.name === name ? {} : { file_name: name };
      if (!files.some((file) => file.local_file_id === copy.id))
        files.push({ local_file_id: copy.id, purpose: 'read_context', ...originalName });
    } catch (error) {
      cloudAccess.ensureCurrent();
      failedNames.push(name);
      context.log(`server file ref materialize failed: ${reference.workspaceFileId}: ${errorText(error)}`);
    }
  }
  if (failedNames.length > 0) {
    const message = `文件未能同步到本机：${failedNames.join('、')}，将跳过该文件继续执行`;
    await reportProgress(context, cloudAccess, task, message);
  }
  return files;
}

/**
 * Copies one file from the cloud into the workspace. If the workspace already has a file with this name and content,
 * returns that file instead.
 */
async function copyServerFile(
  { store }: TaskContext,
  cloudAccess: CloudAccess,
  { localWorkspaceId: workspaceId, conversationWorkspaceId }: LocalWorkspaceTask,
  { workspaceFileId, fileName }: ServerFileReference,
): Promise<Pick<PublicFile, 'id' | 'name'>> {
  if (!WORKSPACE_FILE_ID_PATTERN.test(workspaceFileId)) throw new Error('文件引用无效');
  const cloudWorkspace = encodeURIComponent(conversationWorkspaceId);
  const bytes = await cloudAccess.fetchFile(
    `/bank/agents/conversation-workspaces/${cloudWorkspace}/files/${workspaceFileId}/download`,
    { type: mimeForExtension(extensionOf(fileName)) },
  );
  if (bytes.length === 0) throw new Error('文件内容为空');
  cloudAccess.ensureCurrent();

  const scope = { ownerScope: cloudAccess.ownerScope, workspaceId };
  const name = toSafeFileName(fileName, workspaceFileId);
  const hasSameContent = ({ id: fileId, size }: PublicFile) => {
    try {
      if (size !== bytes.length) return false;
      return Buffer.compare(store.readFileBytesById({ ...scope, fileId }).bytes, bytes) === 0;
    } catch {
      return false;
    }
  };
  const existingFile = store
    .listFiles({ ...scope, area: 'my_file', limit: MAX_LISTED_FILES })
    .find((file) => hasWantedName(file.name, name) && hasSameContent(file));
  if (existingFile) return existingFile;
  // If a file with the same name has other content, it may be another client's: leave it alone, and save the new file
  // under another name.
  const request = { ...scope, fileName: name, bytes, area: 'my_file', conflictAction: 'rename' } as const;
  for (;;) {
    try {
      return await store.importFileFromBytes(request);
    } catch (error) {
      // Another task has just taken this name. Try again: the store will choose another one.
      if (!isStoreError(error, 'FILE_EXISTS')) throw error;
      cloudAccess.ensureCurrent();
    }
  }
}

function toSafeFileName(name: string, fallback: string): string {
  const cleanName = path
    .basename(name)
    .replace(/[\\/:*?"<>|\x00-\x1f]/g, '_')
    .trim();
  return cutText(cleanName || fallback || '文件', MAX_NAME_LENGTH);
}
