// Which of the page's requests go to the maker's backend, and where. The page calls its backend on its own
// origin, so it never meets cross-origin rules.
import { backendOrigins } from './common/backendOrigins.ts';

export interface ProxyRule {
  /** Path that selects the rule, alone or with more path behind it. */
  readonly prefix: string;
  /** Absolute URL of the upstream, possibly with a base path. */
  readonly target: string;
  /** What the upstream sees as the origin of the page. */
  readonly origin: string;
  readonly rewrite?: (path: string) => string;
  /** How long the upstream may stay silent. */
  readonly timeoutMs: number;
}

/** The rules in the order in which they are tried. A variable that is set is taken exactly as it is. */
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
      // The host's own calls read the same variable and expect the prefix in it.
      rewrite: hasPath(datacenter, /\/datacenter\/?$/) ? createPrefixRemover('/datacenter') : undefined,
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

function hasPath(url: string, pattern: RegExp): boolean {
  return URL.canParse(url) && pattern.test(new URL(url).pathname);
}
