// Creates the service behind the tools with which the agent finds and reads the files of the case.
import { askingSessionOf, registerSharedWorkspaceToolService } from '../../tools/toolServices.ts';
import { createWorkspaceToolService } from '../../workspaceTools/service.ts';
import { turnsOf } from '../bridge.ts';
import { loadPromptOcrContext } from '../prompts/promptFiles.ts';
import { markDraftsAfterRead } from './documentReading.ts';
import type { MakeToolService } from './toolAssembly.ts';

export const makeWorkspaceService: MakeToolService = ({ broker, channel, workspaceOf, bridge }) =>
  void registerSharedWorkspaceToolService(
    createWorkspaceToolService({
      broker,
      channel,
      activeWorkspaceId: workspaceOf,
      // The context is requested through a function, so nothing is loaded while the service is
      // being created.
      getOcrContext: async () => loadPromptOcrContext(bridge),
      imageOcr: bridge.documentWorker.readImageText,
      // A sub-agent's session is first mapped to the session it works for, so a read by a
      // sub-agent counts towards the prompt that runs there.
      runningPrompt: (sessionId) => turnsOf(bridge, askingSessionOf(sessionId)).runningRequestId,
      // Unlike in `runningPrompt`, the session's id is passed on unmapped.
      noteRead: (sessionId) => markDraftsAfterRead(bridge, sessionId),
      env: bridge.env,
      logger: bridge.logger,
    }),
  );
