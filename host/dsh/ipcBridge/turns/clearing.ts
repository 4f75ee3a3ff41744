// What the host keeps for a session beside its turns, and which moment clears what: one row for each keeper. A row
// that fails is logged and stops no other.
import type { MarkerFamilyName } from '../../../../src/services/dsh/markerFamilies.ts';
import { errorText } from '../../../common/errorText.ts';
import { consumeInjectionTerminals } from '../../resourceContext/index.ts';
import { forgetFilesToMask, forgetRefusedFiles } from '../../tools/guardedFiles.ts';
import { MARKER_TOKENS, type MarkerTokenStore } from '../../tools/markerTokenStore.ts';
import {
  getSharedCloudAgentToolService,
  getSharedSpawnAgentToolService,
  TURN_END_HANDLERS,
} from '../../tools/toolServices.ts';
import { type Bridge, turnsOf } from '../bridge.ts';
import { refuseWaitingFiles } from '../services/artifacts.ts';
import { loadCloudAgent } from '../services/cloudAgent.ts';
import { deleteDrafts } from '../services/documentReading.ts';
import { synthesizedTurnFailureFor, withheldContentFailure } from './turnFailures.ts';

/**
 * `turnEnd`: a turn has ended, and the session's next prompt has not begun. `sessionEnd`: nobody follows the session
 * and nothing runs in it, or the user deletes it. `deletion`: the user deletes it; this comes after `sessionEnd`, for
 * what is kept of a session that is merely left. `disposal`: the bridge is taken down, with all sessions.
 */
export type ClearingMoment = 'turnEnd' | 'sessionEnd' | 'deletion' | 'disposal';

/** `endedAt` is when the turn ended: what the tools left later belongs to the next one. */
type ClearFunction = (bridge: Bridge, sessionId: string, endedAt?: number) => unknown;
type ClearingRule = { readonly name: string } & { readonly [Moment in ClearingMoment]?: ClearFunction };

/** By marker family. Null where the tool's own service clears its texts. */
const RULE_NAME_BY_MARKER_FAMILY: Readonly<Record<MarkerFamilyName, string | null>> = {
  workspaceRead: 'workspace-read-token',
  cloudDelegate: null,
  documentTool: 'document-token',
  documentReading: 'document-reading-token',
  legalRetrieval: 'legal-retrieval-token',
  webSearch: 'web-search-token',
  kbSearch: 'kb-search-token',
  skillLoad: 'skill-token',
};

