// The access tiers between which the user chooses, and the two older modes that they replaced.
import { DSH_BRIDGE_ACCESS_MODES } from './protocol/bridgeTables.ts';
import { isOneOf } from './protocol/guards.ts';

export const DSH_ACCESS_MODES = DSH_BRIDGE_ACCESS_MODES;
export type DshAccessMode = (typeof DSH_ACCESS_MODES)[number];

export const LEGACY_DSH_ACCESS_MODES = Object.freeze(['default', 'full-access'] as const);

/** The engine's own permission preset for each tier. */
export const NATIVE_PRESET_OF_TIER = Object.freeze({
  'view-only': 'read-only',
  'workspace-write': 'workspace-write',
  full: 'danger-full-access',
} as const satisfies Record<DshAccessMode, string>);

export function isDshAccessMode(value: unknown): value is DshAccessMode {
  return isOneOf(value, DSH_ACCESS_MODES);
}

/** Turns every older or unknown mode into view-only. A user who had full access has to choose a tier again. */
export function tierOfLegacyMode(mode: unknown): { tier: DshAccessMode; needsReselect: boolean } {
  return { tier: 'view-only', needsReselect: mode === 'full-access' };
}
