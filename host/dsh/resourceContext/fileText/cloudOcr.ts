// Has the cloud read a whole PDF, once for all who ask for it meanwhile. A reading that takes longer than a question can
// wait goes on, and its text serves the next one. While the service fails again and again, nothing is asked of it for some
// minutes, so that a question with many files doesn't wait for each of them.
import { hash } from 'node:crypto';
import { withoutTrailing } from '../../../../src/services/dsh/text.ts';
import { type BackendHttp, callBackend, readEnvelope, tokenHeader } from '../../../common/backendClient.ts';
import { resolveVoktTokenUserId } from '../../../common/backendToken.ts';
import { type Clock, realClock, withTimeLimit } from '../../../common/clock.ts';
import { dropOldest } from '../../../common/dropOldest.ts';
import type { PromptOcrContext } from './documentExtraction.ts';

const EXTRACTION_PATH = '/morvelin/api/bank/agents/element-documents/materials/extract';
const LONGEST_READING_MS = 300_000;
/** Nobody may ever ask again for a text that came too late. */
const MAX_READINGS = 50;

export interface CloudOcrFallbackDeps {
  /** The backend's web origin; empty where none is configured. */
  readonly baseUrl: string;
  /** Null while nobody is signed in. */
  voktTokenProvider(): string | null;
  /** So long a question waits for a text. */
  readonly timeoutMs?: number;
  /** So many failures one after another start a pause. */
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
  /** By user and content; with the texts that came too late, until somebody asks for them. */
  const readings = new Map<string, Promise<string | null>>();

  function token(): string | null {
    try {
      return voktTokenProvider() || null;
    } catch {
      return null;
    }
  }

  return async ({ bytes, filename }) => {
    const voktToken = origin === '' ? null : token();
    if (voktToken === null) return null;
    const key = `${resolveVoktTokenUserId(voktToken)} ${hash('sha256', bytes)}`;
    const known = readings.get(key);
    const isPaused = clock.now() < suppressUntil;
    if (isPaused && !known) return null;
    const reading = known ?? startReading(key, voktToken, bytes, filename);
    // During a pause nobody waits, but a text that has come is there at once.
    const text = await (isPaused ? Promise.race([reading, null]) : inTime(reading));
    if (text !== null) readings.delete(key);
    if (!known) noteOutcome(text !== null);
    return text;
  };

  function startReading(key: string, voktToken: string, bytes: Uint8Array, filename: string) {
    const reading = read(voktToken, bytes, filename);
    readings.set(key, reading);
    dropOldest(readings, MAX_READINGS);
    reading.then((text) => text === null && readings.delete(key));
    return reading;
  }

  function inTime(reading: Promise<string | null>): Promise<string | null> {
    return withTimeLimit(reading, timeoutMs, () => new Error('still being read'), clock).catch(() => null);
  }

  async function read(voktToken: string, bytes: Uint8Array, filename: string): Promise<string | null> {
    const form = new FormData();
    form.set('file', new Blob([new Uint8Array(bytes)], { type: 'application/pdf' }), filename || 'scan.pdf');
    const headers = { accept: 'application/json', ...tokenHeader.bearer(voktToken) };
    const url = `${origin}${EXTRACTION_PATH}`;
    return extractedText(
      await callBackend({ url, headers, form, timeoutMs: LONGEST_READING_MS, http, clock }),
    );
  }

  /** Of each reading once, however many wait for it. One that takes too long has failed, whatever comes of it. */
  function noteOutcome(isRead: boolean): void {
    consecutiveFailures = isRead ? 0 : consecutiveFailures + 1;
    if (consecutiveFailures < failureThreshold) return;
    suppressUntil = clock.now() + suppressWindowMs;
    consecutiveFailures = 0;
  }
}

/** Empty for a file that has none, null where the answer isn't one. */
function extractedText({ status, text }: Awaited<ReturnType<typeof callBackend>>): string | null {
  if ((status !== 200 && status !== 201) || text === null) return null;
  const extracted = readEnvelope(text).data?.extracted_text;
  return typeof extracted === 'string' ? extracted.trim() : null;
}
