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

export interface TaskAccess {
  /** Names the user without telling who it is. */
  readonly user: string;
  isSignedIn(): boolean;
  delegate(input: CloudAgentDelegateInput): ReturnType<CloudAgentHttpClient['delegate']>;
  getTask(taskId: string): Promise<CloudAgentTaskStatus>;
  streamTask(
    taskId: string,
    handlers: CloudAgentStreamHandlers,
    afterSequence: number,
  ): Promise<CloudAgentStreamHandle>;
  cancelTask(taskId: string): Promise<unknown>;
  /**
   * For what the user has stopped: all of it, though he has signed out since or the application quits. Then the token
   * serves with which the cloud was asked last. Answers how many the cloud has cancelled.
   */
  cancelTasks(taskIds: readonly string[]): Promise<number>;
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
  const token = () => {
    if (!isSignedIn()) throw new CloudAgentError('auth-required', 'the user of the task is not signed in');
    lastToken = currentToken() as string;
    return lastToken;
  };
  return {
    user,
    isSignedIn,
    delegate: async (input) => client.delegate(token(), input),
    getTask: async (taskId) => client.getTask(token(), taskId),
    streamTask: async (taskId, ...following) => client.streamTask(token(), taskId, ...following),
    cancelTask: async (taskId) => client.cancelTask(token(), taskId),
    async cancelTasks(taskIds) {
      const heldToken = isSignedIn() ? token() : lastToken;
      let count = 0;
      for (const taskId of taskIds) {
        const cancelling = client.cancelTask(heldToken, taskId);
        const isCancelled = await cancelling.then(
          () => true,
          () => false,
        );
        if (isCancelled) count += 1;
      }
      return count;
    },
  };
}
