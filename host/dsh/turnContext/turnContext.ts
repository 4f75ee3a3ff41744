// Stores the settings that applied when each prompt was accepted. The user may change his settings while the turn is
// running, so code that needs the turn's own settings reads them here.
import { type DshAccessMode, isDshAccessMode } from '#shared/accessMode.ts';
import { MAX_MOUNTED_KB_IDS } from '#shared/protocol/bridgeTables.ts';
import { isOneOf } from '#shared/protocol/guards.ts';
import { DSH_ANSWER_MODES, DSH_RUNTIME_SELECTIONS } from '#shared/routeDecision.ts';
import { isFilled, isIdentifier } from '#shared/simpleValues.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { createTurnSnapshots } from './turnSnapshots.ts';

export { MAX_MOUNTED_KB_IDS };
export const DSH_TURN_CONTEXT_RUNTIMES = DSH_RUNTIME_SELECTIONS;
/**
 * An id of 128 characters is still accepted, one of 129 is refused.
 */
const MAX_ID_LENGTH = 128;

export interface DshTurnContextSnapshot {
  readonly sessionId: string;
  readonly requestId: string;
  readonly selectedRuntime: (typeof DSH_TURN_CONTEXT_RUNTIMES)[number];
  readonly answerMode: (typeof DSH_ANSWER_MODES)[number] | null;
  readonly mountedKnowledgeBaseIds: readonly string[];
  readonly permissionMode: DshAccessMode;
  readonly aiRead: boolean;
  readonly workspaceId: string | null;
  /** Milliseconds since the epoch. */
  readonly registeredAt: number;
}

/**
 * The values are `unknown` and may be missing, so the compiler guarantees nothing about them.
 * `register` has to check each field before it goes into a snapshot.
 */
export type DshTurnContextInput = {
  readonly [Field in Exclude<keyof DshTurnContextSnapshot, 'registeredAt'>]?: unknown;
};

export interface DshTurnContextRegistryDeps {
  readonly now?: () => number;
  readonly logger?: Pick<BoundedLogger, 'warn'>;
}

export type DshTurnContextRegistry = ReturnType<typeof createDshTurnContextRegistry>;

export function createDshTurnContextRegistry({ now = Date.now, logger }: DshTurnContextRegistryDeps = {}) {
  const contexts = createTurnSnapshots<DshTurnContextSnapshot>();

  // Returns null so that `register` can log the reason and end in one statement.
  function reject(reason: string): null {
    logger?.warn(`turn context register rejected (${reason})`);
    return null;
  }

  return {
    register(input: DshTurnContextInput): DshTurnContextSnapshot | null {
      const { sessionId, requestId, selectedRuntime, answerMode, permissionMode, workspaceId } = input;
      // Ids, runtime and permission mode have no fallback: the first wrong one ends the call, and
      // its reason is the one logged. The remaining fields get a default instead.
      if (!isId(sessionId) || !isId(requestId)) return reject('invalid session/request id');
      if (!isOneOf(selectedRuntime, DSH_TURN_CONTEXT_RUNTIMES)) return reject('invalid selected runtime');
      if (!isDshAccessMode(permissionMode)) return reject('invalid permission mode');
      const mountedIds = Array.isArray(input.mountedKnowledgeBaseIds) ? input.mountedKnowledgeBaseIds : [];
      // Every lookup returns this same object, so a caller that changed it would change the
      // settings for all others. `Object.freeze` isn't deep, which is why the list of ids is
      // frozen separately.
      const snapshot: DshTurnContextSnapshot = Object.freeze({
        sessionId,
        requestId,
        selectedRuntime,
        answerMode: isOneOf(answerMode, DSH_ANSWER_MODES) ? answerMode : null,
        mountedKnowledgeBaseIds: Object.freeze(mountedIds.filter(isId).slice(0, MAX_MOUNTED_KB_IDS)),
        permissionMode,
        aiRead: input.aiRead === true,
        workspaceId: isFilled(workspaceId) ? workspaceId : null,
        registeredAt: now(),
      });
      // Runs only after all checks, so a refused call leaves an earlier snapshot of the same turn
      // in place.
      contexts.put(sessionId, requestId, snapshot);
      return snapshot;
    },
    lookup: contexts.get,
    lookupLatest: contexts.latest,
    clearTurnTerminal: contexts.remove,
    clearSession: contexts.clearSession,
    // Has to be a getter. A plain property would keep the size from the moment of creation, which
    // is 0.
    get size() {
      return contexts.size;
    },
  };
}

/**
 * Takes one parameter on purpose of its use in `filter`, which also passes the index.
 * `isIdentifier` used there directly would take the index as the maximum length.
 */
function isId(value: unknown): value is string {
  return isIdentifier(value, MAX_ID_LENGTH);
}
