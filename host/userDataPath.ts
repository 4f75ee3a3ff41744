// Chooses the folder for the user's data. Development runs must not use the folder of the installed application.
import { join, resolve } from 'node:path';

export interface UserDataPathInput {
  readonly isDev: boolean;
  /** Value of MORVELIN_USER_DATA_DIR. */
  readonly envValue: string | undefined;
  readonly appDataDir: string;
  readonly productName: string;
}

export interface UserDataPath {
  readonly path: string;
  readonly source: 'official' | 'dev-default' | 'dev-configured';
  /** Present when the configured directory must not be used. */
  readonly rejected?: { readonly reason: string };
}

export function resolveUserDataPath(input: UserDataPathInput): UserDataPath {
  const officialPath = join(input.appDataDir, input.productName);
  if (!input.isDev) return { path: officialPath, source: 'official' };
  const configuredPath = input.envValue?.trim() ?? '';
  if (configuredPath === '') return { path: `${officialPath}-Dev`, source: 'dev-default' };
  const path = resolve(configuredPath);
  if (!isSameUserDataPath(path, officialPath)) return { path, source: 'dev-configured' };
  const reason = 'MORVELIN_USER_DATA_DIR 配置指向正式应用数据目录，已拒绝启动以保护正式数据';
  return { path, source: 'dev-configured', rejected: { reason } };
}

/** Compares two paths and ignores letter case: on Windows and macOS, "Data" and "data" are usually the same folder. */
export function isSameUserDataPath(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}
