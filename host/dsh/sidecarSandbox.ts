// The engine's private folder: the same one for every run, below the temporary directory. In it each session has one of
// its own, where what the engine writes at relative paths lands. Nobody else may read it, fill it or make it a link to
// somewhere else.
import { hash } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readdirSync, type Stats } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { resolveRunMode } from '../common/application.ts';
import { removeTree } from '../common/removal.ts';
import { createSlot } from '../common/sharedSlot.ts';

export const SIDECAR_SANDBOX_DIR_NAME = 'hollarvine-dsh-sandbox';
const OWNER_ONLY_MODE = 0o700;
/** Enough to tell all sessions apart, and short: Windows limits the length of whole paths. */
const FOLDER_NAME_LENGTH = 32;
/** Windows has none; the temporary directory is each user's own there. */
const USER_ID = process.getuid?.() ?? null;

export interface SandboxFs {
  /** Of the entry itself, a link not followed; null where there is none. */
  status(file: string): Pick<Stats, 'isDirectory' | 'uid'> | null;
  /** Creates missing parents too. */
  makeDirectory(directory: string, mode: number): void;
  setMode(directory: string, mode: number): void;
  list(directory: string): string[];
  /** Removes the entry with all below it; a missing one is no error. */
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
  /** A development run keeps out of the installed application's folder. */
  readonly isDev?: boolean;
}

export interface SidecarSandboxController {
  /** Worked out on the first call and then kept. */
  root(): string;
  /** The root, which exists afterwards and is open to this user alone; throws where that can't be had. */
  ensureRoot(): string;
  /** The session's folder, likewise. */
  ensureSessionFolder(sessionId: string): string;
  clean(): void;
}

/** One without folders for sessions has them all work in the root. */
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
      // The agent itself may have put a link in its place.
      fs.remove(folder);
      fs.makeDirectory(folder, OWNER_ONLY_MODE);
      return folder;
    },
    clean: () => void cleanSidecarSandbox(deps),
  };
}

/** The one answer to where the sandbox is. Its usual name may be taken in a temporary directory of all users. */
export function resolveSidecarSandboxRoot(deps: SidecarSandboxDeps = {}): string {
  const { tempDir = defaultTempDir, fs = realSandboxFs } = deps;
  const isDev = deps.isDev ?? resolveRunMode(process.env, process.platform).isDev;
  const root = path.join(tempDir(), SIDECAR_SANDBOX_DIR_NAME + (isDev ? '-dev' : ''));
  return fs.status(root) === null || isOwnDirectory(fs, root) ? root : `${root}-${USER_ID}`;
}

/** The one answer to which folder is a session's. Its id comes from the page, and may hold anything. */
export function sessionFolderOf(sandboxRoot: string, sessionId: string): string {
  return path.join(sandboxRoot, hash('sha256', sessionId).slice(0, FOLDER_NAME_LENGTH));
}

/** Removes everything in the sandbox, which itself stays. False where there is none; throws when something is left. */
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
  return status?.isDirectory() === true && (USER_ID === null || status.uid === USER_ID);
}

const shellTempDir = createSlot<() => string>('last');
/** Names the desktop shell's own temporary directory, where the host runs inside a shell. */
export const registerShellTempDir = shellTempDir.register;

export function defaultTempDir(): string {
  try {
    return shellTempDir.get()?.() || tmpdir();
  } catch {
    return tmpdir();
  }
}
