// Tasks that the user gives to his PC on the web.
import { randomUUID } from 'node:crypto';
import type { UserState } from '../userStates.ts';
import { addMessage, createConversation, findConversation } from './conversations.ts';
import type { CloudFile, CloudWorkspace } from './workspaces.ts';

export interface Task {
  readonly id: string;
  readonly claimToken: string;
  readonly conversationId: string;
  readonly workspaceId: string;
  readonly localWorkspaceId: string;
  readonly text: string;
  readonly files: readonly Pick<CloudFile, 'id' | 'name'>[];
  state: 'queued' | 'claimed' | 'done' | 'failed';
  /** What the PC has reported about its work. */
  readonly steps: string[];
}

export function tasksOf(state: UserState): Record<string, Task> {
  return state.document('tasks', (): Record<string, Task> => ({}));
}

/**
 * Puts the text into a conversation as the user's message and stores a task that points to that
 * conversation. The task begins as 'queued'.
 */
export function queueTask(
  state: UserState,
  workspace: CloudWorkspace,
  { text, files, conversationId }: Pick<Task, 'text' | 'files'> & { readonly conversationId?: string },
): Task {
  // An id that leads to no conversation is no error: a new conversation is made, titled with the
  // first 30 characters of the text.
  const conversation =
    (conversationId && findConversation(state, conversationId)) ||
    createConversation(state, text.slice(0, 30), workspace.id);
  addMessage(conversation, 'user', text);
  // The ids are taken from the conversation and workspace in use, so `conversationId` may differ
  // from the one that was passed in.
  const task: Task = {
    id: randomUUID(),
    claimToken: randomUUID(),
    conversationId: conversation.id,
    workspaceId: workspace.id,
    localWorkspaceId: workspace.localId,
    text,
    files,
    state: 'queued',
    steps: [],
  };
  tasksOf(state)[task.id] = task;
  return task;
}
