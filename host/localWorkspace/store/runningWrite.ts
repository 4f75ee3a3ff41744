// A write to a workspace, from its request to its end. Its last step is synchronous, so that nothing else can change the
// store meanwhile. Before this step, large files are copied in pieces, and the last step only renames the copies. If a
// copy is missing, or its source has changed since, the last step copies the file itself.
import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as waitForEventLoop } from 'node:timers/promises';
import { type Clock, withTimeLimit } from '../../common/clock.ts';
import { createTemporaryName, type PreparedFile } from '../atomicWrite.ts';
import { createLocalId } from '../local-agent-crypto.ts';
import { type StoreContext, UNFINISHED_BACKUP_PREFIX } from './context.ts';
import { versionAt } from './diskIdentity.ts';
import type { FileLocation } from './fileLocation.ts';
import { type CopiedContent, copyInPieces, PIECE_BYTES, type PieceCopyOptions } from './pieceCopy.ts';
import { type NotPromise, withTargetLock } from './targetLock.ts';

/**
 * How long a write may wait while no copy makes progress. After the last piece of a copy, a slow file server may need
 * minutes.
 */
const MAX_STALL_MS = 5 * 60_000;

/** What the write uses. Other operations must not delete it meanwhile. */
interface WriteSubject {
  /** The backup that is being restored. It stays until the write has ended. */
  readonly restoredBackupId?: string;
  /** The session that gets an attachment. If the session is deleted, the write is stopped. */
  readonly sessionId?: string;
}

interface WriteOptions<FoundLocation> extends WriteSubject {
  /** Copies large files before the last step. Returns the copy of the new content, or undefined. */
  readonly prepare?: (location: FoundLocation, running: RunningWrite) => Promise<PreparedFile | undefined>;
}

export class RunningWrite {
  readonly subject: WriteSubject;
  /** The old content of the file, if it is large: already encrypted. The key is the version of the file. */
  readonly preparedBackups = new Map<string, PreparedFile>();
  /** The hash of the new content, if it is large. The key is the version of its copy. */
  readonly knownHashes = new Map<string, string>();
  readonly #context: StoreContext;
  /** The folder of the workspace. */
  readonly #root: string;
  readonly #stallTimer = setTimeout(() => this.stop(), MAX_STALL_MS);
  readonly #stopping = Promise.withResolvers<never>();
  readonly #ending = Promise.withResolvers<void>();
  readonly #copies: { readonly temporaryPath: string; readonly copying: Promise<unknown> }[] = [];
  #isStopped = false;

  constructor(context: StoreContext, root: string, subject: WriteSubject) {
    this.#context = context;
    this.#root = root;
    this.subject = subject;
    this.#stopping.promise.catch(() => {});
    context.runningWrites.add(this);
  }

  /** Resolves when the write has ended and its temporary files are removed. */
  get ended(): Promise<void> {
    return this.#ending.promise;
  }

  /** Makes the write fail, unless its last step has already run. */
  stop(): void {
    this.#isStopped = true;
    this.#stopping.reject(new Error('WRITE_STOPPED'));
  }

