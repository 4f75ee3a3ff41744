// Durable writes in one step: after a crash or a power cut a file holds either its old content or the new one.
import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync } from 'node:fs';
import path from 'node:path';
import { replaceFile } from '../common/smallDocument.ts';

const TEMPORARY_NAME_PATTERN = /^\.hollarvine-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

/** Whether a write of this module gave the name: a kill leaves such a file behind, with the content in it. */
export function isTemporaryFileName(name: string): boolean {
  return TEMPORARY_NAME_PATTERN.test(name);
}

export interface AtomicWriteOptions {
  /** Name under which the content is collected beside the target. */
  readonly temporaryName?: string;
  /** Asks once more, right before the new content takes the target's place, whether it may; throws if not. */
  readonly lastCheck?: () => void;
  /** Private to the user, unless another one is given. */
  readonly mode?: number;
}

/** Creates or replaces the file. A write that fails leaves nothing behind. */
export function writeFileAtomically(
  target: string,
  content: string | Uint8Array,
  { temporaryName = `.hollarvine-${randomUUID()}.tmp`, lastCheck, mode = 0o600 }: AtomicWriteOptions = {},
): void {
  const folder = path.dirname(target);
  replaceFile(target, content, mode, { temporaryPath: path.join(folder, temporaryName), lastCheck });
  fsyncDirectory(folder);
}

/** Makes created, renamed and deleted entries of a folder last. Some platforms can't open folders: no harm. */
export function fsyncDirectory(folder: string): void {
  try {
    const descriptor = openSync(folder, 'r');
    try {
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
  } catch {}
}
