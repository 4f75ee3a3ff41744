// Services for workspaces that a PC shares with the cloud, and for the copies of their files. The page lists and
// uploads copies, and the host downloads them.
import { textOrEmpty } from '#shared/simpleValues.ts';
import { bytesReply, errorReply, type ServiceGroup } from '../service.ts';
import { findWorkspace, putFile, registerWorkspace } from '../sync/workspaces.ts';

/**
 * The part in braces arrives as pathParams.workspace in each service whose route is built from
 * this path.
 */
const WORKSPACE_PATH = '/morvelin/api/bank/agents/conversation-workspaces/{workspace}';

export const workspaces: ServiceGroup = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/bank/agents/conversation-workspaces/local/register'({ state, body }) {
      const registered = registerWorkspace(state, {
        localId: textOrEmpty(body.local_workspace_id),
        name: textOrEmpty(body.display_name),
        status: textOrEmpty(body.status),
        deviceId: textOrEmpty(body.device_id),
      });
      // No result from registerWorkspace means that the workspace can't be registered, and the PC
      // gets 410 instead of an id.
      return registered ? { conversation_workspace_id: registered.id } : errorReply(410);
    },

    [`POST ${WORKSPACE_PATH}/unlink-device`]({ state, pathParams, body }) {
      const workspace = findWorkspace(state, pathParams.workspace);
      if (!workspace) return errorReply(404);
      // Only the device that currently provides the workspace can unlink it. Another device gets
      // 409 and changes nothing.
      if (workspace.deviceId !== body.device_id) return errorReply(409);
      // The workspace and its files stay in the cloud. Heartbeats and claims of the former device
      // no longer match it, because both compare deviceId.
      workspace.deviceId = '';
      return {};
    },

    [`GET ${WORKSPACE_PATH}/files`]({ state, pathParams }) {
      const workspace = findWorkspace(state, pathParams.workspace);
      // A workspace without files gives an empty list, and 404 is kept for a workspace that isn't
      // found.
      return workspace ? { files: workspace.files } : errorReply(404);
    },

    async [`POST ${WORKSPACE_PATH}/files`]({ state, pathParams, form }) {
      const fields = await form();
      const file = fields.get('file');
      const workspace = findWorkspace(state, pathParams.workspace);
      if (!workspace) return errorReply(404);
      // A text field named "file" is refused as well, since only an uploaded file has the name and
      // the bytes needed below.
      if (!(file instanceof File)) return errorReply(422);
      const content = new Uint8Array(await file.arrayBuffer());
      // The form may name a file that this upload replaces. If it doesn't, an empty id is passed
      // on.
      const replacedId = String(fields.get('replaces') ?? '');
      return putFile(state, workspace, file.name, content, replacedId);
    },

    [`GET ${WORKSPACE_PATH}/files/{file}/download`]({ state, pathParams }) {
      const content = state.files.get(pathParams.file);
      // An empty file is still sent, because a Uint8Array of length 0 is truthy; 404 means that
      // there is no entry for the id.
      return content ? bytesReply(content) : errorReply(404);
    },
  },
};
