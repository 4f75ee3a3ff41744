// Where a forwarded request goes: the rule's target joined with the path and query that the page asked for.
import type { ProxyRule } from './proxy.config.ts';

/** The incoming path behind the target's own path; each is used alone where the other says nothing. */
export function joinProxyPath(targetPath: string, incomingPath: string): string {
  const incoming = incomingPath.startsWith('/') ? incomingPath : `/${incomingPath}`;
  return targetPath === '' || targetPath === '/' ? incoming : targetPath.replace(/\/$/, '') + incoming;
}

export interface UpstreamAddress {
  /** Scheme, host and port. */
  readonly server: URL;
  /** Path and query, kept as text: parsing them once more would rewrite what the page signed or encoded. */
  readonly path: string;
}

/** `query` comes with its "?". Throws when the rule's target is no URL. */
export function resolveTargetUrl(rule: ProxyRule, requestPath: string, query: string): UpstreamAddress {
  const target = new URL(rule.target);
  const path = joinProxyPath(target.pathname, rule.rewrite?.(requestPath) ?? requestPath);
  return { server: new URL(`${target.protocol}//${target.host}`), path: path + query };
}
