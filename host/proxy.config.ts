// Says which requests of the page are forwarded to the backend, and to which address. The page sends them to its own
// origin, so the browser's cross-origin rules don't apply.
import { backendOrigins } from './common/backendOrigins.ts';

export interface ProxyRule {
  /** The rule applies to this path and to all paths below it. */
  readonly prefix: string;
  /** The URL of the server that gets the requests. It may contain a path, which is put before the request's path. */
  readonly target: string;
  /** The server gets this as the request's origin, instead of the page's own origin. */
  readonly origin: string;
  readonly rewrite?: (path: string) => string;
  /** The request fails if the server sends nothing for this long. */
  readonly timeoutMs: number;
}

/** Returns the rules in the order in which they are tried. Environment variables can replace the targets. */
export function resolveProxyRules(env: NodeJS.ProcessEnv): readonly ProxyRule[] {
  const { web, businessApi } = backendOrigins(env);
  const datacenter = env['MORVELIN_PROXY_DATACENTER'] || web;
  return [
    {
      prefix: '/lawyer-api',
      target: env['MORVELIN_PROXY_LAWYER'] || businessApi,
      origin: web,
      timeoutMs: 60_000,
    },
    {
      prefix: '/morvelin',
      target: env['MORVELIN_PROXY_MORVELIN'] || web,
      origin: web,
      timeoutMs: 120_000,
    },
    {
      prefix: '/datacenter',
      target: datacenter,
      origin: web,
      // If the target already ends with `/datacenter`, remove this prefix from the request's path: otherwise, the
      // server would get the prefix twice.
      rewrite: pathMatches(datacenter, /\/datacenter\/?$/) ? createPrefixRemover('/datacenter') : undefined,
      timeoutMs: 120_000,
    },
    {
      prefix: '/api',
      target: env['MORVELIN_PROXY_BIZ'] || businessApi,
      origin: web,
      rewrite: createPrefixRemover('/api'),
      timeoutMs: 60_000,
    },
  ];
}

export function matchProxyRule(path: string, rules: readonly ProxyRule[]): ProxyRule | undefined {
  return rules.find(({ prefix }) => path === prefix || path.startsWith(`${prefix}/`));
}

function createPrefixRemover(prefix: string): (path: string) => string {
  return (path) => (path.startsWith(prefix) ? path.slice(prefix.length) : path);
}

function pathMatches(url: string, pattern: RegExp): boolean {
  return URL.canParse(url) && pattern.test(new URL(url).pathname);
}
