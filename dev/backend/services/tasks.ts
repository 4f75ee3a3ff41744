// Services for tasks that the user gives to his PC on the web. The PC claims a task, reports its progress and sends the
// answer. If the PC can't answer by itself, it asks the assistant in the cloud.
import { isRecord, textOrEmpty } from '#shared/simpleValues.ts';
import { docx } from '../../../host/common/testDocuments.ts';
import { bytesReply, errorReply, type ServiceGroup, type SignedInCall } from '../service.ts';
import { addMessage, changeMessage, findConversation } from '../sync/conversations.ts';
import { type PcTask, pcTasksOf } from '../sync/tasks.ts';
import { canReceiveTasks, workspacesOf } from '../sync/workspaces.ts';
import { hasSession } from './devices.ts';

export const tasks: ServiceGroup = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/local-workspace-tasks/claim'({ state, body }) {
      // A claim needs a session that has been registered and hasn't ended, as with the heartbeat.
      if (!hasSession(state, body)) return errorReply(401);
      // The workspace must still exist, be able to receive tasks and belong to the claiming
      // device. A task that fails this stays queued and can be claimed later.
      const isForThisDevice = ({ workspaceId }: PcTask) => {
        const workspace = workspacesOf(state)[workspaceId];
        return workspace && canReceiveTasks(workspace) && workspace.deviceId === body.device_id;
      };
      // Takes the first match only, so a PC with three queued tasks has to claim three times.
      const nextTask = Object.values(pcTasksOf(state)).find(
        (task) => task.state === 'queued' && isForThisDevice(task),
      );
      if (!nextTask) return null;
      // Changed before the reply is built, so the next claim skips this task. It also opens the
      // task for reports, which withOpenTask accepts only in this state.
      nextTask.state = 'claimed';
      // A list with a single task. The PC has to send claim_token back with each report, or
      // withOpenTask answers 403.
      return [
        {
          task_id: nextTask.id,
          claim_token: nextTask.claimToken,
          conversation_id: nextTask.conversationId,
          conversation_workspace_id: nextTask.workspaceId,
          local_workspace_id: nextTask.localWorkspaceId,
          instruction: { type: 'chat', text: nextTask.text },
          required_file_refs: [],
          server_file_refs: nextTask.files.map(({ id, name }) => ({
            workspace_file_id: id,
            file_name: name,
          })),
          conversation_selection: {},
        },
      ];
    },

    'POST /morvelin/api/local-workspace-tasks/{task}/events': (call) =>
      withOpenTask(call, (task) => {
        const { status, message, error_message } = call.body;
        // A failure ends the task, so later reports about it get 409. Other statuses leave it
        // claimed, and it can take more steps.
        if (status === 'failed') task.state = 'failed';
        // Steps collect the error text for a failure and the progress message otherwise. The web
        // page shows them in this order.
        task.steps.push(textOrEmpty(status === 'failed' ? error_message : message));
        return {};
      }),

    'POST /morvelin/api/local-workspace-tasks/{task}/complete': (call) =>
      withOpenTask(call, (task) => {
        const { assistant_message, assistant_message_id } = call.body;
        const conversation = findConversation(call.state, task.conversationId);
        // Without its conversation there is no place for the answer. The task stays claimed,
        // because its state is changed only at the end.
        if (!conversation) return errorReply(410);
        const text = textOrEmpty(assistant_message);
        // The answer may already be in the conversation: the messages service below stores one and
        // returns its assistant_message_id. If the PC names that id here, the stored message is
        // updated instead of a second one being added.
        const linkedMessage = conversation.messages.find(
          ({ message_id }) => message_id === assistant_message_id,
        );
        // An id that was sent but isn't found is refused before anything is written. Without an
        // id, the answer is added as a new message.
        if (assistant_message_id && !linkedMessage) return errorReply(422);
        if (!linkedMessage) addMessage(conversation, 'assistant', text);
        else if (text !== '') changeMessage(conversation, linkedMessage, { content: text });
        // Set last, after the message has been stored. A second completion then gets 409 and can't
        // add the answer twice.
        task.state = 'done';
        return {};
      }),

    async 'POST /morvelin/api/bank/agents/conversations/{conversation}/messages'({
      state,
      pathParams,
      body,
      pause,
    }) {
      const conversation = findConversation(state, pathParams.conversation);
      if (!conversation) return errorReply(404);
      await pause(50);
      const content = textOrEmpty(body.content);
      // A missing or malformed context counts as no files, and list entries that aren't records
      // are dropped, so the code below can destructure each file.
      const context = isRecord(body.local_workspace_context) ? body.local_workspace_context : {};
      const files = Array.isArray(context.files) ? context.files.filter(isRecord) : [];
      // Repeats up to 40 characters of the question and gives the number of files. Each file with
      // an excerpt adds a line with at most 60 characters of it. With two files of which one has
      // an excerpt, the answer says 2 but quotes one.
      const answer =
        `关于“${content.slice(0, 40)}”：工作空间里有 ${files.length} 个文件。` +
        files
          .map(({ name, excerpt }) => (excerpt ? `\n《${name}》写着：${String(excerpt).slice(0, 60)}` : ''))
          .join('');
      // Only the answer is stored here, not the question. Its id goes back to the caller, who can
      // pass it on when completing a task.
      const message = addMessage(conversation, 'assistant', answer);
      // A document is made only if the question contains one of these three words. Its title is
      // the first 20 characters of the question, and its text is the same answer under that
      // heading.
      const documents = /清单|文档|纪要/.test(content)
        ? [{ title: content.slice(0, 20), markdown: `# ${content.slice(0, 20)}\n\n${answer}` }]
        : [];
      return {
        answer,
        assistant_message_id: message.message_id,
        metadata: { document_artifacts: documents },
      };
    },

    'POST /morvelin/api/document-writing/export/word': ({ body }) =>
      bytesReply(docx(textOrEmpty(body.markdown).split(/\n+/))),
  },
};

/** Handles a report about a task. Refuses it if the sender hasn't claimed the task, or if the task has ended. */
function withOpenTask(call: SignedInCall, handleTask: (task: PcTask) => unknown): unknown {
  // The checks run from 404 for an unknown task, to 403 for a wrong claim token, to 409 for a task
  // that isn't claimed. The handler runs only after all three, so it needn't repeat them, and its
  // result becomes the reply.
  const task = pcTasksOf(call.state)[call.pathParams.task];
  if (!task) return errorReply(404);
  if (task.claimToken !== call.body.claim_token) return errorReply(403);
  return task.state === 'claimed' ? handleTask(task) : errorReply(409);
}
