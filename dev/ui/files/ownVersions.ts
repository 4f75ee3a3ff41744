// Of each file its user means what he has last saved or attached here. Nothing else goes with his questions: others write in
// the same files, and a drive may bring back an earlier text of his own.
import { cacheKeyOf, cachePlaceOf } from '../conversation/keptPlace.ts';
import type { AttachedFile } from '../conversation/question.ts';
import { desk } from '../desk.ts';
import { askCache, askWorkspace } from '../host.ts';
import { hashOf } from './contentHash.ts';

type KnownFile = Pick<AttachedFile, 'id' | 'workspace_id' | 'content_hash'>;

const cacheEntryOf = ({ id, workspace_id }: KnownFile) => ({
  ...cachePlaceOf(workspace_id),
  cacheKey: cacheKeyOf('saved', id),
});

let versionsRemembered: Promise<unknown> = Promise.resolve();

/** Also for the next run. What is being saved may stand in its file before that is known here. */
export function rememberOwnVersion(file: KnownFile | Promise<KnownFile>): void {
  const remember = async () => {
    const own = await file;
    await askCache('write', { ...cacheEntryOf(own), payload: own.content_hash });
  };
  versionsRemembered = Promise.allSettled([versionsRemembered, remember()]);
}

/** It gets another one where it was away for a while. */
export function idOf(file: AttachedFile): string {
  const { files } = desk.value;
  return (files?.workspaceId === file.workspace_id && files.find(file)?.id) || file.id;
}

/** From now on its user means what the file holds on the disk: the host's list may be behind that. */
export function adoptCurrentVersion<File extends AttachedFile>(file: File): Promise<File> {
  const take = async () => {
    const id = idOf(file);
    const { bytes } = await askWorkspace('readFileBytesById', { workspaceId: file.workspace_id, fileId: id });
    return { ...file, id, content_hash: await hashOf(bytes) };
  };
  const taken = take();
  rememberOwnVersion(taken);
  return taken;
}

/** As they go with a question. The host sends it back where one of them holds something else by now. */
export async function withOwnVersions(files: readonly AttachedFile[]): Promise<readonly AttachedFile[]> {
  if (files.length > 0) await versionsRemembered;
  const readOwnHash = (file: AttachedFile) => askCache('read', cacheEntryOf(file)) as Promise<string | null>;
  return Promise.all(
    files.map(async (file) => {
      const present = { ...file, id: idOf(file) };
      // Since it was away, its user may have written in it under the new id.
      const own = (await readOwnHash(present)) ?? (await readOwnHash(file));
      return { ...present, content_hash: own ?? file.content_hash };
    }),
  );
}
