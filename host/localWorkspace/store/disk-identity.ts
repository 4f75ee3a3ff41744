// How folders and files are known again, whatever path leads to them.
import { createHash } from 'node:crypto';
import { type BigIntStats, realpathSync, statfsSync, statSync } from 'node:fs';
import path from 'node:path';
import { storeError } from './errors.ts';

export interface Folder {
  /** All links followed. */
  readonly realPath: string;
  /** Tells the folder from another one that takes its place under the same path. */
  readonly identity: string;
  /** When it was made, in nanoseconds; null where that tells nothing. */
  readonly birth: string | null;
}

/** What a workspace's row tells of its folder. */
export interface RecordedFolder {
  readonly root_identity: string;
  readonly root_birth: string | null;
}

/** Fails with the file system's error when nothing is there. */
export function inspectFolder(folder: string): Folder {
  const realPath = realpathSync(folder);
  const stat = statSync(realPath, { bigint: true });
  if (!stat.isDirectory()) throw storeError('WORKSPACE_UNAVAILABLE');
  return { realPath, identity: `${stat.dev}:${stat.ino}`, birth: birthOf(realPath, stat) };
}

/** ext4, XFS, Btrfs and F2FS, by Linux's numbers. */
const FILE_SYSTEMS_WITH_TRUE_BIRTH_TIMES = [0xef53, 0x58465342, 0x9123683e, 0xf2f52010];

/**
 * Only Linux gives the number of a deleted folder to the next one, and only its own disks never change a time of birth:
 * file servers may guess it from the last uses, and exFAT tells when the disk was connected. Where the system can't be
 * asked for it, the last change is told instead; so it is for "/" then, which has surely changed since it was made.
 */
function birthOf(realPath: string, { birthtimeNs }: Pick<BigIntStats, 'birthtimeNs'>): string | null {
  if (process.platform !== 'linux' || birthtimeNs === 0n) return null;
  if (!FILE_SYSTEMS_WITH_TRUE_BIRTH_TIMES.includes(statfsSync(realPath).type)) return null;
  const rootStat = statSync('/', { bigint: true });
  return rootStat.birthtimeNs === rootStat.ctimeNs ? null : String(birthtimeNs);
}

/** Whether a file below the folder was surely made after that time. */
export function isCreatedAfter(
  folder: string,
  file: Pick<BigIntStats, 'birthtimeNs'>,
  time: string,
): boolean {
  const birth = birthOf(folder, file);
  return birth !== null && BigInt(birth) / 1_000_000n > BigInt(Date.parse(time));
}

/** The recorded folder, or null when it is gone or another one has taken its place. */
export function findRecordedFolder(recordedRoot: string, recorded: RecordedFolder): Folder | null {
  try {
    const folder = inspectFolder(recordedRoot);
    const hasSameIdentity =
      folder.identity === recorded.root_identity || isOnRenumberedDisk(folder, recorded.root_identity);
    return hasSameIdentity && isOfSameBirth(folder, recorded) ? folder : null;
  } catch {
    return null;
  }
}

/** True as well where one of the two times isn't known. */
export function isOfSameBirth({ birth }: Pick<Folder, 'birth'>, { root_birth }: RecordedFolder): boolean {
  return birth === null || root_birth === null || birth === root_birth;
}

/** The part of an identity that outlasts a restart: macOS and Linux may number their disks anew with each one. */
export function stableIdentityPart(identity: string): string {
  return identity.slice(identity.indexOf(':'));
}

/** Asked of what lies at the recorded path. The topmost folders of all disks are alike: there only the disk tells. */
function isOnRenumberedDisk({ realPath, identity }: Folder, recordedIdentity: string): boolean {
  if (process.platform === 'win32' || stableIdentityPart(identity) !== stableIdentityPart(recordedIdentity))
    return false;
  const { dev } = statSync(path.dirname(realPath), { bigint: true });
  return identity.startsWith(`${dev}:`);
}

/** Changes with every write to the file; callers hand it back to prove that they saw the current one. */
export function versionForStat({ dev, ino, size, mtimeNs }: BigIntStats): string {
  return createHash('sha256').update([dev, ino, size, mtimeNs].join(':')).digest('hex');
}

/** The version of what is there now, or null where nothing is. */
export function versionAt(target: string): string | null {
  const stat = statSync(target, { bigint: true, throwIfNoEntry: false });
  return stat ? versionForStat(stat) : null;
}

/** Equal for names that Windows and macOS take for one: they ignore letter case and how accents are composed. */
export function comparableName(name: string): string {
  return name.normalize().toLowerCase();
}

/** Whether one file is found under both names. */
export function isOtherSpelling(target: string, newTarget: string): boolean {
  if (target === newTarget || comparableName(target) !== comparableName(newTarget)) return false;
  const version = versionAt(target);
  return version !== null && version === versionAt(newTarget);
}

/** Fails unless what is there is still what the caller saw, be it nothing. */
export function assertVersion(target: string, expectedVersion: string | null | undefined): void {
  if (versionAt(target) !== expectedVersion) throw storeError('VERSION_CONFLICT');
}
