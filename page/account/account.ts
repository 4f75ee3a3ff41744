// Signs the user in and out. His token shows the host whose files to open, and gives the agent access to the model.
import { signal } from '@preact/signals';
import { askAgent, askWorkspace } from '../host.ts';

export interface User {
  readonly userId: string;
  readonly name: string;
}

/** Stored in `localStorage` until the user signs out. The token isn't a secret: all accounts are test accounts. */
interface SignedInUser extends User {
  readonly token: string;
}

const USER_STORAGE_KEY = 'signed-in-user';
const BACKEND_LIMIT_MS = 8000;

/** Null if nobody is signed in. Undefined while the page is starting and doesn't know yet. */
export const user = signal<User | null | undefined>(undefined);

let token = '';
let accessRequest: Promise<unknown> | null = null;

export async function listUsers(): Promise<User[]> {
  const { accounts } = await askBackend<{ accounts: User[] }>('sign-in', {});
  return accounts;
}

export async function signIn(userId: string): Promise<User> {
  const account = await askBackend<SignedInUser>('sign-in', { userId });
  localStorage.setItem(USER_STORAGE_KEY, JSON.stringify(account));
  return activateAccount(account);
}

/** Signs in the stored user again, even without a network. Returns null if no user is stored. */
export async function signInAgain(): Promise<User | null> {
  const remembered = localStorage.getItem(USER_STORAGE_KEY);
  return remembered ? activateAccount(JSON.parse(remembered)) : null;
}

async function activateAccount(account: SignedInUser): Promise<User> {
  token = account.token;
  await askWorkspace('setIdentityToken', token);
  return account;
}

/** Signs out and reloads the page, so that no data of this user stays in memory. */
export async function signOut(): Promise<void> {
  localStorage.removeItem(USER_STORAGE_KEY);
  await askWorkspace('setIdentityToken', '');
  location.reload();
}

/** Makes sure that the agent can use the model. Call it before each question: the engine may have been restarted. */
export function provideModelAccess(): Promise<unknown> {
  accessRequest ??= askAgent('bootstrapGatewaySession', { voktToken: token }).finally(() => {
    accessRequest = null;
  });
  return accessRequest;
}

/** True if the account's policy has switched the agent off. */
export async function isAgentSwitchedOff(): Promise<boolean> {
  const { killSwitch } = await askAgent('getRuntimePolicy', { voktToken: token });
  return killSwitch;
}

/** Sends a GET request to the backend, or a POST request if there is a payload. Returns the response's `data`. */
export async function askBackend<Data>(
  path: string,
  payload?: object,
  limitMs = BACKEND_LIMIT_MS,
): Promise<Data> {
  const signal = AbortSignal.timeout(limitMs);
  const body = payload instanceof FormData ? payload : JSON.stringify(payload);
  const postOptions = payload && { method: 'POST', body };
  const request = { ...postOptions, headers: { 'vokt-auth': `bearer ${token}` }, signal };
  const response = await fetch(`/morvelin/api/${path}`, request).catch(() => null);
  const responseBody = response?.ok ? await response.json().catch(() => null) : null;
  if (!responseBody?.data) throw new Error('暂时连不上服务，请检查网络后重试');
  return responseBody.data;
}
