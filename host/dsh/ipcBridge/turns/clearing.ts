// Lists what the host stores for each session, and when it is cleared. If clearing one item fails, the others are still
// cleared.
import type { MarkerFamilyName } from '#shared/markerFamilies.ts';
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
import { deleteRecognizedTexts } from '../prompts/promptFiles.ts';
import { forgetPresentedFiles } from '../services/artifacts.ts';
import { loadCloudAgent } from '../services/cloudAgent.ts';
import { deleteDrafts, setDesensitization } from '../services/documentReading.ts';
import { synthesizedTurnFailureFor, withheldContentFailure } from './turnFailures.ts';

/**
 * `turnEnd`: a turn has ended, and the session's next prompt hasn't begun yet. `sessionEnd`: no page follows the
 * session and no turn is running, or the user deletes the session. `deletion`: the user deletes the session; this comes
 * after `sessionEnd`. `disposal`: the whole bridge is closed.
 */
export type ClearingMoment = 'turnEnd' | 'sessionEnd' | 'deletion' | 'disposal';

/** `endedAt` is when the turn ended. Data that was stored later belongs to the next turn. */
type ClearFunction = (bridge: Bridge, sessionId: string, endedAt?: number) => unknown;
type ClearingRule = { readonly name: string } & { readonly [Moment in ClearingMoment]?: ClearFunction };

/** Names of the rules that clear the texts behind the tools' markers. Null if a tool's own service clears its texts. */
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
    turnEnd: (_, sessionId) => setDesensitization(sessionId, null),
    sessionEnd: (_, sessionId) => setDesensitization(sessionId, null),
  },
  ...createToolTextRules(),
  {
    // These counts say how many texts the model didn't get. `settleTurn` reads them before they are cleared.
    name: 'withheld-content',
    turnEnd: (_, sessionId) => consumeInjectionTerminals(sessionId),
    sessionEnd: (_, sessionId) => consumeInjectionTerminals(sessionId),
  },
  {
    name: 'guarded-files',
    turnEnd: (_, sessionId, endedAt) => forgetFilesToMask(sessionId, endedAt),
    sessionEnd: (_, sessionId) => forgetFilesToMask(sessionId),
    // The files that the user has refused stay refused when he closes the conversation and opens it again.
    deletion: (_, sessionId) => forgetRefusedFiles(sessionId),
  },
  ...TURN_END_HANDLERS.map(({ name, endTurn }) => ({
    name: `${name}-turn`,
    turnEnd: (_: Bridge, sessionId: string, endedAt?: number) => endTurn(sessionId, endedAt),
  })),
  {
    name: 'cloud-agent-session',
    // Not at `sessionEnd`: the user can still save the cloud's files when he opens the conversation again.
    deletion: (bridge, sessionId) => loadCloudAgent(bridge)?.clearSession(sessionId),
    disposal: () => getSharedCloudAgentToolService()?.disposeAll(),
  },
  {
    name: 'sub-agents',
    sessionEnd: (_, sessionId) => getSharedSpawnAgentToolService()?.clearSession(sessionId),
  },
  {
    name: 'user-decisions',
    turnEnd: ({ decisions }, sessionId, endedAt) => decisions.endTurn(sessionId, endedAt),
    sessionEnd: ({ decisions }, sessionId) => decisions.endTurn(sessionId),
  },
  {
    name: 'access-mode-snapshots',
    turnEnd: onlyIfIdle(({ accessMode }, sessionId) => accessMode.clearTurnTerminal(sessionId)),
    sessionEnd: ({ accessMode }, sessionId) => accessMode.clearTurnSnapshots(sessionId),
  },
  {
    name: 'deferred-access-tier',
    turnEnd: onlyIfIdle(({ decisions }, sessionId) => decisions.tierApplier()?.applyDeferred(sessionId)),
    // If the session weren't forgotten, a change of the access tier would send a command to it, and the engine would
    // write a new log for the deleted session.
    deletion: ({ decisions }, sessionId) => decisions.tierApplier()?.forgetSession(sessionId),
  },
  {
    name: 'turn-context',
    sessionEnd: ({ turnContexts }, sessionId) => turnContexts.clearSession(sessionId),
  },
  {
    name: 'prompt-workspaces',
    deletion: ({ promptWorkspaces }, sessionId) => promptWorkspaces.clearSession(sessionId),
  },
  { name: 'presented-files', deletion: forgetPresentedFiles },
  { name: 'recognized-texts', deletion: deleteRecognizedTexts },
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

/** Creates the rules that clear the texts behind the tools' markers. */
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

/** Skips the clearing while the engine has another prompt of the session, which still needs the data. */
function onlyIfIdle(clear: ClearFunction): ClearFunction {
  return (bridge, sessionId) => !turnsOf(bridge, sessionId).hasPromptAtEngine && clear(bridge, sessionId);
}

/** Returns true if no step has failed. Doesn't wait for asynchronous steps. */
export function clearSessionState(
  bridge: Bridge,
  moment: ClearingMoment,
  sessionId = '',
  { logLabel = 'session state', endedAt }: { readonly logLabel?: string; readonly endedAt?: number } = {},
): boolean {
  let isComplete = true;
  for (const rule of CLEARING_RULES) {
    const logFailure = (error: unknown) =>
      bridge.logger.warn(`${logLabel} step failed (${rule.name}): ${errorText(error)}`);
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

/** Drops the prompts sent to the engine. Call this when the engine has stopped or the session is being deleted. */
export function dropSentPrompts(bridge: Bridge, sessionId: string): void {
  const turns = turnsOf(bridge, sessionId);
  if (!turns.hasPromptAtEngine) return;
  const withheldFailure = withheldContentFailure(consumeInjectionTerminals(sessionId));
  turns.dropSent(synthesizedTurnFailureFor('runtime-unavailable'), withheldFailure);
  bridge.queueListeners.get(sessionId)?.close();
  clearSessionState(bridge, 'turnEnd', sessionId);
}
