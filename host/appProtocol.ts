// The URL scheme from which the main window loads the web UI. Requests for the backend are forwarded. All other
// requests are answered with the page's files.
import type { Protocol } from 'electron';
import { errorText } from './common/errorText.ts';
import { createTextResponse, forwardFetchRequest } from './forward.ts';
import { matchProxyRule, type ProxyRule, resolveProxyRules } from './proxy.config.ts';
import { resolveRendererFilePath, serveRendererFile } from './staticPath.ts';

const APP_PROTOCOL = 'tqxapp';
const APP_PROTOCOL_HOST = 'bundle';
export const APP_PROTOCOL_ORIGIN = `${APP_PROTOCOL}://${APP_PROTOCOL_HOST}`;
export const APP_START_URL = `${APP_PROTOCOL_ORIGIN}/index.html`;

/**
 * Gives pages with this URL scheme the rights of secure web pages, for example to use `fetch`. Electron allows this
 * only before it is ready.
 */
export function registerPrivilegedAppScheme(protocol: Protocol): void {
  const privileges = {
    standard: true,
    secure: true,
    supportFetchAPI: true,
    corsEnabled: true,
    bypassCSP: true,
  };
  protocol.registerSchemesAsPrivileged([{ scheme: APP_PROTOCOL, privileges }]);
}

/**
 * Answers all requests to the scheme. A second call changes nothing: the first folder and forwarding rules stay in use.
 */
export function registerAppProtocolHandler(
  protocol: Protocol,
  staticDir: string,
  env: NodeJS.ProcessEnv,
): void {
  if (protocol.isProtocolHandled(APP_PROTOCOL)) return;
  const rules = resolveProxyRules(env);
  protocol.handle(APP_PROTOCOL, (request) => handleAppProtocolRequest(request, staticDir, rules));
}

export async function handleAppProtocolRequest(
  request: Request,
  staticDir: string,
  rules: readonly ProxyRule[],
): Promise<Response> {
  try {
    const url = new URL(request.url);
    const rule = matchProxyRule(url.pathname, rules);
    if (rule) return await forwardFetchRequest(request, rule, url);
    const filePath = resolveRendererFilePath(staticDir, url.pathname);
    return filePath === null
      ? createTextResponse(404, 'Not found')
      : serveRendererFile(filePath, request.method);
  } catch (error) {
    console.error(`[desktop-protocol] ${errorText(error) || 'Internal error'}`);
    return createTextResponse(500, 'Internal error');
  }
}
