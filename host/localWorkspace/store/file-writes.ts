// The ways in which a workspace's files change: content comes as a new file or in place of what is there, and a file gets
// another place. All run within their turn (see target-lock.ts), and end with the file in the index.
import { hash } from 'node:crypto';
import { existsSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { renameFile } from '../../common/smallDocument.ts';
import { fsyncDirectory, writeFileAtomically } from '../atomic-write.ts';
import { createLocalId } from '../local-agent-crypto.ts';
import { withBackup } from './backups.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { findFileByPath, type IndexOptions, indexFile } from './file-index.ts';
import type { FileLocation } from './file-location.ts';
import type { DecodedWorkspace, FileRow, IndexedFile } from './records.ts';

export function writeNewFile(
  context: StoreContext,
  { workspace, target }: FileLocation,
  bytes: Uint8Array,
  options: IndexOptions,
  codeWhenTaken: 'FILE_EXISTS' | 'VERSION_CONFLICT' = 'FILE_EXISTS',
): IndexedFile {
  const assertFree = () => {
    if (existsSync(target)) throw storeError(codeWhenTaken);
  };
  assertFree();
  writeFileAtomically(target, bytes, { lastCheck: assertFree });
  return indexNewFile(context, workspace, target, options);
}

export function indexNewFile(...file: Parameters<typeof indexFile>): IndexedFile {
  const [, , target] = file;
  return indexOrUndo(
    () => indexFile(...file),
    () => unlinkSync(target),
  );
}

/** The file keeps its place in the folder when the index can't take the new one. */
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

/** On a full disk the index refuses the file. Whoever tries again would find his own first attempt in the way. */
function indexOrUndo(index: () => IndexedFile, undo: () => void): IndexedFile {
  try {
    return index();
  } catch (error) {
    undo();
    throw error;
  }
}

/** Backs the old content up first; without a backup the file stays as it is. It keeps its id. */
export function replaceContent(
  context: StoreContext,
  { row, ...location }: FileLocation & { readonly row?: FileRow },
  bytes: Uint8Array,
  { area, lastCheck }: Pick<IndexOptions, 'area'> & { readonly lastCheck?: () => void } = {},
): IndexedFile {
  const { workspace, target, relative } = location;
  const file = row ?? findFileByPath(context, workspace, relative);
  const { id } = file ?? { id: createLocalId('lf') };
  withBackup(context, location, { id, area: file?.area ?? 'my_file' }, () =>
    writeFileAtomically(target, bytes, { lastCheck }),
  );
  const indexedFile = indexFile(context, workspace, target, {
    area,
    preferredFileId: id,
    hasReplacedFile: true,
  });
  const writtenHash = hash('sha256', bytes);
  // Another program may have written there since. Its version would let the caller replace what he hasn't seen.
  return indexedFile.content_hash === writtenHash ? indexedFile : { ...indexedFile, version: writtenHash };
}
