// Reads the user's id from a backend token. The token's signature isn't checked: the host has no key for that, and it
// must know the user even when the computer is offline.
import { resolveVoktTokenUserId } from '../../common/backendToken.ts';

/** Returns the token's user id. If there is none, throws an error that says what is wrong with the token. */
export function requireCustomerId(token: string): string {
  const customerId = resolveVoktTokenUserId(token);
  if (customerId !== null) return customerId;
  const [, payload, ...others] = token.split('.');
  if (payload === undefined || others.length !== 1) throw new Error('authenticated token required');
  try {
    JSON.parse(Buffer.from(payload, 'base64url').toString());
  } catch {
    throw new Error('authenticated token invalid');
  }
  throw new Error('authenticated customer id missing');
}
