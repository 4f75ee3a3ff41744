// What the host reads out of the user's backend token.
import { isRecord } from '../../src/services/dsh/text.ts';

/**
 * The user id that a backend token names. The signature is not examined: the id only binds caches to an identity
 * and grants nothing.
 */
export function resolveVoktTokenUserId(token: string): string | null {
  const parts = token.split('.');
  if (parts.length !== 3) return null;
  try {
    const payload: unknown = JSON.parse(Buffer.from(parts[1], 'base64url').toString('utf8'));
    if (!isRecord(payload)) return null;
    return String(payload.userId ?? payload.user_id ?? payload.sub ?? '').trim() || null;
  } catch {
    return null;
  }
}
