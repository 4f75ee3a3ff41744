// Has the cloud read a whole PDF, once for all who ask for it meanwhile. While its service fails again and again,
// nothing is asked of it for some minutes, so that a question with many files doesn't wait for each of them.
import { hash } from 'node:crypto';
import { withoutTrailing } from '../../../../src/services/dsh/text.ts';
import { type BackendHttp, callBackend, readEnvelope, tokenHeader } from '../../../common/backendClient.ts';
import { resolveVoktTokenUserId } from '../../../common/backendToken.ts';
import { type Clock, realClock } from '../../../common/clock.ts';
import type { PromptOcrContext } from './documentExtraction.ts';

const EXTRACTION_PATH = '/morvelin/api/bank/agents/element-documents/materials/extract';

export interface CloudOcrFallbackDeps {
  /** The backend's web origin; empty where none is configured. */
  readonly baseUrl: string;
  /** Null while nobody is signed in. */
  voktTokenProvider(): string | null;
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
  /** By user and content. */
  const beingRead = new Map<string, Promise<string | null>>();

  function token(): string | null {
    try {
      return voktTokenProvider() || null;
    } catch {
      return null;
    }
  }

  return async ({ bytes, filename }) => {
    const voktToken = origin === '' || clock.now() < suppressUntil ? null : token();
    if (voktToken === null) return null;
    const key = `${resolveVoktTokenUserId(voktToken)} ${hash('sha256', bytes)}`;
    const reading =
      beingRead.get(key) ?? read(voktToken, bytes, filename).finally(() => beingRead.delete(key));
    beingRead.set(key, reading);
    return reading;
  };

  async function read(voktToken: string, bytes: Uint8Array, filename: string): Promise<string | null> {
    const form = new FormData();
    form.set('file', new Blob([new Uint8Array(bytes)], { type: 'application/pdf' }), filename || 'scan.pdf');
    const headers = { accept: 'application/json', ...tokenHeader.bearer(voktToken) };
    const call = { url: `${origin}${EXTRACTION_PATH}`, headers, form, timeoutMs, http, clock };
    const text = extractedText(await callBackend(call));
    consecutiveFailures = text === null ? consecutiveFailures + 1 : 0;
    if (consecutiveFailures >= failureThreshold) {
      suppressUntil = clock.now() + suppressWindowMs;
      consecutiveFailures = 0;
    }
    return text;
  }
}

/** Empty for a file that has none, null where the answer isn't one. */
function extractedText({ status, text }: Awaited<ReturnType<typeof callBackend>>): string | null {
  if ((status !== 200 && status !== 201) || text === null) return null;
  const extracted = readEnvelope(text).data?.extracted_text;
  return typeof extracted === 'string' ? extracted.trim() : null;
}
