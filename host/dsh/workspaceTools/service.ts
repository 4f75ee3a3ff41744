// Handles the tools with which the agent lists, searches and reads the files of a case. In place of a file's text, the
// engine gets only a marker. The host inserts the text when it calls the model, if the user allows this, and masks
// sensitive data.
import { isFilled, textOrEmpty } from '#shared/simpleValues.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { ApprovalChannel } from '../permissionBroker/approvalChannel.ts';
import { getSharedWorkspaceAiReadSource, type WorkspaceAiReadSource } from '../resourceContext/index.ts';
import type { ApprovalCardText, ToolAuthority } from '../tools/authorizeToolCall.ts';
import { authorizeFileCall } from '../tools/guardedFiles.ts';
import { readToolCall, refuseCall, runOrJoinCall, type ToolCall } from '../tools/toolCall.ts';
import type { ToolOf } from '../tools/toolFaces.ts';
import type { ToolEndpointOutcome, ToolEndpointRequest } from '../tools/toolServices.ts';
import { type FileListDeps, handleListCall, handleSearchCall } from './fileLists.ts';
import { handleReadCall, type ReadDeps } from './fileReading.ts';

export interface WorkspaceToolDeps extends ToolAuthority, ReadDeps, FileListDeps {
  readonly channel: Pick<ApprovalChannel, 'askLocal' | 'pendingCount'>;
  /** Says whether the user allows reading. Default: the source that `getSharedWorkspaceAiReadSource` returns. */
  readonly aiRead?: WorkspaceAiReadSource;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
  readonly env?: NodeJS.ProcessEnv;
}

/** A call of one of the three tools, with the functions that the handlers of all three tools use. */
export interface WorkspaceCall extends ToolCall {
  /** Whether the user currently allows the assistant to read files. If not, he is asked about each call. */
  readonly hasConsent: boolean;
  authorize(
    args: Readonly<Record<string, unknown>>,
    card: ApprovalCardText,
  ): Promise<{ readonly via: string } | { readonly refusal: 'denied' | 'rejected' }>;
  /** Logs what the assistant has seen, or why the call was refused. */
  audit(
    reason: string,
    details?: { readonly fileId?: string; readonly fileCount?: number; readonly truncated?: boolean },
  ): void;
}

type ToolId = ToolOf<'workspaceTools'>;

const HANDLER_BY_TOOL: Readonly<
  Record<ToolId, (call: WorkspaceCall, deps: WorkspaceToolDeps) => Promise<ToolEndpointOutcome>>
> = {
  workspace_read: handleReadCall,
  workspace_list: handleListCall,
  workspace_search: handleSearchCall,
};

const isToolId = (toolId: string): toolId is ToolId => Object.hasOwn(HANDLER_BY_TOOL, toolId);

export function createWorkspaceToolService(deps: WorkspaceToolDeps) {
  const { logger, env = process.env } = deps;
  let hasWarned = false;

  function aiReadAllowed(toolId: ToolId, sessionId: string): boolean {
    const source = deps.aiRead ?? getSharedWorkspaceAiReadSource();
    if (source !== null) return source.aiReadFor(sessionId);
    const setting = textOrEmpty(env['MORVELIN_WORKSPACE_AIREAD']).trim().toLowerCase();
    if (['0', 'false'].includes(setting)) return false;
    if (['1', 'true'].includes(setting)) return true;
    if (toolId !== 'workspace_read') return false;
    if (!hasWarned)
      logger?.warn('workspace aiRead source not wired; read egress keeps legacy posture (interim)');
    hasWarned = true;
    return true;
  }

  function createWorkspaceCall(call: ToolCall, toolId: ToolId): WorkspaceCall {
    const { sessionId } = call;
    const startedAt = Date.now();
    const hasConsent = () => aiReadAllowed(toolId, sessionId);
    return {
      ...call,
      get hasConsent() {
        return hasConsent();
      },
      async authorize(args, card) {
        const request = { ...call, arguments: args, capabilityVersion: 'morvelin-workspace-tools/v1' };
        const fileIds = isFilled(args.fileId) ? [args.fileId] : [];
        const authorization = await authorizeFileCall(deps, request, card, {
          fileIds,
          mustAsk: !hasConsent(),
        });
        if (!authorization.ok && authorization.refusal === 'denied')
          logger?.warn(`workspace tool denied by broker (${authorization.reason}): tool=${toolId}`);
        return authorization;
      },
      audit(reason, details = {}) {
        const decisionVia = reason.startsWith('broker=') ? 'ai-read-consent' : 'denied';
        const durationMs = Date.now() - startedAt;
        logger?.info(
          formatWorkspaceToolAuditLine({ tool: toolId, decisionVia, ...details, durationMs, reason }),
        );
      },
    };
  }

  return {
    async handleWorkspaceRead({
      authOk,
      body,
      isAbandoned,
    }: ToolEndpointRequest): Promise<ToolEndpointOutcome> {
      if (!authOk) return refuseCall(401, 'WORKSPACE_READ_UNAUTHENTICATED');
      const call = readToolCall(body, { maxRequestIdLength: 128 });
      if (call === null || !isToolId(call.toolId)) return refuseCall(400, 'WORKSPACE_READ_BAD_REQUEST');
      const { toolId } = call;
      return runOrJoinCall(call, isAbandoned, () =>
        HANDLER_BY_TOOL[toolId](createWorkspaceCall(call, toolId), deps),
      );
    },
    /** How many requests for permission wait for the user's answer. */
    pendingApprovals: () => deps.channel.pendingCount(),
  };
}

/** Builds the log line for a call. Fields without a value are left out. */
export function formatWorkspaceToolAuditLine(line: {
  readonly tool: string;
  readonly decisionVia: string;
  readonly fileCount?: number;
  readonly fileId?: string;
  readonly truncated?: boolean;
  readonly durationMs: number;
  readonly reason: string;
}): string {
  const { tool, decisionVia, fileCount, fileId, truncated, durationMs, reason } = line;
  const parts = Object.entries({ tool, decisionVia, fileCount, fileId, truncated, durationMs, reason });
  const fields = parts.filter(([, value]) => value !== undefined).map(([name, value]) => `${name}=${value}`);
  return `workspace tool audit: ${fields.join(' ')}`;
}
