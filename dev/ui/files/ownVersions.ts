// Of each file its user means what he has last saved or attached here. Nothing else goes with his questions: others write in
// the same files, and a drive may bring back an earlier text of his own.
import { keptKey, keptPlaceOf } from '../conversation/keptPlace.ts';
import type { AttachedFile } from '../conversation/question.ts';
import { desk } from '../desk.ts';
import { askCache, askWorkspace } from '../host.ts';
import { tryEach } from './tryEach.ts';

type KnownFile = Pick<AttachedFile, 'id' | 'workspace_id' | 'content_hash'>;

const noteOf = ({ id, workspace_id }: KnownFile) => ({
  ...keptPlaceOf(workspace_id),
  cacheKey: keptKey('saved', id),
});

let noted: Promise<unknown> = Promise.resolve();

/** Also for the next run. What is being saved may stand in its file before that is known here. */
export function noteOwn(file: KnownFile | Promise<KnownFile>): void {
  const note = async () => {
    const own = await file;
    await askCache('write', { ...noteOf(own), payload: own.content_hash });
  };
  noted = Promise.allSettled([noted, note()]);
}

/** As the host does. */
export async function hashOf(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** As it lies on the disk. The host's list may be behind that, and the file have another id since it was away. */
async function present<File extends AttachedFile>(file: File): Promise<File> {
  const { files } = desk.value;
  const id = (files?.workspaceId === file.workspace_id && files.find(file)?.id) || file.id;
  const { bytes } = await askWorkspace('readFileBytesById', { workspaceId: file.workspace_id, fileId: id });
  return { ...file, id, content_hash: await hashOf(bytes) };
}

/** From now on its user means what the file holds. */
export function takeAsItIs<File extends AttachedFile>(file: File): Promise<File> {
  const taken = present(file);
  noteOwn(taken);
  return taken;
}

/** As they go with a question. Fails with the names of those that hold something else by now. */
export const ownVersions = (
  files: readonly AttachedFile[],
  advice = '，请移除后重新添加后再发送',
): Promise<readonly AttachedFile[]> =>
  tryEach(files, async (file) => {
    await noted;
    const found = await present(file);
    const readNote = (of: KnownFile) => askCache('read', noteOf(of));
    // Since it was away, its user may have written in it under the new id.
    const own = (await readNote(found)) ?? (await readNote(file)) ?? file.content_hash;
    if (found.content_hash !== own) throw new Error(`文件内容已发生变化${advice}`);
    return found;
  });
