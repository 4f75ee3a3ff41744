// Recognises folders and files by their numbers on the disk, even if their paths have changed. Notices if another
// folder or file has taken their place.
import { createHash } from 'node:crypto';
import { type BigIntStats, realpathSync, statfsSync, statSync } from 'node:fs';
import path from 'node:path';
import { storeError } from './errors.ts';

export interface Folder {
  /** The path with all symbolic links resolved. */
  readonly realPath: string;
  /** The disk's number and the folder's number on it. Another folder at the same path usually has other numbers. */
  readonly identity: string;
  /**
   * When the folder was created, in nanoseconds. Null if this time isn't needed or isn't reliable: see readBirthTime.
   */
  readonly birth: string | null;
}

/** What the database records about the folder of a workspace. */
export interface RecordedFolder {
  readonly root_identity: string;
  readonly root_birth: string | null;
}

/**
 * Returns the real path of the folder and what identifies it. If the folder doesn't exist, throws the file system's
 * error (ENOENT).
 */
export function inspectFolder(folder: string): Folder {
  const realPath = realpathSync(folder);
  const stat = statSync(realPath, { bigint: true });
  if (!stat.isDirectory()) throw storeError('WORKSPACE_UNAVAILABLE');
  return { realPath, identity: `${stat.dev}:${stat.ino}`, birth: readBirthTime(realPath, stat) };
}

/** The numbers that Linux uses for ext4, XFS, Btrfs and F2FS. */
const FILE_SYSTEMS_WITH_TRUE_BIRTH_TIMES = [0xef53, 0x58465342, 0x9123683e, 0xf2f52010];

/**
 * Returns when the file or folder was created, or null. The time is needed only on Linux, where a new folder may get
 * the number of a deleted folder. It is used only on the file systems above, which store it reliably. Some Linux
 * systems report the time of the last change instead: then both times of "/" are equal.
 */
function readBirthTime(realPath: string, { birthtimeNs }: Pick<BigIntStats, 'birthtimeNs'>): string | null {
  if (process.platform !== 'linux' || birthtimeNs === 0n) return null;
  if (!FILE_SYSTEMS_WITH_TRUE_BIRTH_TIMES.includes(statfsSync(realPath).type)) return null;
  const rootStat = statSync('/', { bigint: true });
  return rootStat.birthtimeNs === rootStat.ctimeNs ? null : String(birthtimeNs);
}

/** Whether the file was certainly created after `time`. False if its creation time is unknown. */
export function isCreatedAfter(
  folder: string,
  file: Pick<BigIntStats, 'birthtimeNs'>,
  time: string,
): boolean {
  const birth = readBirthTime(folder, file);
  return birth !== null && BigInt(birth) / 1_000_000n > BigInt(Date.parse(time));
}

/** Returns the recorded folder, or null if the folder is gone or another folder has taken its place. */
export function verifyRecordedFolder(recordedRoot: string, recorded: RecordedFolder): Folder | null {
  try {
    const folder = inspectFolder(recordedRoot);
    const hasSameIdentity =
      folder.identity === recorded.root_identity || isOnRenumberedDisk(folder, recorded.root_identity);
    return hasSameIdentity && isOfSameBirth(folder, recorded) ? folder : null;
  } catch {
    return null;
  }
}

/** Whether two folders were created at the same time. Also true if one of the times is unknown. */
export function isOfSameBirth({ birth }: Pick<Folder, 'birth'>, { root_birth }: RecordedFolder): boolean {
  return birth === null || root_birth === null || birth === root_birth;
}

/**
 * Returns the part of an identity that stays the same after a restart: the number of the folder. The number of the disk
 * may change on macOS and Linux.
 */
export function stableIdentityPart(identity: string): string {
  return identity.slice(identity.indexOf(':'));
}

/**
 * Whether the folder is the recorded one although its disk has another number now. False for the top folder of an
 * attached disk, because the top folders of different disks may have the same number.
 */
function isOnRenumberedDisk({ realPath, identity }: Folder, recordedIdentity: string): boolean {
  if (process.platform === 'win32' || stableIdentityPart(identity) !== stableIdentityPart(recordedIdentity))
    return false;
  const { dev } = statSync(path.dirname(realPath), { bigint: true });
  return identity.startsWith(`${dev}:`);
}

/**
 * Returns a hash that changes when the file is written or replaced. Callers send it with a change, to prove that they
 * have seen the current content.
 */
export function versionForStat({ dev, ino, size, mtimeNs }: BigIntStats): string {
  return createHash('sha256').update([dev, ino, size, mtimeNs].join(':')).digest('hex');
}

/** Returns the current version of the file, or null if nothing exists at the path. */
export function versionAt(target: string): string | null {
  const stat = statSync(target, { bigint: true, throwIfNoEntry: false });
  return stat ? versionForStat(stat) : null;
}

/**
 * Returns the same string for names that Windows or macOS may treat as the same name. Ignores letter case, and whether
 * an accent is a separate character.
 */
export function comparableName(name: string): string {
  return name.normalize().toLowerCase();
}

/** Whether two differently spelled paths lead to the same file, as on a disk that ignores letter case. */
export function isOtherSpelling(target: string, newTarget: string): boolean {
  if (target === newTarget || comparableName(target) !== comparableName(newTarget)) return false;
  const version = versionAt(target);
  return version !== null && version === versionAt(newTarget);
}

/** Throws if the file has changed since the caller saw it. An expected version of null means that there was no file. */
export function assertVersion(target: string, expectedVersion: string | null | undefined): void {
  if (versionAt(target) !== expectedVersion) throw storeError('VERSION_CONFLICT');
}
