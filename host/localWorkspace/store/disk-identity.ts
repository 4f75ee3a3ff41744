// How folders and files are known again, whatever path leads to them.
import { createHash } from 'node:crypto';
import { type BigIntStats, realpathSync, statSync } from 'node:fs';
import path from 'node:path';
import { storeError } from './errors.ts';

export interface Folder {
  /** All links followed. */
  readonly realPath: string;
  /** Tells the folder from another one that takes its place under the same path. */
  readonly identity: string;
}

/** Fails with the file system's error when nothing is there. */
export function inspectFolder(folder: string): Folder {
  const realPath = realpathSync(folder);
  const stat = statSync(realPath, { bigint: true });
  if (!stat.isDirectory()) throw storeError('WORKSPACE_UNAVAILABLE');
  return { realPath, identity: `${stat.dev}:${stat.ino}` };
}

/** The real path of a recorded folder, or null when it is gone or another one has taken its place. */
export function findRecordedFolder(recordedRoot: string, identity: string): string | null {
  try {
    const folder = inspectFolder(recordedRoot);
    return folder.identity === identity || isRenumbered(folder, identity) ? folder.realPath : null;
  } catch {
    return null;
  }
}

/** The part of an identity that outlasts a restart: macOS and Linux may number their disks anew with each one. */
export function lastingPart(identity: string): string {
  return identity.slice(identity.indexOf(':'));
}

/** Asked of what lies at the recorded path. The topmost folders of all disks are alike: there only the disk tells. */
function isRenumbered({ realPath, identity }: Folder, recorded: string): boolean {
  if (process.platform === 'win32' || lastingPart(identity) !== lastingPart(recorded)) return false;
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

/** Whether one file is found under both names: Windows and macOS ignore letter case and how accents are composed. */
export function isOtherSpelling(target: string, newTarget: string): boolean {
  const [old, wanted] = [target, newTarget].map((name) => name.normalize().toLowerCase());
  return target !== newTarget && old === wanted && versionAt(target) === versionAt(newTarget);
}

/** Fails unless what is there is still what the caller saw, be it nothing. */
export function assertVersion(target: string, seen: string | null | undefined): void {
  if (versionAt(target) !== seen) throw storeError('VERSION_CONFLICT');
}
