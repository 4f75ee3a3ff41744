// Finds the Chromium that the stand-in shell and the page tests drive, and installs it from the system's packages where it
// is missing and that is possible; a Chinese font likewise.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, statSync } from 'node:fs';
import path from 'node:path';

const BROWSER_COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'chrome',
  'msedge',
];
const USUAL_PATHS = [
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
];
const SYSTEM_PACKAGES = ['chromium', 'fontconfig', 'fonts-noto-cjk'];
const BROWSER_MISSING =
  `Chromium is missing. Install it (on Debian: apt-get install ${SYSTEM_PACKAGES.join(' ')}) ` +
  'or name its program in CHROMIUM_PATH.';
const FONT_MISSING =
  'No Chinese font is installed, so the window shows boxes for text (on Debian: apt-get install fonts-noto-cjk).';

/** The browser's program: the one that CHROMIUM_PATH names, else the first one found. Throws where there is none. */
export function browserProgram(): string {
  const program = process.env.CHROMIUM_PATH || findBrowser();
  if (!program) throw new Error(BROWSER_MISSING);
  return program;
}

/** Call it once before anything that opens a window. Ends the process where no browser can be had. */
export function provideBrowser(): void {
  const configuredPath = process.env.CHROMIUM_PATH;
  if (configuredPath && !isProgram(configuredPath)) {
    console.error(
      `Chromium is missing: CHROMIUM_PATH names ${configuredPath}, which is no program. Correct or unset it.`,
    );
    process.exit(1);
  }
  if (!(hasBrowser() && hasChineseFont()) && canInstall()) {
    console.log(`Installing ${SYSTEM_PACKAGES.join(', ')} from the system's packages …`);
    // An installation that was killed would keep apt-get from any other.
    runInstaller('dpkg', '--force-confdef', '--force-confold', '--configure', '-a');
    runInstaller('apt-get', 'update');
    runInstaller('apt-get', 'install', '--yes', '--no-install-recommends', ...SYSTEM_PACKAGES);
  }
  if (!hasChineseFont()) console.warn(FONT_MISSING);
  if (hasBrowser()) return;
  console.error(BROWSER_MISSING);
  process.exit(1);
}

function findBrowser(): string | undefined {
  // Asked this way because a run may pass for one on another system.
  const suffix = path === path.win32 ? '.exe' : '';
  const folders = (process.env.PATH ?? '').split(path.delimiter).filter(Boolean);
  const onPath = BROWSER_COMMANDS.flatMap((command) =>
    folders.map((folder) => path.join(folder, command + suffix)),
  );
  return [...onPath, ...USUAL_PATHS].find(isProgram);
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

function hasBrowser(): boolean {
  return Boolean(process.env.CHROMIUM_PATH || findBrowser());
}

/** Only Linux may come without one. */
function hasChineseFont(): boolean {
  if (process.platform !== 'linux') return true;
  return Boolean(spawnSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' }).stdout?.trim());
}

function canInstall(): boolean {
  return process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
}

/** Asks nothing. */
function runInstaller(program: string, ...args: string[]): void {
  spawnSync(program, args, {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
