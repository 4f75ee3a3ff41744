// The Chromium browser that shows the application's windows. Each window is a page of this browser, which starts with
// the first window.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { pause } from '../../host/common/clock.ts';
import { removeFile } from '../../host/common/removal.ts';
import { browserProgram } from '../../scripts/browser.ts';
import { app } from './app.ts';
import { fromBrowserUrl, SCHEME_HOSTS, schemeServerPort } from './schemes.ts';
import type { StandInSession } from './sessions.ts';
import { settings } from './settings.ts';

const CLOSING_LIMIT_MS = 5000;

let browserContext: Promise<BrowserContext> | null = null;
const usedPages = new WeakSet<Page>();
const contextsBySession = new WeakMap<StandInSession, Promise<BrowserContext>>();

/**
 * Opens a browser page for a window, or for a web page that is embedded in a window. A session with a partition name
 * shares no cookies or other data with the rest of the browser.
 */
export async function openPage(session: StandInSession): Promise<Page> {
  browserContext ??= launchBrowser().catch(exitWithoutBrowser);
  const browser = await browserContext;
  if (session.partition) return (await partitionContext(browser, session)).newPage();
  const page = browser.pages().find((candidate) => !usedPages.has(candidate)) ?? (await browser.newPage());
  usedPages.add(page);
  return page;
}

function partitionContext(browser: BrowserContext, session: StandInSession): Promise<BrowserContext> {
  const context = contextsBySession.get(session) ?? openPartition(browser, session);
  contextsBySession.set(session, context);
  return context;
}

async function openPartition(browser: BrowserContext, session: StandInSession): Promise<BrowserContext> {
  const context = await browser.browser()!.newContext();
  await context.route('**', async (route) => {
    const isCancelled = await session.isRequestCancelled(fromBrowserUrl(route.request().url()));
    await (isCancelled ? route.abort('blockedbyclient') : route.fallback());
  });
  return context;
}

/** Closes the browser. Doesn't wait forever: the application must be able to end even if the browser hangs. */
export async function closeBrowser(): Promise<void> {
  const closing = browserContext?.then((browser) => browser.close()).catch(() => {});
  await Promise.race([closing, pause(CLOSING_LIMIT_MS)]);
}

/** Returns the folder for the browser's data. Its preferences stop the browser from offering to translate pages. */
function createProfile(): string {
  const profile = path.join(app.getPath('userData'), 'shell-browser');
  const preferences = path.join(profile, 'Default/Preferences');
  if (!existsSync(preferences)) {
    mkdirSync(path.dirname(preferences), { recursive: true });
    writeFileSync(preferences, JSON.stringify({ translate: { enabled: false } }));
  }
  // After a power cut, the browser's lock file is still there. If the computer's name has changed since then, the
  // browser would refuse to start. The file can be removed, because the application allows only one instance for each
  // data folder.
  removeFile(path.join(profile, 'SingletonLock'));
  return profile;
}

/** Sets a UTF-8 locale if there is none. Without it, the browser saves a download with a Chinese name as "download". */
function withUtf8Locale(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  return /utf-?8/i.test(locale) ? env : { ...env, LC_ALL: 'C.UTF-8' };
}

/**
 * Prints why the browser didn't start, and ends the application. Without a browser, the user couldn't see or close the
 * host's error dialog.
 */
function exitWithoutBrowser(error: Error): Promise<never> {
  const [output] = error.message.split('Call log:') as [string];
  const browserErrors = output.match(/(?<=\[err\] ).+/g) ?? [];
  process.stderr.write([`Chromium doesn't start: ${browserProgram()}`, ...browserErrors, ''].join('\n'));
  browserContext = null;
  app.exit(1);
  return new Promise(() => {});
}

async function launchBrowser(): Promise<BrowserContext> {
  const [width, height] = settings.workArea.split('x').map(Number) as [number, number];
  const browser = await chromium.launchPersistentContext(createProfile(), {
    executablePath: browserProgram(),
    headless: settings.isHeadless,
    viewport: settings.isHeadless ? { width, height } : null,
    // Without a screen, the CPU draws every frame: even a small animation would keep a whole core busy.
    reducedMotion: settings.isHeadless ? 'reduce' : null,
    locale: app.commandLine.getSwitchValue('lang') || undefined,
    env: withUtf8Locale(process.env),
    // The application handles these signals itself: see app.ts.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      // Stops the browser from showing a warning about the switches below.
      '--test-type',
      `--host-resolver-rules=MAP ${SCHEME_HOSTS}:80 127.0.0.1:${await schemeServerPort()}`,
      // Opens a window without address bar and tabs.
      `--app=data:text/html,<title>${encodeURIComponent(app.name)}</title>`,
      // Tests look at the page through this port; the browser writes its number into the profile folder.
      ...(process.send ? ['--remote-debugging-port=0'] : []),
    ],
  });
  browser.on('close', () => {
    browserContext = null;
  });
  return browser;
}
