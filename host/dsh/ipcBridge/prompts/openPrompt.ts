// Passes a prompt's files and settings to the parts of the host that need them. Settings that are stored for each
// prompt are passed when the engine accepts the prompt. Settings that are stored only once for a session must wait
// until the earlier turns have ended, because those turns still need their own.
import type {
  AgentRequest,
  DshPromptDesensitizationSettings,
  DshPromptLocalToolIntent,
} from '#shared/protocol/agentRequests.ts';
import { isOneOf } from '#shared/protocol/index.ts';
import { parseWorkspaceFileRefUri } from '#shared/workspaceResourceRef.ts';
import { findChanges } from '../../../localWorkspace/access.ts';
import { registerMountedKnowledgeBases } from '../../kbSearch/mountedRegistry.ts';
import { allowFiles, markFilesToMask } from '../../tools/guardedFiles.ts';
import { registerRuntimeSession } from '../../tools/runtimeSessionRegistry.ts';
import { getSharedCloudAgentToolService } from '../../tools/toolServices.ts';
import { DSH_TURN_CONTEXT_RUNTIMES } from '../../turnContext/turnContext.ts';
import { type Bridge, turnsOf } from '../bridge.ts';
import { markDraftsIfFilesAttached, setDesensitization } from '../services/documentReading.ts';
import type { OpenPrompt } from '../turns/sessionTurns.ts';

/** The local tool that makes masked copies of files. Its settings are sent with the prompt. */
export const FILE_DESENSITIZATION_TOOL_ID = 'file_desensitization';

type PromptChoices = Omit<AgentRequest<'dsh.prompt'>, 'text'>;

export function createOpenPrompt(
  bridge: Bridge,
  choices: PromptChoices,
  /** The case in which the question was asked. */
  workspaceId: string | null,
): OpenPrompt {
  const { sessionId, requestId, localToolIntent } = choices;
  const hasToWait = turnsOf(bridge, sessionId).hasPromptAtEngine;
  return {
    requestId,
    isForMasking: isForMasking(localToolIntent),
    masking: maskingOf(localToolIntent),
    onAccepted() {
      freezeSettings(bridge, choices, workspaceId);
      // Register the files now: the turn may begin before the host knows that the previous turn has ended. The end of
      // the previous turn clears the list of files to mask, so `onBegin` registers the files again.
      registerAttachedFiles(choices);
    },
    onBegin() {
      if (hasToWait) void findChanges(workspaceId);
      registerAttachedFiles(choices);
      bridge.contextStore.markStarted(sessionId, requestId);
      markDraftsIfFilesAttached(bridge, sessionId);
      passChoicesToTools(bridge, choices);
    },
    onDropped: () => void bridge.contextStore.unregister(sessionId, requestId),
  };
}

function freezeSettings(
  { accessMode, turnContexts }: Bridge,
  { sessionId, requestId, selectedRuntime, mountedKnowledgeBaseIds }: PromptChoices,
  workspaceId: string | null,
): void {
  accessMode.snapshotTurn(sessionId, requestId);
  if (!isOneOf(selectedRuntime, DSH_TURN_CONTEXT_RUNTIMES)) return;
  turnContexts.register({
    sessionId,
    requestId,
    selectedRuntime,
    answerMode: null,
    mountedKnowledgeBaseIds,
    permissionMode: accessMode.modeFor(sessionId, requestId),
    aiRead: accessMode.aiReadFor(sessionId, requestId),
    workspaceId,
  });
}

/** True if the user attached the files only to get masked copies of them. */
export function isForMasking(intent?: DshPromptLocalToolIntent): boolean {
  return intent?.toolId === FILE_DESENSITIZATION_TOOL_ID;
}

function registerAttachedFiles({ sessionId, resourceRefs = [], localToolIntent }: PromptChoices): void {
  const fileIds = resourceRefs.flatMap(({ uri }) => parseWorkspaceFileRefUri(uri)?.fileId ?? []);
  if (isForMasking(localToolIntent)) markFilesToMask(sessionId, fileIds);
  else allowFiles(sessionId, fileIds);
}

function maskingOf(intent?: DshPromptLocalToolIntent): DshPromptDesensitizationSettings | null {
  return (isForMasking(intent) && intent?.desensitization) || null;
}

function passChoicesToTools({ decisions }: Bridge, choices: PromptChoices): void {
  const { sessionId, delegation, localToolIntent, selectedRuntime, mountedKnowledgeBaseIds } = choices;
  if (delegation || localToolIntent) decisions.loadCloudAgentService();
  const cloudAgent = getSharedCloudAgentToolService();
  if (delegation) {
    const { capabilityId, question, selectionSnapshot, attachmentRefs } = delegation;
    cloudAgent?.noteTurnDelegationIntent({
      sessionId,
      capabilityId,
      question,
      ...(selectionSnapshot ? { selectionSnapshot } : {}),
      ...(attachmentRefs?.length ? { attachmentRefs } : {}),
    });
  }
  if (localToolIntent) {
    const { toolId } = localToolIntent;
    cloudAgent?.noteTurnLocalToolIntent({ sessionId, toolId });
    if (toolId === FILE_DESENSITIZATION_TOOL_ID) setDesensitization(sessionId, maskingOf(localToolIntent));
  }
  if (isOneOf(selectedRuntime, DSH_TURN_CONTEXT_RUNTIMES)) registerRuntimeSession(sessionId, selectedRuntime);
  if (mountedKnowledgeBaseIds) registerMountedKnowledgeBases(sessionId, mountedKnowledgeBaseIds);
}
