// Services for signing in, and for what the account may use in the desktop application.
import { ACCOUNTS, type Account, tokenOf } from '../accounts.ts';
import type { ServiceGroup } from '../service.ts';

export const signIn: ServiceGroup = {
  token: 'none',
  services: {
    'GET /': () => ({}),
    /** Signs the user in. If the request names no known user, returns the accounts to choose from. */
    'POST /morvelin/api/sign-in'({ body }) {
      const found = ACCOUNTS.find(({ userId }) => userId === body.userId);
      return found ? { token: tokenOf(found), ...identityOf(found) } : { accounts: ACCOUNTS.map(identityOf) };
    },
  },
};

export const account: ServiceGroup = {
  token: 'bearer',
  services: {
    'GET /morvelin/api/cloud-agent/effective-config': ({ account }) => ({
      pc_enabled: true,
      tools: account.tools,
    }),
    'GET /morvelin/api/cloud-agent/policy': ({ account }) => ({
      rollout_mode: 'full',
      user_allowlist: [],
      device_allowlist: [],
      user_denylist: [],
      device_denylist: [],
      version_min: null,
      version_max: null,
      percent: 100,
      salt: 'stand-in',
      policy_revision: '1',
      expires_at: null,
      resolved_user_id: account.userId,
    }),
  },
};

function identityOf({ userId, name }: Account) {
  return { userId, name };
}
