// The two ways in which content gets into a workspace's files: as a new file, or in place of what is there. Both run
// within their turn (see target-lock.ts), and both end with the file in the index.
import { existsSync } from 'node:fs';
import { writeFileAtomically } from '../atomic-write.ts';
import { createLocalId } from '../local-agent-crypto.ts';
import { changeWithBackup } from './backups.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { findFileByPath, type IndexOptions, indexFile } from './file-index.ts';
import type { FileLocation } from './file-location.ts';
import type { FileRow, IndexedFile } from './records.ts';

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
  return indexFile(context, workspace, target, options);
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
  changeWithBackup(context, (backUp) => {
    backUp(location, { id, area: file?.area ?? 'my_file' });
    writeFileAtomically(target, bytes, { lastCheck });
  });
  return indexFile(context, workspace, target, { area, preferredFileId: id });
}
