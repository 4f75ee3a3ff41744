// The sandbox is the engine's working folder, inside the folder for temporary files. It contains one folder for each
// session, where the engine saves files with relative paths. Other users of the computer can't read the sandbox, write
// to it or replace it by a link.
import { hash } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readdirSync, type Stats } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { resolveRunMode } from '../common/application.ts';
import { removeTree } from '../common/removal.ts';
import { createSlot } from '../common/sharedSlot.ts';

export const SIDECAR_SANDBOX_DIR_NAME = 'hollarvine-dsh-sandbox';
const OWNER_ONLY_MODE = 0o700;
/** Long enough for unique names, but short, because Windows limits the length of paths. */
const FOLDER_NAME_LENGTH = 32;
/** Null on Windows, where each user has his own folder for temporary files. */
const OS_USER_ID = process.getuid?.() ?? null;

export interface SandboxFs {
  /** Doesn't follow links. Returns null if the path doesn't exist. */
  status(file: string): Pick<Stats, 'isDirectory' | 'uid'> | null;
  /** Also creates missing parent folders. */
  makeDirectory(directory: string, mode: number): void;
  setMode(directory: string, mode: number): void;
  list(directory: string): string[];
  /** Deletes a file, or a folder with everything in it. Does nothing if the path doesn't exist. */
  remove(file: string): void;
}

export const realSandboxFs: SandboxFs = {
  status: (file) => lstatSync(file, { throwIfNoEntry: false }) ?? null,
  makeDirectory: (directory, mode) => void mkdirSync(directory, { recursive: true, mode }),
  setMode: chmodSync,
  list: (directory) => readdirSync(directory),
  remove: (file) => removeTree(file),
};

export interface SidecarSandboxDeps {
  readonly tempDir?: () => string;
  readonly fs?: SandboxFs;
  /** A development run uses another folder than the installed application. */
  readonly isDev?: boolean;
}

export interface SidecarSandboxController {
  /** Returns the path of the sandbox, which is determined only once. */
  root(): string;
  /**
   * Returns the root folder. Creates it if it is missing, and lets only the current user open it. Throws if that fails.
   */
  ensureRoot(): string;
  /** Returns the session's own folder, and creates it if it is missing. */
  ensureSessionFolder(sessionId: string): string;
  clean(): void;
}

/**
 * The sandbox as the engine's manager uses it. In tests, `ensureSessionFolder` may be missing: then all sessions work
 * in the root folder.
 */
export type InjectedSandbox = Omit<SidecarSandboxController, 'ensureSessionFolder'> &
  Partial<SidecarSandboxController>;

export function createSidecarSandboxController(deps: SidecarSandboxDeps = {}): SidecarSandboxController {
  const { fs = realSandboxFs } = deps;
  let cachedRoot: string | null = null;

  function root(): string {
    cachedRoot ??= resolveSidecarSandboxRoot(deps);
    return cachedRoot;
  }

  function ensureRoot(): string {
    if (fs.status(root()) === null) fs.makeDirectory(root(), OWNER_ONLY_MODE);
    if (!isOwnDirectory(fs, root())) throw new Error(`the sandbox folder belongs to someone else: ${root()}`);
    fs.setMode(root(), OWNER_ONLY_MODE);
    return root();
  }

  return {
    root,
    ensureRoot,
    ensureSessionFolder(sessionId) {
      const folder = sessionFolderOf(ensureRoot(), sessionId);
      if (isOwnDirectory(fs, folder)) return folder;
      // Deletes anything else at this path: the agent may have replaced the folder by a link.
      fs.remove(folder);
      fs.makeDirectory(folder, OWNER_ONLY_MODE);
      return folder;
    },
    clean: () => void cleanSidecarSandbox(deps),
  };
}

/**
 * Returns the path of the sandbox. If the usual name is taken, for example by another user of the computer, the path
 * ends with the current user's id.
 */
export function resolveSidecarSandboxRoot(deps: SidecarSandboxDeps = {}): string {
  const { tempDir = defaultTempDir, fs = realSandboxFs } = deps;
  const isDev = deps.isDev ?? resolveRunMode(process.env, process.platform).isDev;
  const root = path.join(tempDir(), SIDECAR_SANDBOX_DIR_NAME + (isDev ? '-dev' : ''));
  return fs.status(root) === null || isOwnDirectory(fs, root) ? root : `${root}-${OS_USER_ID}`;
}

/** Returns the path of a session's folder. The id may contain any characters, so the folder's name is a hash. */
export function sessionFolderOf(sandboxRoot: string, sessionId: string): string {
  return path.join(sandboxRoot, hash('sha256', sessionId).slice(0, FOLDER_NAME_LENGTH));
}

/**
 * Deletes everything in the sandbox, but not the sandbox itself. Returns false if there is no sandbox. Throws if
 * something couldn't be deleted.
 */
export function cleanSidecarSandbox(deps: SidecarSandboxDeps = {}): boolean {
  const { fs = realSandboxFs } = deps;
  const root = resolveSidecarSandboxRoot(deps);
  if (!isOwnDirectory(fs, root)) return false;
  const failures: unknown[] = [];
  for (const name of fs.list(root)) {
    try {
      fs.remove(path.join(root, name));
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return true;
}

function isOwnDirectory(fs: SandboxFs, directory: string): boolean {
  const status = fs.status(directory);
  return status?.isDirectory() === true && (OS_USER_ID === null || status.uid === OS_USER_ID);
}

const hostTempDir = createSlot<() => string>('last');
/**
 * Sets a function that returns the desktop shell's folder for temporary files. Without it, the system's folder is used.
 */
export const registerHostTempDir = hostTempDir.register;

export function defaultTempDir(): string {
  try {
    return hostTempDir.get()?.() || tmpdir();
  } catch {
    return tmpdir();
  }
}
