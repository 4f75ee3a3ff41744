import { isRecord } from '#shared/simpleValues.ts';

/**
 * Returns the user id in a backend token, or null if there is none. The signature isn't checked, so the id proves
 * nothing: use it only to keep the data of different users apart.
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
