// Remembers which version of each file the user has last saved or attached. Only this version may be sent with his
// questions. The file may contain something else: other programs write to it, and a synchronised drive may bring back
// an older text.
import { desk } from '../activeWorkspace.ts';
import { cacheKeyOf, cachePlaceOf } from '../conversation/cacheKeys.ts';
import type { AttachedFile } from '../conversation/question.ts';
import { askCache, askWorkspace } from '../host.ts';
import { hashOf } from './contentHash.ts';

type HashedFile = Pick<AttachedFile, 'id' | 'workspace_id' | 'content_hash'>;

const cacheEntryOf = ({ id, workspace_id }: HashedFile) => ({
  ...cachePlaceOf(workspace_id),
  cacheKey: cacheKeyOf('saved', id),
});

/** Settles when the versions that were passed to `rememberUserVersion` are stored, or can't be stored. */
let versionsRemembered: Promise<unknown> = Promise.resolve();

/**
 * Remembers the user's version of a file, even after a restart. Questions with files wait until the promise `file`
 * settles.
 */
export function rememberUserVersion(file: HashedFile | Promise<HashedFile>): void {
  const remember = async () => {
    const own = await file;
    await askCache('write', { ...cacheEntryOf(own), payload: own.content_hash });
  };
  versionsRemembered = Promise.allSettled([versionsRemembered, remember()]);
}

/** Returns the file's current id. A file that was missing for a while may get a new one. */
export function idOf(file: AttachedFile): string {
  const { files } = desk.value;
  return (files?.workspaceId === file.workspace_id && files.find(file)?.id) || file.id;
}

/** Makes the content on the disk the user's version. Reads the file, because the host's list may be out of date. */
export function adoptCurrentVersion<File extends AttachedFile>(file: File): Promise<File> {
  const readCurrentVersion = async () => {
    const id = idOf(file);
    const { bytes } = await askWorkspace('readFileBytesById', { workspaceId: file.workspace_id, fileId: id });
    return { ...file, id, content_hash: await hashOf(bytes) };
  };
  const currentVersion = readCurrentVersion();
  rememberUserVersion(currentVersion);
  return currentVersion;
}

/**
 * Returns the files with the `content_hash` that the user last saved or attached. If a file has changed since, the host
 * refuses the question.
 */
export async function pinUserVersions(files: readonly AttachedFile[]): Promise<readonly AttachedFile[]> {
  if (files.length > 0) await versionsRemembered;
  const readUserVersionHash = (file: AttachedFile) =>
    askCache('read', cacheEntryOf(file)) as Promise<string | null>;
  return Promise.all(
    files.map(async (file) => {
      const present = { ...file, id: idOf(file) };
      // The file may have a new id. Look for a version that was saved under the new id first.
      const own = (await readUserVersionHash(present)) ?? (await readUserVersionHash(file));
      return { ...present, content_hash: own ?? file.content_hash };
    }),
  );
}
