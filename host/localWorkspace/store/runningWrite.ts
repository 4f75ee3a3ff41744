// A write to a workspace, from its request to its end. Its last step is synchronous, so that nothing else can change the
// store meanwhile. Before this step, large files are copied in pieces, and the last step only renames the copies. If a
// copy is missing, or its source has changed since, the last step copies the file itself.
import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { type Clock, withTimeLimit } from '../../common/clock.ts';
import { createTemporaryName, type PreparedFile } from '../atomicWrite.ts';
import { createLocalId } from '../local-agent-crypto.ts';
import { type StoreContext, UNFINISHED_BACKUP_PREFIX } from './context.ts';
import { versionAt } from './diskIdentity.ts';
import { type CopiedContent, copyInPieces, PIECE_BYTES, type PieceCopyOptions } from './pieceCopy.ts';
import { type NotPromise, withTargetLock } from './targetLock.ts';

/** How long a copy may wait for the disk. After the last piece, a slow file server may need minutes. */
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
  readonly #context: StoreContext;
  readonly #stopping = Promise.withResolvers<never>();
  readonly #ending = Promise.withResolvers<void>();
  readonly #copies: { readonly temporaryPath: string; readonly copying: Promise<unknown> }[] = [];
  /** The keys that this write has added to the maps of the context. */
  readonly #versions: string[] = [];
  #isStopped = false;

  constructor(context: StoreContext, subject: WriteSubject) {
    this.#context = context;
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
    // The user may import a file from another disk. Backups are always on the computer's own disk.
    const isImport = typeof source === 'string' && !options?.decryptionKey;
    const slowestFolder = isImport ? path.dirname(source) : folder;
    const copied = await this.#copyIfLarge(source, temporaryPath, slowestFolder, options);
    if (!copied) return undefined;
    const { hash } = copied;
    const version = versionAt(temporaryPath) ?? '';
    this.#versions.push(version);
    this.#context.knownHashes.set(version, hash);
    return { temporaryPath, hash };
  }

  /** Encrypts the file if it is large, so that `createBackup` only has to rename the copy. */
  async copyForBackup(target: string): Promise<undefined> {
    const temporaryPath = path.join(
      this.#context.backupDir,
      `${UNFINISHED_BACKUP_PREFIX}${createLocalId('lfb')}`,
    );
    const encryptionKey = this.#context.keys.data;
    const copied = await this.#copyIfLarge(target, temporaryPath, path.dirname(target), { encryptionKey });
    if (!copied?.sourceVersion) return;
    this.#versions.push(copied.sourceVersion);
    this.#context.preparedBackups.set(copied.sourceVersion, { temporaryPath, hash: copied.hash });
  }

  /**
   * Copies from or to the same folder run one after another. So if the folder's file server has disappeared, they occupy
   * only one of Node's few threads for files.
   */
  async #copyIfLarge(
    source: Uint8Array | string,
    temporaryPath: string,
    folder: string,
    options: Partial<PieceCopyOptions> = {},
  ): Promise<CopiedContent | undefined> {
    const size =
      typeof source === 'string' ? statSync(source, { throwIfNoEntry: false })?.size : source.length;
    if (!size || size <= PIECE_BYTES) return undefined;
    const copy = async () => {
      const timer = setTimeout(() => this.stop(), MAX_STALL_MS);
      const onPiece = () => {
        this.assertNotStopped();
        timer.refresh();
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
      } finally {
        clearTimeout(timer);
      }
    };
    const copying = withTargetLock(this.#context, `copies for ${folder}`, (copied) => copied, copy);
    this.#copies.push({ temporaryPath, copying });
    return copying.catch(() => undefined);
  }

  /** Removes the copies that the last step hasn't used. */
  async end(): Promise<void> {
    for (const version of this.#versions) {
      this.#context.knownHashes.delete(version);
      this.#context.preparedBackups.delete(version);
    }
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
export async function writeUnderLock<FoundLocation extends { readonly target: string }, T>(
  context: StoreContext,
  locate: () => FoundLocation,
  write: (location: FoundLocation, preparedContent: PreparedFile | undefined) => NotPromise<T>,
  { prepare, ...subject }: WriteOptions<FoundLocation> = {},
): Promise<T> {
  const { target } = locate();
  const running = new RunningWrite(context, subject);
  const runLastStep = (preparedContent: PreparedFile | undefined) => {
    running.assertNotStopped();
    // Saves the index changes of a running scan now. Otherwise they would be saved between the change of the file below
    // and its record in the index.
    context.database.gathered.saveBeforeOthers();
    return write(locate(), preparedContent);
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

/** Waits for the running writes. Stops them after `maxWaitMs`, and then waits until their copies are removed. */
export async function finishWrites(context: StoreContext, maxWaitMs: number, clock?: Clock): Promise<void> {
  if (context.runningWrites.size === 0) return;
  const ending = Promise.all([...context.runningWrites].map(({ ended }) => ended));
  const createTimeoutError = () => new Error('a file is still being copied');
  await withTimeLimit(ending, maxWaitMs, createTimeoutError, clock).catch(() => stopWrites(context));
  await ending;
}
