// Credentials for the model gateway: issued to an account, renewed, revoked, and checked at every model call.
import { randomBytes } from 'node:crypto';
import { GATEWAY_TOKEN_STEM } from '../../../host/dsh/gatewaySession/contract.ts';
import type { Account } from '../accounts.ts';
import { errorReply, type ServiceGroup } from '../service.ts';

/**
 * Two hours, which is 7,200,000 ms.
 */
const LIFETIME_MS = 2 * 60 * 60 * 1_000;

interface Credential {
  readonly userId: string;
  readonly deviceId: string;
  /**
   * Changes on renewal, while the owner and the device stay fixed for the life of the token.
   */
  expiresAt: number;
}

export function createCredentials() {
  // The map is held only in memory and belongs to one call of createCredentials, so two results
  // don't know each other's tokens.
  const credentials = new Map<string, Credential>();
  return {
    lifetimeMs: LIFETIME_MS,
    // Checks the times afresh at each call. Expired entries stay in the map until they are
    // revoked, so every reader has to compare expiresAt itself.
    valid: () =>
      [...credentials].filter(([, { expiresAt }]) => expiresAt > Date.now()).map(([token]) => token),

    userOf(authorization: string | undefined): string | undefined {
      // Strips the scheme so that the bare token is the key. A missing header looks up an empty
      // key, which issue never stores because its tokens contain 48 random hex characters.
      const credential = credentials.get((authorization ?? '').replace(/^Bearer /, ''));
      return credential && credential.expiresAt > Date.now() ? credential.userId : undefined;
    },

    issue({ userId }: Account, body: Record<string, unknown>) {
      const token = GATEWAY_TOKEN_STEM + randomBytes(24).toString('hex');
      const issuedAt = Date.now();
      // The lifetime is read through `this`, here and in renew, so a changed lifetimeMs on the
      // returned object applies from the next call on. These methods must therefore be called on
      // that object, not detached from it.
      const expiresAt = issuedAt + this.lifetimeMs;
      credentials.set(token, { userId, deviceId: String(body.device_id), expiresAt });
      return { token, issued_at: issuedAt, expires_at: expiresAt, model_aliases: body.model_aliases };
    },

    renew({ userId }: Account, { token }: Record<string, unknown>) {
      const credential = credentials.get(String(token));
      // An unknown token gives undefined here and so fails the same test as a token of another
      // user. The service below turns the null into a 422.
      if (credential?.userId !== userId) return null;
      credential.expiresAt = Date.now() + this.lifetimeMs;
      return { expires_at: credential.expiresAt };
    },

    revoke({ userId }: Account, body: Record<string, unknown>) {
      // One request can remove several credentials: the one with the given token, and all that
      // this user was issued for the given device. Deleting from a Map while looping over it is
      // allowed. The reply is the same if nothing matched.
      for (const [token, credential] of credentials)
        if (credential.userId === userId && (token === body.token || credential.deviceId === body.device_id))
          credentials.delete(token);
      return { revoked: true };
    },
  };
}

export type Credentials = ReturnType<typeof createCredentials>;

export const credentialServices = (credentials: Credentials): ServiceGroup => ({
  token: 'bearer',
  services: {
    'POST /morvelin/api/models/gateway/credentials/issue': ({ account, body }) =>
      credentials.issue(account, body),
    'POST /morvelin/api/models/gateway/credentials/renew': ({ account, body }) =>
      credentials.renew(account, body) ?? errorReply(422),
    'POST /morvelin/api/models/gateway/credentials/revoke': ({ account, body }) =>
      credentials.revoke(account, body),
  },
});
