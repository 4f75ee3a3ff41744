// Lets the cloud read whole PDF files. Requests for the same file share one reading. If a reading takes too long, the
// caller gets null, but the reading goes on, and a later request can get its text. After several failures in a row, no
// file is sent for some minutes, so that a question with many files doesn't wait for each of them.
import { hash } from 'node:crypto';
import { withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendHttp, callBackend, readEnvelope, tokenHeader } from '../../../common/backendClient.ts';
import { resolveVoktTokenUserId } from '../../../common/backendToken.ts';
import { type Clock, realClock, withTimeLimit } from '../../../common/clock.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import type { PromptOcrContext } from './documentExtraction.ts';

const EXTRACTION_PATH = '/morvelin/api/bank/agents/element-documents/materials/extract';
const READING_TIMEOUT_MS = 300_000;
/**
 * A text that arrives after the time limit is kept for the next request, which may never come. So at most this many
 * readings are kept.
 */
const MAX_STORED_READINGS = 50;

export interface CloudOcrFallbackDeps {
  /** The backend's web origin. Empty if no backend is configured. */
  readonly baseUrl: string;
  /** Null while nobody is signed in. */
  voktTokenProvider(): string | null;
  /** How long a caller waits for the text. */
  readonly timeoutMs?: number;
  /** After this many failures in a row, no file is sent for `suppressWindowMs`. */
  readonly failureThreshold?: number;
  readonly suppressWindowMs?: number;
  readonly clock?: Clock;
  readonly http?: BackendHttp;
}

export function createCloudOcrFallback({
  baseUrl,
  voktTokenProvider,
  timeoutMs = 30_000,
  failureThreshold = 3,
  suppressWindowMs = 300_000,
  clock = realClock,
  http,
}: CloudOcrFallbackDeps): NonNullable<PromptOcrContext['cloudOcrFallback']> {
  const origin = withoutTrailing(baseUrl, '/');
  let consecutiveFailures = 0;
  let suppressUntil = 0;
  /**
   * Contains the running readings, and the finished readings whose text arrived too late. The key consists of the user
   * and the file's hash.
   */
  const readingByFile = new Map<string, Promise<string | null>>();

  function readToken(): string | null {
    try {
      return voktTokenProvider() || null;
    } catch {
      return null;
    }
  }

  return async ({ bytes, filename }) => {
    const voktToken = origin === '' ? null : readToken();
    if (voktToken === null) return null;
    const key = `${resolveVoktTokenUserId(voktToken)} ${hash('sha256', bytes)}`;
    const existingReading = readingByFile.get(key);
    const isPaused = clock.now() < suppressUntil;
    if (isPaused && !existingReading) return null;
    const reading = existingReading ?? startReading(key, voktToken, bytes, filename);
    // During a pause, callers don't wait: they get the text only if it has already arrived.
    const text = await (isPaused ? Promise.race([reading, null]) : waitForReading(reading));
    if (text !== null) readingByFile.delete(key);
    if (!existingReading) updateFailureCount(text !== null);
    return text;
  };

  function startReading(key: string, voktToken: string, bytes: Uint8Array, filename: string) {
    const reading = requestExtraction(voktToken, bytes, filename);
    readingByFile.set(key, reading);
    dropOldest(readingByFile, MAX_STORED_READINGS);
    reading.then((text) => text === null && readingByFile.delete(key));
    return reading;
  }

  function waitForReading(reading: Promise<string | null>): Promise<string | null> {
    return withTimeLimit(reading, timeoutMs, () => new Error('still being read'), clock).catch(() => null);
  }

  async function requestExtraction(
    voktToken: string,
    bytes: Uint8Array,
    filename: string,
  ): Promise<string | null> {
    const form = new FormData();
    form.set('file', new Blob([new Uint8Array(bytes)], { type: 'application/pdf' }), filename || 'scan.pdf');
    const headers = { accept: 'application/json', ...tokenHeader.bearer(voktToken) };
    const url = `${origin}${EXTRACTION_PATH}`;
    return readExtractedText(
      await callBackend({ url, headers, form, timeoutMs: READING_TIMEOUT_MS, http, clock }),
    );
  }

  /**
   * Call this once for each reading, however many callers wait for it. A timeout counts as a failure, even if the text
   * arrives later.
   */
  function updateFailureCount(hasSucceeded: boolean): void {
    consecutiveFailures = hasSucceeded ? 0 : consecutiveFailures + 1;
    if (consecutiveFailures < failureThreshold) return;
    suppressUntil = clock.now() + suppressWindowMs;
    consecutiveFailures = 0;
  }
}

/**
 * Returns the text in the service's response. Empty if the file has no text, null if the response is an error or
 * invalid.
 */
function readExtractedText({ status, text }: Awaited<ReturnType<typeof callBackend>>): string | null {
  if ((status !== 200 && status !== 201) || text === null) return null;
  const extracted = readEnvelope(text).data?.extracted_text;
  return typeof extracted === 'string' ? extracted.trim() : null;
}
