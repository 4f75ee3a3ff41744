// Creates, replaces and moves files of a workspace, and updates the index. Call these functions only within
// `writeUnderLock`: see runningWrite.ts.
import { hash } from 'node:crypto';
import { existsSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { renameFile } from '../../common/smallDocument.ts';
import { fsyncDirectory, type PreparedFile, writeFileAtomically } from '../atomicWrite.ts';
import { createLocalId } from '../local-agent-crypto.ts';
import { withBackup } from './backups.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { findFileByPath, type IndexOptions, indexFile } from './fileIndex.ts';
import type { FileLocation } from './fileLocation.ts';
import type { DecodedWorkspace, FileRow, IndexedFile } from './records.ts';
import type { RunningWrite } from './runningWrite.ts';

export function writeNewFile(
  context: StoreContext,
  { workspace, target }: FileLocation,
  content: Uint8Array | PreparedFile,
  options: IndexOptions,
  codeWhenTaken: 'FILE_EXISTS' | 'VERSION_CONFLICT' = 'FILE_EXISTS',
): IndexedFile {
  const assertFree = () => {
    if (existsSync(target)) throw storeError(codeWhenTaken);
  };
  assertFree();
  writeFileAtomically(target, content, { lastCheck: assertFree });
  return indexOrDeleteNewFile(context, workspace, target, options);
}

export function indexOrDeleteNewFile(...file: Parameters<typeof indexFile>): IndexedFile {
  const [, , target] = file;
  return indexOrUndo(
    () => indexFile(...file),
    () => unlinkSync(target),
  );
}

/** Moves or renames a file and updates the index. If the index can't be updated, the file is moved back. */
export function moveFile(
  context: StoreContext,
  workspace: DecodedWorkspace,
  [from, to]: readonly [from: string, to: string],
  options: IndexOptions,
): IndexedFile {
  renameFile(from, to);
  fsyncDirectory(path.dirname(to));
  return indexOrUndo(
    () => indexFile(context, workspace, to, options),
    () => renameFile(to, from),
  );
}

/**
 * Undoes the change of the file if the index can't be updated, for example on a full disk. Without this, the next
 * attempt would fail because the name is taken.
 */
function indexOrUndo(index: () => IndexedFile, undo: () => void): IndexedFile {
  try {
    return index();
  } catch (error) {
    undo();
    throw error;
  }
}

/** Returns what `writeUnderLock` does before it replaces a file: copies the new content and backs up the old one. */
export function prepareReplacement(content: Uint8Array) {
  return async ({ target }: FileLocation, running: RunningWrite): Promise<PreparedFile | undefined> => {
    const prepared = await running.copyContent(content, path.dirname(target));
    await running.copyForBackup(target);
    return prepared;
  };
}

/**
 * Replaces the content of a file, which keeps its id. The old content is backed up first. If the backup fails, the file
 * isn't changed.
 */
export function replaceContent(
  context: StoreContext,
  { row, ...location }: FileLocation & { readonly row?: FileRow },
  content: Uint8Array | PreparedFile,
  { area, lastCheck }: Pick<IndexOptions, 'area'> & { readonly lastCheck?: () => void } = {},
): IndexedFile {
  const { workspace, target, relative } = location;
  const file = row ?? findFileByPath(context, workspace, relative);
  const { id } = file ?? { id: createLocalId('lf') };
  withBackup(context, location, { id, area: file?.area ?? 'my_file' }, () =>
    writeFileAtomically(target, content, { lastCheck }),
  );
  const indexedFile = indexFile(context, workspace, target, {
    area,
    preferredFileId: id,
    hasReplacedFile: true,
  });
  const writtenHash = content instanceof Uint8Array ? hash('sha256', content) : content.hash;
  // If another program has changed the file again, return a version that matches no file. With the real version, the
  // caller could overwrite changes that the user hasn't seen.
  return indexedFile.content_hash === writtenHash ? indexedFile : { ...indexedFile, version: writtenHash };
}
