// The user's two settings for the local agent: the access tier, and the consent that the model may read
// workspace content. Each account on this device has its own, and a turn keeps those it was accepted under.
import {
  type DshAccessMode,
  isDshAccessMode,
  tierOfLegacyMode,
} from '../../../src/services/dsh/accessMode.ts';
import { filledTextUpTo } from '../../../src/services/dsh/recordShape.ts';
import { isFilled, isRecord } from '../../../src/services/dsh/text.ts';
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
  /** Without one, nothing outlives the process. */
  readonly store?: AccessModeStore;
  /** Who uses which device at this moment; until both are known the settings cannot be changed. */
  readonly scope?: () => AccessModeScope;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

export type DshAccessModeAuthority = ReturnType<typeof createDshAccessModeAuthority>;

const DEFAULT_STATE: AccessModeState = Object.freeze({ mode: 'view-only', aiRead: true });
const SCOPE_UNREADY_STATE: AccessModeState = Object.freeze({ mode: 'view-only', aiRead: false });
const MAX_PERSIST_ENTRIES = 8;
const isStoredKey = filledTextUpTo(256);

/** Null while the account or the device is unknown. */
export function accessModeScopeKey(scope: AccessModeScope | undefined): string | null {
  return isFilled(scope?.ownerScope) && isFilled(scope.deviceId)
    ? `${scope.ownerScope}\n${scope.deviceId}`
    : null;
}

export function createDshAccessModeAuthority({ store, scope, logger }: DshAccessModeAuthorityDeps = {}) {
  /** By scope key; the scope that changed last stands last. */
  const stateByScope = new Map<string, AccessModeState>();
  const scopesToReselect = new Set<string>();
  const turnSnapshots = createTurnSnapshots<AccessModeState>();
  /** What a scope without stored settings has; null until the store was read. */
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

  function loadStates(): AccessModeState {
    for (const entry of readEntries().slice(0, MAX_PERSIST_ENTRIES)) {
      if (!isRecord(entry) || !isStoredKey(entry.key)) continue;
      const { tier, needsReselect } = isDshAccessMode(entry.mode)
        ? { tier: entry.mode, needsReselect: false }
        : tierOfLegacyMode(entry.mode);
      if (needsReselect) scopesToReselect.add(entry.key);
      if (!stateByScope.has(entry.key))
        stateByScope.set(entry.key, { mode: tier, aiRead: entry.aiRead !== false });
    }
    // Whoever had withdrawn the consent must not find it given because the file was damaged.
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

    /** Gives the tier that is in force afterwards. */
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

    /** Gives the consent that is in force afterwards. */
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
    /** The setting of the turn, else of the session's newest one, else the live one. */
    modeFor: (sessionId: string, requestId?: string): DshAccessMode => stateOfTurn(sessionId, requestId).mode,
    aiReadFor: (sessionId: string, requestId?: string): boolean => stateOfTurn(sessionId, requestId).aiRead,
    hasActiveTurnSnapshot: (sessionId: string): boolean => turnSnapshots.latest(sessionId) !== null,
    clearTurnTerminal: (sessionId: string): void => void turnSnapshots.clearSession(sessionId),
    clearTurnSnapshots: (sessionId: string): void => void turnSnapshots.clearSession(sessionId),

    /** True for a user whose full access was taken back by an update, until a tier is chosen again. */
    needsTierReselect(): boolean {
      const scopeKey = currentScopeKey();
      if (scopeKey === null) return false;
      initialState ??= loadStates();
      return scopesToReselect.has(scopeKey);
    },
  };
}