const CLEARING_RULES: readonly ClearingRule[] = [
  {
    name: 'resource-context',
    turnEnd: ({ contextStore }, sessionId) => contextStore.clearTurnTerminal(sessionId),
    sessionEnd: ({ contextStore }, sessionId) => contextStore.clearSession(sessionId),
  },
  {
    name: 'desensitize-turn-settings',
    turnEnd: ({ parts }, sessionId) => parts.toolSettings?.setDesensitization?.(sessionId, null),
    sessionEnd: ({ parts }, sessionId) => parts.toolSettings?.setDesensitization?.(sessionId, null),
  },
  ...createToolTextRules(),
  {
    // Counted for the answer. Where a turn's end is heard, it was read before.
    name: 'withheld-content',
    turnEnd: (_, sessionId) => consumeInjectionTerminals(sessionId),
    sessionEnd: (_, sessionId) => consumeInjectionTerminals(sessionId),
  },
  {
    name: 'guarded-files',
    turnEnd: (_, sessionId, endedAt) => forgetFilesToMask(sessionId, endedAt),
    sessionEnd: (_, sessionId) => forgetFilesToMask(sessionId),
    // Whoever leaves a conversation and comes back has still refused them.
    deletion: (_, sessionId) => forgetRefusedFiles(sessionId),
  },
  ...TURN_END_HANDLERS.map(({ name, endTurn }) => ({
    name: `${name}-turn`,
    turnEnd: (_: Bridge, sessionId: string, endedAt?: number) => endTurn(sessionId, endedAt),
  })),
  {
    name: 'cloud-agent-session',
    // Its files can still be saved after the session was merely left.
    deletion: (bridge, sessionId) => loadCloudAgent(bridge)?.clearSession(sessionId),
    disposal: () => getSharedCloudAgentToolService()?.disposeAll(),
  },
  {
    name: 'sub-agents',
    sessionEnd: (_, sessionId) => getSharedSpawnAgentToolService()?.clearSession(sessionId),
  },
  {
    name: 'user-decisions',
    turnEnd: ({ parts }, sessionId, endedAt) => parts.decisions?.endTurn(sessionId, endedAt),
    sessionEnd: ({ parts }, sessionId) => parts.decisions?.endTurn(sessionId),
  },
  {
    name: 'access-mode-snapshots',
    turnEnd: whenIdle(({ accessMode }, sessionId) => accessMode.clearTurnTerminal(sessionId)),
    sessionEnd: ({ accessMode }, sessionId) => accessMode.clearTurnSnapshots(sessionId),
  },
  {
    name: 'deferred-access-tier',
    turnEnd: whenIdle(({ parts }, sessionId) => parts.decisions?.tierApplier()?.applyDeferred(sessionId)),
    // A change of the tier would be a command to the engine, which would write of the deleted session again.
    deletion: ({ parts }, sessionId) => parts.decisions?.tierApplier()?.forgetSession(sessionId),
  },
  {
    name: 'turn-context',
    sessionEnd: ({ turnContexts }, sessionId) => turnContexts.clearSession(sessionId),
  },
  {
    name: 'prompt-workspaces',
    deletion: ({ promptWorkspaces }, sessionId) => promptWorkspaces.clearSession(sessionId),
  },
  { name: 'presented-files', deletion: refuseWaitingFiles },
  { name: 'pleading-drafts', deletion: deleteDrafts },
  { name: 'cloud-files', deletion: ({ cloudFiles }, sessionId) => cloudFiles.clear(sessionId) },
  {
    name: 'shown-citations',
    sessionEnd: ({ shownCitations }, sessionId) => shownCitations.clearDelivered(sessionId),
    deletion: ({ shownCitations }, sessionId) => shownCitations.clear(sessionId),
  },
  {
    name: 'citation-gate-state',
    turnEnd: ({ gateInputs }, sessionId, endedAt) => gateInputs.clear(sessionId, endedAt),
    sessionEnd: ({ gateInputs }, sessionId) => gateInputs.clear(sessionId),
  },
];

/** The texts that tools left for the model behind short markers. */
function createToolTextRules(): ClearingRule[] {
  return Object.entries(MARKER_TOKENS).flatMap(([family, { getSharedStore }]) => {
    const name = RULE_NAME_BY_MARKER_FAMILY[family as MarkerFamilyName];
    const store: MarkerTokenStore = getSharedStore();
    if (name === null) return [];
    return {
      name,
      turnEnd: (_, sessionId, endedAt) => store.clearTurnTerminal(sessionId, endedAt),
      sessionEnd: (_, sessionId) => store.clearSession(sessionId),
      disposal: () => store.disposeAll(),
    } satisfies ClearingRule;
  });
}

/** For what a prompt that waits at the engine still needs. */
function whenIdle(clear: ClearFunction): ClearFunction {
  return (bridge, sessionId) => !turnsOf(bridge, sessionId).hasPromptAtEngine && clear(bridge, sessionId);
}

/** True when every keeper let go. Those that take time are not waited for. */
export function clearSessionState(
  bridge: Bridge,
  moment: ClearingMoment,
  sessionId = '',
  { subject = 'session state', endedAt }: { readonly subject?: string; readonly endedAt?: number } = {},
): boolean {
  let isComplete = true;
  for (const rule of CLEARING_RULES) {
    const logFailure = (error: unknown) =>
      bridge.logger.warn(`${subject} step failed (${rule.name}): ${errorText(error)}`);
    try {
      const result = rule[moment]?.(bridge, sessionId, endedAt);
      if (result instanceof Promise) result.catch(logFailure);
    } catch (error) {
      isComplete = false;
      logFailure(error);
    }
  }
  return isComplete;
}

/** Gives up what the engine had of a session: it is gone, or its turns are. */
export function endSentPrompts(bridge: Bridge, sessionId: string): void {
  const turns = turnsOf(bridge, sessionId);
  if (!turns.hasPromptAtEngine) return;
  const withheld = withheldContentFailure(consumeInjectionTerminals(sessionId));
  turns.dropSent(synthesizedTurnFailureFor('runtime-unavailable'), withheld);
  bridge.queueListeners.get(sessionId)?.close();
  clearSessionState(bridge, 'turnEnd', sessionId);
}
