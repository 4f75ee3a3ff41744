// The user's settings for masking files in the running turn. They take priority over what the model asks for.
import type { DshPromptDesensitizationSettings } from '#shared/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { isOneOf } from '#shared/protocol/guards.ts';
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import { dropOldest } from '../../common/dropOldest.ts';

export const MAX_EXTRA_TERMS = DSH_BRIDGE_LIMITS.maxDesensitizationExtraTerms;
const DEFAULT_MAX_SESSIONS = 64;

export interface DesensitizeTurnSettings {
  readonly maskChar: '*' | '□' | null;
  readonly extraTerms: readonly string[];
  /** Further conditions in the user's own words. */
  readonly supplementary: string;
  /** The user's name for the masked copy, without extension. */
  readonly outputStem: string | null;
  readonly outputFormat: DshPromptDesensitizationSettings['outputFormat'] | null;
  readonly beautifyLayout: boolean;
  /** Further settings, which only the document worker understands. The JSON text of an object. */
  readonly policyJson: string | null;
}

export function normalizeDesensitizeTurnSettings(
  settings: DshPromptDesensitizationSettings,
): DesensitizeTurnSettings {
  const { maskChar, extraTerms = [], supplementary = '', outputStem = '', outputFormat = null } = settings;
  const terms = new Set(extraTerms.map((term) => term.trim()).filter(Boolean));
  const policy = parseJson(settings.policyJson ?? '');
  return {
    maskChar: isOneOf(maskChar, ['*', '□'] as const) ? maskChar : null,
    extraTerms: [...terms].slice(0, MAX_EXTRA_TERMS),
    supplementary: supplementary.trim(),
    outputStem: outputStem.trim() || null,
    outputFormat,
    beautifyLayout: settings.beautifyLayout === true,
    policyJson: isRecord(policy) ? JSON.stringify(policy) : null,
  } satisfies Record<keyof DshPromptDesensitizationSettings, unknown>;
}

/**
 * Adds the words to mask from the settings of other turns. If it is unclear which turn a call belongs to, the words of
 * all possible turns are masked. The other settings aren't used: the copy could be named after another client.
 */
export function addExtraTermsOf(
  own: DesensitizeTurnSettings | null,
  others: readonly DesensitizeTurnSettings[],
): DesensitizeTurnSettings | null {
  if (own === null && others.length === 0) return null;
  const settings = own ?? normalizeDesensitizeTurnSettings({});
  const terms = [settings, ...others].flatMap(({ extraTerms }) => extraTerms);
  return { ...settings, extraTerms: [...new Set(terms)] };
}

/** Stores the settings by session. If there are too many sessions, removes the settings that were saved longest ago. */
export function createDesensitizeTurnSettingsStore({ maxSessions = DEFAULT_MAX_SESSIONS } = {}) {
  const bySession = new Map<string, DesensitizeTurnSettings>();
  return {
    set(sessionId: string, settings: DesensitizeTurnSettings): void {
      if (sessionId === '') return;
      bySession.delete(sessionId);
      bySession.set(sessionId, settings);
      dropOldest(bySession, Math.max(maxSessions, 1));
    },
    get: (sessionId: string): DesensitizeTurnSettings | null => bySession.get(sessionId) ?? null,
    clear: (sessionId: string): boolean => bySession.delete(sessionId),
    clearAll(): number {
      const { size } = bySession;
      bySession.clear();
      return size;
    },
    size: () => bySession.size,
  };
}

let sharedStore: ReturnType<typeof createDesensitizeTurnSettingsStore> | undefined;

export function getSharedDesensitizeTurnSettingsStore() {
  sharedStore ??= createDesensitizeTurnSettingsStore();
  return sharedStore;
}