  assertNotStopped(): void {
    if (this.#isStopped) throw new Error('WRITE_STOPPED');
  }

  /** Waits for the copies, but not after `stop`: if a file server has disappeared, a copy may never end. */
  waitForCopies<Prepared>(copying: Promise<Prepared>): Promise<Prepared> {
    return Promise.race([this.#stopping.promise, copying]);
  }

  /**
   * Copies bytes or a file to a temporary file in the folder. Returns undefined if the content is small, or if this
   * fails: the last step then copies the content itself, and reports why that fails.
   */
  async copyContent(
    source: Uint8Array | string,
    folder: string,
    options?: Partial<PieceCopyOptions>,
  ): Promise<PreparedFile | undefined> {
    const temporaryPath = path.join(folder, createTemporaryName());
    // A file may be imported from a slow disk. Backups are always on the computer's own disk.
    const isImport = typeof source === 'string' && !options?.decryptionKey;
    const sourceFolder = isImport ? path.dirname(source) : '';
    const copied = await this.#copyIfLarge(source, temporaryPath, options, sourceFolder);
    const version = copied && versionAt(temporaryPath);
    if (!copied || !version) return undefined;
    this.knownHashes.set(version, copied.hash);
    return { temporaryPath, hash: copied.hash };
  }

  /** Encrypts the file if it is large, so that `createBackup` only has to rename the copy. */
  async copyForBackup(target: string): Promise<undefined> {
    const temporaryPath = path.join(
      this.#context.backupDir,
      `${UNFINISHED_BACKUP_PREFIX}${createLocalId('lfb')}`,
    );
    const encryptionKey = this.#context.keys.data;
    const copied = await this.#copyIfLarge(target, temporaryPath, { encryptionKey });
    if (!copied?.sourceVersion) return;
    this.preparedBackups.set(copied.sourceVersion, { temporaryPath, hash: copied.hash });
  }

  /**
   * The copies for a workspace run one after another. So if its file server has disappeared, they occupy only one of
   * Node's few threads for files. Imports have a queue of their own for each source folder, which may be slow.
   */
  async #copyIfLarge(
    source: Uint8Array | string,
    temporaryPath: string,
    options: Partial<PieceCopyOptions> = {},
    sourceFolder = '',
  ): Promise<CopiedContent | undefined> {
    const size =
      typeof source === 'string' ? statSync(source, { throwIfNoEntry: false })?.size : source.length;
    if (!size || size <= PIECE_BYTES) return undefined;
    const copy = async () => {
      const onPiece = () => {
        this.assertNotStopped();
        // The other writes may be waiting for this copy.
        for (const running of this.#context.runningWrites) running.#stallTimer.refresh();
      };
      try {
        onPiece();
        const copied = await copyInPieces(source, temporaryPath, { ...options, onPiece });
        this.assertNotStopped();
        return copied;
      } catch (error) {
        // A part of the copy must not fill the disk while the last step tries again.
        await rm(temporaryPath, { force: true });
        throw error;
      }
    };
    const queue = `copies from ${sourceFolder} for ${this.#root}`;
    const copying = withTargetLock(this.#context, queue, (copied) => copied, copy);
    this.#copies.push({ temporaryPath, copying });
    return copying.catch(() => undefined);
  }

  /** Removes the copies that the last step hasn't used. */
  async end(): Promise<void> {
    clearTimeout(this.#stallTimer);
    const removals = this.#copies.map(async ({ temporaryPath, copying }) => {
      await copying.catch(() => {});
      await rm(temporaryPath, { force: true }).catch(() => {});
    });
    const removal = Promise.all(removals).then(() => {
      this.#context.runningWrites.delete(this);
      this.#ending.resolve();
    });
    await Promise.race([removal, this.#stopping.promise.catch(() => {})]);
  }
}

/**
 * Runs `write` after all earlier writes to the same file. Calls `locate` before and after waiting: meanwhile the file
 * may have been renamed, or the workspace deleted.
 */
export async function writeUnderLock<FoundLocation extends Pick<FileLocation, 'workspace' | 'target'>, T>(
  context: StoreContext,
  locate: () => FoundLocation,
  write: (location: FoundLocation, preparedContent: PreparedFile | undefined) => NotPromise<T>,
  { prepare, ...subject }: WriteOptions<FoundLocation> = {},
): Promise<T> {
  const { workspace, target } = locate();
  const running = new RunningWrite(context, workspace.root, subject);
  const runLastStep = (preparedContent: PreparedFile | undefined) => {
    running.assertNotStopped();
    // Saves the index changes of a running scan now. Otherwise they would be saved between the change of the file below
    // and its record in the index.
    context.database.gathered.saveBeforeOthers();
    context.currentWrite = running;
    try {
      return write(locate(), preparedContent);
    } finally {
      context.currentWrite = null;
    }
  };
  const copyLargeFiles = async () => prepare && running.waitForCopies(prepare(locate(), running));
  try {
    return await withTargetLock<T, PreparedFile | undefined>(context, target, runLastStep, copyLargeFiles);
  } finally {
    await running.end();
  }
}

/** Stops all writes that haven't reached their last step, for example because their user signs out. */
export function stopWrites({ runningWrites }: StoreContext): void {
  for (const running of runningWrites) running.stop();
}

async function waitForWrites({ runningWrites }: StoreContext): Promise<void> {
  while (runningWrites.size > 0) {
    await Promise.all(Array.from(runningWrites, ({ ended }) => ended));
    // If several files are imported, the next write begins now.
    await waitForEventLoop();
  }
}

/** Waits until no write is running. Stops the writes after `maxWaitMs`, and then waits until their copies are removed. */
export async function finishWrites(context: StoreContext, maxWaitMs: number, clock?: Clock): Promise<void> {
  const ending = waitForWrites(context);
  const createTimeoutError = () => new Error('a file is still being copied');
  await withTimeLimit(ending, maxWaitMs, createTimeoutError, clock).catch(() => stopWrites(context));
  await ending;
}
