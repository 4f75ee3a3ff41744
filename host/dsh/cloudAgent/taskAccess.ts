// One user's access to his tasks at the cloud agent. Each request uses his latest token, and never the token of another
// user who has signed in meanwhile.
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
  cancelTask(taskId: string): ReturnType<CloudAgentHttpClient['cancelTask']>;
}

export interface TaskAccess extends TaskCalls {
  /** A hash of the user's id. */
  readonly user: string;
  isSignedIn(): boolean;
  /**
   * These requests also work after the user has signed out. They then use his last token. Only `delegate` fails while
   * another user is signed in, because it sends the text of the first user's question.
   */
  readonly withLastToken: TaskCalls;
}

/** Returns the signed-in user's access to his tasks, or null if nobody is signed in. */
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
  const calls = createCalls(requireToken);
  const callsWithLastToken = createCalls(() => (isSignedIn() ? requireToken() : lastToken));
  return {
    user,
    isSignedIn,
    ...calls,
    withLastToken: {
      ...callsWithLastToken,
      delegate: (input) => (userNow() === null ? callsWithLastToken : calls).delegate(input),
    },
  };
}
