// Stores the user's two settings for the agent: the access tier, and whether the model may read files of the workspace.
// Each account on this device has its own settings. Also remembers which settings applied when the prompt of a turn was
// accepted.
import { type DshAccessMode, isDshAccessMode, tierOfLegacyMode } from '#shared/accessMode.ts';
import { filledTextUpTo } from '#shared/recordShape.ts';
import { isFilled, isRecord } from '#shared/simpleValues.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import { createTurnSnapshots } from '../turnContext/turnSnapshots.ts';
import type { AccessModeStore } from './accessModeFileStore.ts';

export interface AccessModeState {
  readonly mode: DshAccessMode;
  readonly aiRead: boolean;
}

export interface AccessModeScope {
  readonly ownerScope: unknown;
  readonly deviceId: unknown;
}

export interface DshAccessModeAuthorityDeps {
  /** Without a store, the settings are lost when the application quits. */
  readonly store?: AccessModeStore;
  /** Returns the signed-in account and this device. The settings can't be changed until both are known. */
  readonly scope?: () => AccessModeScope;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

export type DshAccessModeAuthority = ReturnType<typeof createDshAccessModeAuthority>;

const DEFAULT_STATE: AccessModeState = Object.freeze({ mode: 'view-only', aiRead: true });
const SCOPE_UNREADY_STATE: AccessModeState = Object.freeze({ mode: 'view-only', aiRead: false });
const MAX_PERSIST_ENTRIES = 8;
const isScopeKey = filledTextUpTo(256);

/** Returns the key for an account's settings on a device. Null while the account or the device is unknown. */
export function accessModeScopeKey(scope: AccessModeScope | undefined): string | null {
  return isFilled(scope?.ownerScope) && isFilled(scope.deviceId)
    ? `${scope.ownerScope}\n${scope.deviceId}`
    : null;
}

export function createDshAccessModeAuthority({ store, scope, logger }: DshAccessModeAuthorityDeps = {}) {
  /** The settings by scope key. The entry that was changed last is at the end. */
  const stateByScope = new Map<string, AccessModeState>();
  const scopesToReselect = new Set<string>();
  const turnSnapshots = createTurnSnapshots<AccessModeState>();
  /** The settings for accounts that have none stored. Null until the store has been read. */
  let initialState: AccessModeState | null = null;

  const currentScopeKey = () => accessModeScopeKey(scope?.());

  function stateOf(scopeKey: string): AccessModeState {
    initialState ??= loadStates();
    return stateByScope.get(scopeKey) ?? initialState;
  }

  function currentState(): AccessModeState {
    const scopeKey = currentScopeKey();
    return scopeKey === null ? SCOPE_UNREADY_STATE : stateOf(scopeKey);
  }

  /** Reads the stored settings into `stateByScope`. Returns the settings for accounts that have none stored. */
  function loadStates(): AccessModeState {
    for (const entry of readEntries().slice(0, MAX_PERSIST_ENTRIES)) {
      if (!isRecord(entry) || !isScopeKey(entry.key)) continue;
      const { tier, needsReselect } = isDshAccessMode(entry.mode)
        ? { tier: entry.mode, needsReselect: false }
        : tierOfLegacyMode(entry.mode);
      if (needsReselect) scopesToReselect.add(entry.key);
      if (!stateByScope.has(entry.key))
        stateByScope.set(entry.key, { mode: tier, aiRead: entry.aiRead !== false });
    }
    // If stored settings were lost, the user may have forbidden the model to read files: so forbid it now.
    return store?.hasLostSettings?.() ? { ...DEFAULT_STATE, aiRead: false } : DEFAULT_STATE;
  }

  function readEntries(): readonly unknown[] {
    try {
      const entries = store?.read() ?? [];
      if (Array.isArray(entries)) return entries;
      logger?.warn('dsh access mode persisted record invalid; falling back to default');
    } catch {}
    return [];
  }

  function saveState(scopeKey: string, state: AccessModeState): boolean {
    stateByScope.delete(scopeKey);
    stateByScope.set(scopeKey, state);
    const persisted = persist();
    if (!persisted) logger?.warn('dsh access mode persist failed (in-memory applied)');
    return persisted;
  }

  function persist(): boolean {
    const entries = [...stateByScope].slice(-MAX_PERSIST_ENTRIES);
    try {
      return store?.write(entries.map(([key, { mode, aiRead }]) => ({ key, mode, aiRead }))) ?? false;
    } catch {
      return false;
    }
  }

  function stateOfTurn(sessionId: string, requestId?: string): AccessModeState {
    const ownSnapshot = requestId ? turnSnapshots.get(sessionId, requestId) : null;
    return ownSnapshot ?? turnSnapshots.latest(sessionId) ?? currentState();
  }

  return {
    current: (): DshAccessMode => currentState().mode,
    aiRead: (): boolean => currentState().aiRead,

    /** Returns the access tier that now applies: still the old one if the new one couldn't be set. */
    set(mode: unknown): DshAccessMode {
      if (!isDshAccessMode(mode)) {
        logger?.warn('dsh access mode set rejected (invalid value)');
        return currentState().mode;
      }
      const scopeKey = currentScopeKey();
      if (scopeKey === null) {
        logger?.warn('dsh access mode set rejected (user/device scope not ready)');
        return SCOPE_UNREADY_STATE.mode;
      }
      const previous = stateOf(scopeKey);
      scopesToReselect.delete(scopeKey);
      const persisted = saveState(scopeKey, { ...previous, mode });
      logger?.info(`dsh access mode changed: ${previous.mode} -> ${mode} (persisted=${persisted})`);
      return mode;
    },

    /** Returns the setting that applies afterwards: the old value if the new value can't be set. */
    setAiRead(aiRead: unknown): boolean {
      if (typeof aiRead !== 'boolean') {
        logger?.warn('dsh access aiRead set rejected (invalid value)');
        return currentState().aiRead;
      }
      const scopeKey = currentScopeKey();
      if (scopeKey === null) {
        logger?.warn('dsh access aiRead set rejected (user/device scope not ready)');
        return SCOPE_UNREADY_STATE.aiRead;
      }
      const previous = stateOf(scopeKey);
      if (aiRead === previous.aiRead) return aiRead;
      const persisted = saveState(scopeKey, { ...previous, aiRead });
      logger?.info(`dsh access aiRead changed: ${previous.aiRead} -> ${aiRead} (persisted=${persisted})`);
      return aiRead;
    },

    snapshotTurn(sessionId: string, requestId = ''): void {
      if (isFilled(sessionId) && currentScopeKey() !== null)
        turnSnapshots.put(sessionId, requestId, currentState());
    },
    /**
     * Returns the tier that applied when the turn's prompt was accepted. If the turn is unknown, returns the tier of
     * the session's latest turn, or else the current tier.
     */
    modeFor: (sessionId: string, requestId?: string): DshAccessMode => stateOfTurn(sessionId, requestId).mode,
    aiReadFor: (sessionId: string, requestId?: string): boolean => stateOfTurn(sessionId, requestId).aiRead,
    hasActiveTurnSnapshot: (sessionId: string): boolean => turnSnapshots.latest(sessionId) !== null,
    /** Called when a turn has ended and the engine has no other prompt of the session. */
    clearTurnTerminal: (sessionId: string): void => void turnSnapshots.clearSession(sessionId),
    clearTurnSnapshots: (sessionId: string): void => void turnSnapshots.clearSession(sessionId),

    /** True if an update of the application has withdrawn the user's full access and he hasn't chosen a tier since. */
    needsTierReselect(): boolean {
      const scopeKey = currentScopeKey();
      if (scopeKey === null) return false;
      initialState ??= loadStates();
      return scopesToReselect.has(scopeKey);
    },
  };
}
