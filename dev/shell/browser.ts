// The Chromium behind the windows: started with the first one, each window is one of its pages.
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

/** A page of its own for a window, or for a guest, whose session shares nothing with the others. */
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

/** Settles in any case: a browser that hangs must not keep the application from ending. */
export async function closeBrowser(): Promise<void> {
  const closed = browserContext?.then((browser) => browser.close()).catch(() => {});
  await Promise.race([closed, pause(CLOSING_LIMIT_MS)]);
}

/** The folder of the browser's own data, with the setting that keeps it from offering translations. */
function createProfile(): string {
  const profile = path.join(app.getPath('userData'), 'shell-browser');
  const preferences = path.join(profile, 'Default/Preferences');
  if (!existsSync(preferences)) {
    mkdirSync(path.dirname(preferences), { recursive: true });
    writeFileSync(preferences, JSON.stringify({ translate: { enabled: false } }));
  }
  // A power cut leaves it behind, and where the computer has another name since, the browser would refuse to start. The
  // application has made sure that no other run is on this folder.
  removeFile(path.join(profile, 'SingletonLock'));
  return profile;
}

/** Otherwise a download with a Chinese name is called "download". The first of the three that is set holds. */
function withUtf8Locale(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  return /utf-?8/i.test(locale) ? env : { ...env, LC_ALL: 'C.UTF-8' };
}

/** No window could tell it, and the host's message would wait for a click. */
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
    // Without a screen the processor draws every frame, and a single dot that moves takes a whole core.
    reducedMotion: settings.isHeadless ? 'reduce' : null,
    locale: app.commandLine.getSwitchValue('lang') || undefined,
    env: withUtf8Locale(process.env),
    // The host decides what a signal means.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      // Keeps the browser from warning the user of the switches below.
      '--test-type',
      `--host-resolver-rules=MAP ${SCHEME_HOSTS}:80 127.0.0.1:${await schemeServerPort()}`,
      // A window without address bar or tabs.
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
