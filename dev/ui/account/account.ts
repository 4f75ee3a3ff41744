// Who is signed in. The backend gives a token, from which the host derives whose files and conversations there are and
// gets the agent its access to the model.
import { signal } from '@preact/signals';
import { askAgent, askWorkspace } from '../host.ts';

export interface User {
  readonly userId: string;
  readonly name: string;
}

/** Until the sign-out. A stand-in account has no secret. */
interface SignedInUser extends User {
  readonly token: string;
}

const USER_STORAGE_KEY = 'signed-in-user';
const BACKEND_LIMIT_MS = 8000;

/** Undefined until it is known whether the user of the last run can be signed in again. */
export const user = signal<User | null | undefined>(undefined);

let token = '';
let modelAccess: Promise<unknown> | null = null;

export async function listUsers(): Promise<User[]> {
  const { accounts } = await askBackend<{ accounts: User[] }>('sign-in', {});
  return accounts;
}

export async function signIn(userId: string): Promise<User> {
  const account = await askBackend<SignedInUser>('sign-in', { userId });
  localStorage.setItem(USER_STORAGE_KEY, JSON.stringify(account));
  return activateAccount(account);
}

/** The user of the last run, also without a network; null when there is none. */
export async function signInAgain(): Promise<User | null> {
  const remembered = localStorage.getItem(USER_STORAGE_KEY);
  return remembered ? activateAccount(JSON.parse(remembered)) : null;
}

async function activateAccount(account: SignedInUser): Promise<User> {
  token = account.token;
  await askWorkspace('setIdentityToken', token);
  return account;
}

/** What the page holds of the user goes with its document. */
export async function signOut(): Promise<void> {
  localStorage.removeItem(USER_STORAGE_KEY);
  await askWorkspace('setIdentityToken', '');
  location.reload();
}

/** For each question anew, as the host may have had to start the agent again; it answers from what it holds. */
export function provideModelAccess(): Promise<unknown> {
  modelAccess ??= askAgent('bootstrapGatewaySession', { voktToken: token }).finally(() => {
    modelAccess = null;
  });
  return modelAccess;
}

/** True where the account's policy has switched the agent off. */
export async function isAgentSwitchedOff(): Promise<boolean> {
  const { killSwitch } = await askAgent('getRuntimePolicy', { voktToken: token });
  return killSwitch;
}

/** In the user's name, once he has signed in. */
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
  const answer = response?.ok ? await response.json().catch(() => null) : null;
  if (!answer?.data) throw new Error('暂时连不上服务，请检查网络后重试');
  return answer.data;
}
