// Answers the page's requests about this PC as a device of the user's cloud account. The functions don't pass on the
// user's id, because the device agent knows who is signed in.
import type { WorkspaceAnswer } from '#shared/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { type Channels, toTrimmedText } from './channel.ts';

export function createDeviceAgentChannels({ sync: { deviceAgent } }: LocalWorkspaceService) {
  async function unlinkWorkspace(givenId: unknown): Promise<WorkspaceAnswer<'unlinkWorkspaceDevice'>> {
    if (!deviceAgent) return { ok: false, reason: 'device_agent_unavailable' };
    const conversationWorkspaceId = toTrimmedText(givenId);
    if (conversationWorkspaceId === '') return { ok: false, reason: 'conversation_workspace_id_required' };
    try {
      return await deviceAgent.unlinkCloudWorkspace({ conversationWorkspaceId });
    } catch (error) {
      return { ok: false, reason: 'request_failed', message: errorText(error) };
    }
  }

  return {
    deviceAgentStatus: () => deviceAgent?.getStatus() ?? { enabled: false },
    /** The page reports the result of a task that it ran for the cloud. */
    reportTaskExecuteResult(receipt) {
      if (!deviceAgent) throw new Error('device agent unavailable');
      return { accepted: deviceAgent.resolveTaskExecuteResult(receipt) };
    },
    unlinkWorkspaceDevice: ({ conversationWorkspaceId }) => unlinkWorkspace(conversationWorkspaceId),
  } satisfies Channels;
}
