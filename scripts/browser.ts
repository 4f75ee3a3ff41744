// Finds the Chromium with which the stand-in shell and the tests show the page. If Chromium or a Chinese font is
// missing, installs both from the system's packages if that is possible.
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

/**
 * Returns the path of the browser's program: CHROMIUM_PATH, or else the first browser found. Throws if there is no
 * browser.
 */
export function browserProgram(): string {
  const program = process.env.CHROMIUM_PATH || findBrowser();
  if (!program) throw new Error(BROWSER_MISSING);
  return program;
}

/**
 * Makes sure that a browser is installed. Call this before opening any window. Ends the process if there is no browser.
 */
export function ensureBrowser(): void {
  const configuredPath = process.env.CHROMIUM_PATH;
  if (configuredPath && !isProgram(configuredPath)) {
    console.error(
      `Chromium is missing: CHROMIUM_PATH names ${configuredPath}, which is no program. Correct or unset it.`,
    );
    process.exit(1);
  }
  if (!(hasBrowser() && hasChineseFont()) && canInstall()) {
    console.log(`Installing ${SYSTEM_PACKAGES.join(', ')} from the system's packages …`);
    // Finishes an earlier installation that was interrupted. Until then, apt-get can't install anything.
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
  // Doesn't use `process.platform`, because the stand-in shell may change this value to imitate another system.
  const suffix = path === path.win32 ? '.exe' : '';
  const folders = (process.env.PATH ?? '').split(path.delimiter).filter(Boolean);
  const candidates = BROWSER_COMMANDS.flatMap((command) =>
    folders.map((folder) => path.join(folder, command + suffix)),
  );
  return [...candidates, ...USUAL_PATHS].find(isProgram);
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

/** Assumes that all systems except Linux have a Chinese font. */
function hasChineseFont(): boolean {
  if (process.platform !== 'linux') return true;
  return Boolean(spawnSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' }).stdout?.trim());
}

function canInstall(): boolean {
  return process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
}

/** Runs dpkg or apt-get so that they ask the user no questions. */
function runInstaller(program: string, ...args: string[]): void {
  spawnSync(program, args, {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
