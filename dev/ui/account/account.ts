// Who is signed in. The backend gives a token, from which the host derives whose files and conversations there are and
// gets the agent its access to the model.
import { signal } from '@preact/signals';
import { askAgent, askWorkspace } from '../host.ts';

export interface User {
  readonly userId: string;
  readonly name: string;
}

const REMEMBERED_USER = 'signed-in-user';
/** At the start the window stays empty so long. */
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
  const account = await askBackend<User & { token: string }>('sign-in', { userId });
  token = account.token;
  await askWorkspace('setIdentityToken', token);
  localStorage.setItem(REMEMBERED_USER, userId);
  return account;
}

/** The user of the last run, signed in again; null when there is none. */
export async function signInAgain(): Promise<User | null> {
  const userId = localStorage.getItem(REMEMBERED_USER);
  return userId ? signIn(userId) : null;
}

/** What the page holds of the user goes with its document. */
export async function signOut(): Promise<void> {
  localStorage.removeItem(REMEMBERED_USER);
  await askWorkspace('setIdentityToken', '');
  location.reload();
}

/** Asked for once; a failed request is made again by the next who needs it. */
export function provideModelAccess(): Promise<unknown> {
  modelAccess ??= askAgent('bootstrapGatewaySession', { voktToken: token }).catch((error) => {
    modelAccess = null;
    throw error;
  });
  return modelAccess;
}

/** In the user's name, once he has signed in. */
export async function askBackend<Data>(
  path: string,
  question?: object,
  limitMs = BACKEND_LIMIT_MS,
): Promise<Data> {
  const signal = AbortSignal.timeout(limitMs);
  const body = question instanceof FormData ? question : JSON.stringify(question);
  const sent = question && { method: 'POST', body };
  const request = { ...sent, headers: { 'vokt-auth': `bearer ${token}` }, signal };
  const response = await fetch(`/morvelin/api/${path}`, request).catch(() => null);
  const answer = response?.ok ? await response.json().catch(() => null) : null;
  if (!answer?.data) throw new Error('暂时连不上服务，请检查网络后重试');
  return answer.data;
}
