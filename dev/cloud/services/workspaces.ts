// Workspaces that a PC shares with the cloud, and the copies of their files. Listing and uploading are for the page
// alone, which keeps the copies up to date.
import { textOrEmpty } from '../../../src/services/dsh/text.ts';
import { bytes, refusal, type Subject } from '../service.ts';
import { cloudIdOf, putFile, workspaceOf, workspacesOf } from '../sync/workspaces.ts';

const WORKSPACE = '/morvelin/api/bank/agents/conversation-workspaces/{workspace}';

export const workspaces: Subject = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/bank/agents/conversation-workspaces/local/register'({ state, body }) {
      const localId = textOrEmpty(body.local_workspace_id);
      // The id is computed from the local one, so registering again reaches the same entry.
      const id = cloudIdOf(localId);
      // Creates the entry if there is none. Files that the page uploaded before the registration
      // are taken over into the new entry below.
      const { isDeleted, files } = workspaceOf(state, id);
      // Must come before the entry is replaced, which would set `isDeleted` back to false.
      if (isDeleted) return refusal(410);
      workspacesOf(state)[id] = {
        id,
        localId,
        name: textOrEmpty(body.display_name),
        status: textOrEmpty(body.status),
        deviceId: textOrEmpty(body.device_id),
        isShared: true,
        isDeleted: false,
        files,
      };
      return { conversation_workspace_id: id };
    },

    [`POST ${WORKSPACE}/unlink-device`]({ state, places, body }) {
      // Reads the record directly, because `workspaceOf` would create an entry for an unknown id.
      const workspace = workspacesOf(state)[places.workspace];
      if (!workspace || workspace.isDeleted) return refusal(404);
      if (workspace.deviceId !== body.device_id) return refusal(409);
      // With an empty `deviceId`, `isHosted` gives false; the files stay.
      workspace.deviceId = '';
      return {};
    },

    [`GET ${WORKSPACE}/files`]: ({ state, places }) => ({
      files: workspaceOf(state, places.workspace).files,
    }),

    async [`POST ${WORKSPACE}/files`]({ state, places, form }) {
      const sent = await form();
      const file = sent.get('file');
      // A missing field and a plain text field both end here.
      if (!(file instanceof File)) return refusal(422);
      const content = new Uint8Array(await file.arrayBuffer());
      // Without `replaces`, the empty id lets `putFile` fall back to a file of the same name.
      const replacedId = String(sent.get('replaces') ?? '');
      return putFile(state, workspaceOf(state, places.workspace), file.name, content, replacedId);
    },

    [`GET ${WORKSPACE}/files/{file}/download`]({ state, places }) {
      const content = state.files.get(places.file);
      // An empty file is still delivered, since an array of length 0 is truthy.
      return content ? bytes(content) : refusal(404);
    },
  },
};
