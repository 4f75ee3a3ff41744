// Builds the address of a forwarded request from the rule's target and the path and query of the page's request.
import type { ProxyRule } from './proxy.config.ts';

/** Appends the request's path to the path of the target, with one slash between them. */
export function joinProxyPath(targetPath: string, incomingPath: string): string {
  const incoming = incomingPath.startsWith('/') ? incomingPath : `/${incomingPath}`;
  return targetPath === '' || targetPath === '/' ? incoming : targetPath.replace(/\/$/, '') + incoming;
}

export interface UpstreamAddress {
  /** Scheme, host and port. */
  readonly server: URL;
  /** Path and query. Parsing them as a URL could change their encoding, which may be part of a signature. */
  readonly path: string;
}

/**
 * Returns the address to which a request is forwarded. `query` must be empty or begin with "?". Throws if the rule's
 * target isn't a valid URL.
 */
export function resolveTargetUrl(rule: ProxyRule, requestPath: string, query: string): UpstreamAddress {
  const target = new URL(rule.target);
  const path = joinProxyPath(target.pathname, rule.rewrite?.(requestPath) ?? requestPath);
  return { server: new URL(`${target.protocol}//${target.host}`), path: path + query };
}
