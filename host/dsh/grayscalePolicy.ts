// Fetches the rollout policy from the backend at regular intervals and caches it. The page uses the policy to decide
// whether the user can use the local agent. A cached policy is used only for the user for whom it was fetched, and only
// until it is too old.
import { type GrayscalePolicy, isGrayscalePolicy } from '#shared/policyResolver.ts';
import type { GrayscalePolicySnapshot } from '#shared/protocol/agentRequests.ts';
import { isFilled, textOrEmpty, withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendHttp, callBackend, readEnvelope, tokenHeader } from '../common/backendClient.ts';
import { resolveVoktTokenUserId } from '../common/backendToken.ts';
import type { BoundedLogger } from './boundedLog.ts';

export { resolveVoktTokenUserId };

export const GRAYSCALE_POLICY_PATH = '/morvelin/api/cloud-agent/policy';
export const DEFAULT_GRAYSCALE_POLICY_REFRESH_INTERVAL_MS = 300_000;
export const MIN_REFRESH_ATTEMPT_INTERVAL_MS = 30_000;
/** How long a request may take. While one request runs, no other can start. */
const REQUEST_TIMEOUT_MS = 20_000;

export interface GrayscalePolicySyncDeps {
  readonly baseUrl: string;
  tokenProvider(): string | null;
  getAppVersion(): string;
  getDeviceId(): string | null;
  readonly http?: BackendHttp;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly now?: () => number;
  readonly setTimer?: (callback: () => void, intervalMs: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
  readonly refreshIntervalMs?: number;
}

interface FetchedPolicy {
  readonly policy: GrayscalePolicy;
  readonly resolvedUserId: string;
  readonly fetchedAt: number;
}

interface RunningSync {
  readonly deps: GrayscalePolicySyncDeps;
  readonly now: () => number;
  readonly refreshIntervalMs: number;
  timer: unknown;
  cache: FetchedPolicy | null;
  refreshInFlight: boolean;
  lastAttempt: { readonly at: number; readonly userId: string | null } | null;
  notedToken: string | null;
}

let runningSync: RunningSync | null = null;

export function startGrayscalePolicySync(deps: GrayscalePolicySyncDeps): void {
  stopGrayscalePolicySync();
  const refreshIntervalMs = deps.refreshIntervalMs ?? DEFAULT_GRAYSCALE_POLICY_REFRESH_INTERVAL_MS;
  runningSync = {
    deps,
    now: deps.now ?? Date.now,
    refreshIntervalMs,
    timer: null,
    cache: null,
    refreshInFlight: false,
    lastAttempt: null,
    notedToken: null,
  };
  const refresh = () => void refreshGrayscalePolicy();
  runningSync.timer = (deps.setTimer ?? setInterval)(refresh, refreshIntervalMs);
  refresh();
}

export function stopGrayscalePolicySync(): void {
  if (runningSync === null) return;
  (runningSync.deps.clearTimer ?? ((timer) => clearInterval(timer as NodeJS.Timeout)))(runningSync.timer);
  runningSync = null;
}

function currentToken({ notedToken, deps }: RunningSync): string | null {
  return notedToken || deps.tokenProvider() || null;
}

/** Returns null if the cached policy is missing, too old or for another user. */
function usablePolicy(running: RunningSync): FetchedPolicy | null {
  const { cache, now, refreshIntervalMs } = running;
  if (cache === null || now() - cache.fetchedAt >= 2 * refreshIntervalMs) return null;
  return resolveVoktTokenUserId(currentToken(running) ?? '') === cache.resolvedUserId ? cache : null;
}

export async function refreshGrayscalePolicy(): Promise<void> {
  const running = runningSync;
  const token = running && currentToken(running);
  if (!running || !token || running.refreshInFlight) return;
  const { deps, now } = running;
  running.refreshInFlight = true;
  running.lastAttempt = { at: now(), userId: resolveVoktTokenUserId(token) };
  const reply = await callBackend({
    url: withoutTrailing(deps.baseUrl, '/') + GRAYSCALE_POLICY_PATH,
    headers: { accept: 'application/json', ...tokenHeader.bearer(token) },
    timeoutMs: REQUEST_TIMEOUT_MS,
    http: deps.http,
  });
  running.refreshInFlight = false;
  if (reply.text === null) return;
  const parsed = reply.status === 200 ? parsePolicyResponse(reply.text) : null;
  if (parsed) {
    running.cache = { ...parsed, fetchedAt: now() };
    const { policy_revision, rollout_mode } = parsed.policy;
    deps.logger?.info(`grayscale policy refreshed: revision=${policy_revision} mode=${rollout_mode}`);
  } else if (reply.status === 200) deps.logger?.warn('grayscale policy refresh bad response shape');
  else deps.logger?.warn(`grayscale policy refresh http ${reply.status}`);
}

export function parsePolicyResponse(
  text: string,
): { readonly policy: GrayscalePolicy; readonly resolvedUserId: string } | null {
  const { data } = readEnvelope(text);
  const resolvedUserId = data?.resolved_user_id;
  if (!isGrayscalePolicy(data) || !isFilled(resolvedUserId)) return null;
  return { policy: data, resolvedUserId };
}

/**
 * Stores the token that the page sends, because it may be newer than the token of the gateway session. Then fetches the
 * policy, unless the cached policy is usable or the policy was just requested for this user.
 */
export function noteGrayscalePolicyVoktToken(token: unknown): void {
  if (runningSync === null || !isFilled(token)) return;
  runningSync.notedToken = token;
  if (usablePolicy(runningSync)) return;
  const { lastAttempt, now } = runningSync;
  const hasJustTried =
    lastAttempt !== null &&
    lastAttempt.userId === resolveVoktTokenUserId(token) &&
    now() - lastAttempt.at < MIN_REFRESH_ATTEMPT_INTERVAL_MS;
  if (!hasJustTried) void refreshGrayscalePolicy();
}

export function invalidateGrayscalePolicyCache(): void {
  if (runningSync === null) return;
  runningSync.cache = null;
  runningSync.notedToken = null;
  runningSync.lastAttempt = null;
}

export function getGrayscalePolicySnapshot(): GrayscalePolicySnapshot {
  const usable = runningSync && usablePolicy(runningSync);
  return {
    policy: usable?.policy ?? null,
    resolvedUserId: usable?.resolvedUserId ?? null,
    deviceId: textOrEmpty(runningSync?.deps.getDeviceId()) || null,
    clientVersion: textOrEmpty(runningSync?.deps.getAppVersion()),
    killSwitch: usable?.policy.kill_switch === true,
    fetchedAt: runningSync?.cache?.fetchedAt ?? null,
  };
}
