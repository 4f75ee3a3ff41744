// The network session of the main window's page: how it connects, and what the page may ask of the machine.
import type { Session } from 'electron';
import { hasOrigin } from '../common/callerCheck.ts';
import type { DesktopHost } from '../desktopHost.ts';
import { mainPage } from '../shellState.ts';

/** Addresses of this machine that no proxy may see, whatever the system's settings say. */
export const LOOPBACK_PROXY_BYPASS = '<local>;<-loopback>;127.0.0.1;localhost;[::1]';

/** Copying answers, notices of finished work, and reading a document over the whole screen. */
const PERMISSIONS_OF_THE_UI = new Set(['clipboard-sanitized-write', 'notifications', 'fullscreen']);

export async function configureSession(host: DesktopHost, session: Session): Promise<void> {
  const { runMode, state } = host;
  await session.setProxy(
    runMode.isPackagedWindows
      ? { mode: 'direct' }
      : { mode: 'system', proxyBypassRules: LOOPBACK_PROXY_BYPASS },
  );

  const isGranted = (page: unknown, permission: string, url: string) =>
    PERMISSIONS_OF_THE_UI.has(permission) &&
    page !== null &&
    page === mainPage(state) &&
    hasOrigin(url, state.currentRendererOrigin);

  session.setPermissionRequestHandler((page, permission, decide, details) =>
    decide(isGranted(page, permission, details.requestingUrl)),
  );
  // Without an answer of its own, the check that precedes a request would grant everything. The platform names no page
  // when it checks for notifications; the origin then tells whether the UI asks.
  session.setPermissionCheckHandler((page, permission, origin) =>
    isGranted(page ?? mainPage(state), permission, origin),
  );
}
