// Who a backend token belongs to. The signature is not examined: the host has no key for it, and has to know its user
// while the machine is offline.
import { resolveVoktTokenUserId } from '../../common/backendToken.ts';

/** The user id that the token names; fails with the reason where it names none. */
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
