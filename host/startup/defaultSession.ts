// Sets up the Electron session of the main window's page: its proxy settings, and the permissions that the page gets.
import type { Session } from 'electron';
import { hasOrigin } from '../common/callerCheck.ts';
import type { DesktopHost } from '../desktopHost.ts';
import { mainPage } from '../shellState.ts';

/** No proxy is used for these: this computer's own addresses, and host names without a dot. */
export const LOOPBACK_PROXY_BYPASS = '<local>;<-loopback>;127.0.0.1;localhost;[::1]';

/** The page may copy text, show notifications and use the full screen. All other permissions are refused. */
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
  // Without this handler, Electron grants almost every permission that a page checks. For notifications, `page` is
  // null, so only the origin is compared.
  session.setPermissionCheckHandler((page, permission, origin) =>
    isGranted(page ?? mainPage(state), permission, origin),
  );
}
