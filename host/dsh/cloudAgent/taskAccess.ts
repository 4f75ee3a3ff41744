// The way to the tasks of one user: every call goes out with his token of the moment, and none in the name of somebody
// who has signed in since.
import { hash } from 'node:crypto';
import { resolveVoktTokenUserId } from '../../common/backendToken.ts';
import {
  type CloudAgentDelegateInput,
  CloudAgentError,
  type CloudAgentHttpClient,
  type CloudAgentStreamHandle,
  type CloudAgentStreamHandlers,
  type CloudAgentTaskStatus,
} from './client.ts';

interface TaskCalls {
  delegate(input: CloudAgentDelegateInput): ReturnType<CloudAgentHttpClient['delegate']>;
  getTask(taskId: string): Promise<CloudAgentTaskStatus>;
  streamTask(
    taskId: string,
    handlers: CloudAgentStreamHandlers,
    afterSequence: number,
  ): Promise<CloudAgentStreamHandle>;
  cancelTask(taskId: string): Promise<unknown>;
}

export interface TaskAccess extends TaskCalls {
  /** Names the user without telling who it is. */
  readonly user: string;
  isSignedIn(): boolean;
  /** The same with the token that was used last, once he has signed out or the application quits. */
  readonly withLastToken: TaskCalls;
}

/** For the user who is signed in now; null where nobody is. */
export function createTaskAccess(
  client: Pick<CloudAgentHttpClient, 'delegate' | 'getTask' | 'streamTask' | 'cancelTask'>,
  currentToken: () => string | null,
): TaskAccess | null {
  const userNow = () => {
    const token = currentToken();
    return token ? hash('sha256', resolveVoktTokenUserId(token) ?? '') : null;
  };
  const user = userNow();
  if (user === null) return null;
  const isSignedIn = () => userNow() === user;
  let lastToken = currentToken() as string;
  const requireToken = () => {
    if (!isSignedIn()) throw new CloudAgentError('auth-required', 'the user of the task is not signed in');
    lastToken = currentToken() as string;
    return lastToken;
  };
  const createCalls = (tokenNow: () => string): TaskCalls => ({
    delegate: async (input) => client.delegate(tokenNow(), input),
    getTask: async (taskId) => client.getTask(tokenNow(), taskId),
    streamTask: async (taskId, ...following) => client.streamTask(tokenNow(), taskId, ...following),
    cancelTask: async (taskId) => client.cancelTask(tokenNow(), taskId),
  });
  return {
    user,
    isSignedIn,
    ...createCalls(requireToken),
    withLastToken: createCalls(() => (isSignedIn() ? requireToken() : lastToken)),
  };
}
