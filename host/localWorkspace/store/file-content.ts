// Reads files whole, within the size that their kind may have.
import { readFileSync, statSync } from 'node:fs';
import type { StoreContext } from './context.ts';
import { versionForStat } from './disk-identity.ts';
import { storeError } from './errors.ts';
import { maxBytesFor } from './file-kinds.ts';

export interface FileContent {
  readonly bytes: Buffer<ArrayBuffer>;
  readonly version: string;
  readonly size: number;
  readonly mtimeNs: bigint;
}

export function readContent(target: string, maxBytes: number): FileContent {
  // The version comes first: a file that changes while it is read has another one by then.
  const stat = statSync(target, { bigint: true });
  if (!stat.isFile() || stat.size > maxBytes) throw storeError('FILE_TOO_LARGE');
  return {
    bytes: readFileSync(target),
    version: versionForStat(stat),
    size: Number(stat.size),
    mtimeNs: stat.mtimeNs,
  };
}

/** Asked before anything is written: a file above the limit of its kind could not be indexed afterwards. */
export function assertSize({ limits }: StoreContext, extension: string, size: number): void {
  if (size > maxBytesFor(extension, limits)) throw storeError('FILE_TOO_LARGE');
}
