// The state of an update, as the UI shows it, and how each event changes it.
import type { DesktopUpdaterState, DownloadProgress } from '#shared/shellRequests.ts';

export type { DesktopUpdaterState };

/** The fields are `unknown` because the feed and the update client may send wrong values. */
export type UpdaterEvent =
  | { readonly type: 'checking' | 'download-started' | 'not-available' }
  | { readonly type: 'available' | 'downloaded'; readonly version?: unknown; readonly notes?: unknown }
  | { readonly type: 'progress'; readonly progress?: unknown }
  | { readonly type: 'error'; readonly message?: unknown };

const UNKNOWN_FAILURE = '更新过程出现未知错误';

export function initialUpdaterState(currentVersion: string, isEnabled: boolean): DesktopUpdaterState {
  return {
    status: isEnabled ? 'idle' : 'disabled',
    currentVersion,
    availableVersion: null,
    releaseNotes: null,
    progress: null,
    error: null,
    checkedAt: null,
  };
}

/** Returns the new state. For an unknown event, returns the `previous` object itself. */
export function reduceUpdaterEvent(
  previous: DesktopUpdaterState,
  event: UpdaterEvent,
  now: () => number,
): DesktopUpdaterState {
  // A function, so that the clock is read only for events that bring the result of a check.
  const checkedAt = () => new Date(now()).toISOString();
  switch (event.type) {
    case 'checking':
      return { ...previous, status: 'checking', error: null };
    case 'available': {
      const availableVersion = filledText(event.version);
      // Versions are compared as text, not by order: with 1.0.0 installed, '1.0.0' means nothing
      // new, and any other filled text counts as available. A version that isn't text, such as the
      // number 2, becomes null and also means nothing new.
      if (availableVersion === null || availableVersion === previous.currentVersion) {
        const nothingNew = { availableVersion: null, releaseNotes: null, checkedAt: checkedAt() };
        return { ...previous, status: 'not-available', ...nothingNew };
      }
      return {
        ...previous,
        status: 'available',
        availableVersion,
        releaseNotes: filledText(event.notes),
        progress: null,
        error: null,
        checkedAt: checkedAt(),
      };
    }
    case 'not-available':
      // Starts from a fresh state, so that the version, notes, progress and error from before are
      // dropped. Only `currentVersion` survives.
      return {
        ...initialUpdaterState(previous.currentVersion, true),
        status: 'not-available',
        checkedAt: checkedAt(),
      };
    case 'download-started':
      // Without an argument, the progress is zero in all fields. The version found earlier stays,
      // because `downloaded` may fall back on it.
      return { ...previous, status: 'downloading', progress: normalizeProgress(), error: null };
    case 'progress':
      return { ...previous, status: 'downloading', progress: normalizeProgress(event.progress) };
    case 'downloaded': {
      // An event without a usable version keeps the one from the check: '' after '1.5.0' gives
      // '1.5.0'.
      const availableVersion = filledText(event.version) ?? previous.availableVersion;
      return { ...previous, status: 'downloaded', availableVersion, progress: null, error: null };
    }
    case 'error':
      // This needs `||`, not `??`: a message of spaces is trimmed to an empty text, which must
      // also lead to the general message.
      return { ...previous, status: 'error', error: filledText(event.message)?.trim() || UNKNOWN_FAILURE };
    default:
      // The controller compares the objects themselves: getting the same one back, it neither logs
      // nor broadcasts.
      return previous;
  }
}

function filledText(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

/**
 * Turns whatever the client reports into numbers that the UI can show. A missing, non-finite or
 * non-numeric value becomes 0, even the text '50'. Negative values become 0, and a percentage of
 * 130 becomes 100.
 */
export function normalizeProgress(progress?: unknown): DownloadProgress {
  const reported = (progress ?? {}) as Partial<Record<keyof DownloadProgress, unknown>>;
  const toNonNegative = (value: unknown) => (Number.isFinite(value) ? Math.max(0, value as number) : 0);
  return {
    percent: Math.min(100, toNonNegative(reported.percent)),
    transferred: toNonNegative(reported.transferred),
    total: toNonNegative(reported.total),
    bytesPerSecond: toNonNegative(reported.bytesPerSecond),
  };
}
