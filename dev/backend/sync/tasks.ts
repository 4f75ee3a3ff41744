// Tasks that the user sends to his PC from the web.
import { randomUUID } from 'node:crypto';
import type { UserState } from '../userStates.ts';
import { addMessage, createConversation, findConversation } from './conversations.ts';
import type { CloudFile, CloudWorkspace } from './workspaces.ts';

export interface PcTask {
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

export function pcTasksOf(state: UserState): Record<string, PcTask> {
  return state.document('tasks', (): Record<string, PcTask> => ({}));
}

export function queueTask(
  state: UserState,
  workspace: CloudWorkspace,
  { text, files, conversationId }: Pick<PcTask, 'text' | 'files'> & { readonly conversationId?: string },
): PcTask {
  const conversation =
    (conversationId && findConversation(state, conversationId)) ||
    createConversation(state, text.slice(0, 30), workspace.id);
  addMessage(conversation, 'user', text);
  const task: PcTask = {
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
  pcTasksOf(state)[task.id] = task;
  return task;
}
