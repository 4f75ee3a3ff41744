// The rollout policy, which decides who can use the local agent: its fields, and the possible reasons for a decision.
// The host fetches and checks the policy, and the page applies it.
import { isOneOf } from './protocol/guards.ts';
import { filledTextUpTo, isBoolean, isText, optional, textMatching, type ValueRule } from './recordShape.ts';
import { isListOf, isRecord, isWholeNumber } from './simpleValues.ts';

export const RUNTIME_POLICY_DECISION_REASONS = Object.freeze([
  'kill-switch',
  'config-unavailable-fail-closed',
  'denylist-match',
  'rollout-off',
  'version-mismatch',
  'allowlist-match',
  'allowlist-miss',
  'percentage-match',
  'percentage-miss',
  'full-rollout',
  'internal-allowlist',
  'dev-local-override',
  'local-escape-off',
  'identity-pending-fail-closed',
] as const);

/**
 * The inner lists are frozen separately, because `Object.freeze` doesn't reach nested objects.
 */
export const DSH_INTERNAL_TEST_ALLOWLIST = Object.freeze({
  userIds: Object.freeze([] as string[]),
  deviceIds: Object.freeze([] as string[]),
});

/**
 * Both the type of `rollout_mode` and its check in `FIELD_RULES` come from this list, so a new
 * mode has to be added only here.
 */
export const ROLLOUT_MODES = Object.freeze(['off', 'allowlist', 'percentage', 'full'] as const);
export const DOTTED_VERSION_PATTERN = /^\d+(?:\.\d+){0,3}$/;
export const POLICY_LIST_MAX_ITEMS = 10_000;
export const POLICY_ID_MAX_LENGTH = 128;
export const POLICY_SALT_MAX_LENGTH = 256;
export const POLICY_REVISION_MAX_LENGTH = 128;

export interface GrayscalePolicy {
  readonly rollout_mode: (typeof ROLLOUT_MODES)[number];
  readonly user_allowlist: readonly string[];
  readonly device_allowlist: readonly string[];
  readonly user_denylist: readonly string[];
  readonly device_denylist: readonly string[];
  readonly version_min: string | null;
  readonly version_max: string | null;
  readonly percent: number;
  readonly salt: string;
  readonly policy_revision: string;
  readonly expires_at: string | null;
  readonly kill_switch?: boolean;
}

const isPolicyId = filledTextUpTo(POLICY_ID_MAX_LENGTH);
const isVersion = textMatching(DOTTED_VERSION_PATTERN);
const isIdList: ValueRule = (value) => isListOf(value, isPolicyId, 0, POLICY_LIST_MAX_ITEMS);
/**
 * Null has to be let through before the pattern is applied, since a policy may leave either end of
 * the version range open.
 */
const isVersionLimit: ValueRule = (value) => value === null || isVersion(value);

/**
 * `Required` makes the compiler demand a rule for each field, even for the optional `kill_switch`.
 * A field added to `GrayscalePolicy` without a rule here doesn't compile.
 */
const FIELD_RULES: { readonly [Field in keyof Required<GrayscalePolicy>]: ValueRule } = {
  rollout_mode: (value) => isOneOf(value, ROLLOUT_MODES),
  user_allowlist: isIdList,
  device_allowlist: isIdList,
  user_denylist: isIdList,
  device_denylist: isIdList,
  version_min: isVersionLimit,
  version_max: isVersionLimit,
  // Both ends are allowed: 0 and 100 pass, 101 and 12.5 don't.
  percent: (value) => isWholeNumber(value, 0) && value <= 100,
  salt: filledTextUpTo(POLICY_SALT_MAX_LENGTH),
  policy_revision: filledTextUpTo(POLICY_REVISION_MAX_LENGTH),
  // `Date.parse` returns NaN for text that it can't read as a date. A date in the past passes,
  // because this checks the form of the policy and not whether it has expired.
  expires_at: (value) => value === null || (isText(value) && !Number.isNaN(Date.parse(value))),
  kill_switch: optional(isBoolean),
};

/** True if all known fields are valid. Other fields are allowed. */
export function isGrayscalePolicy(value: unknown): value is GrayscalePolicy {
  // Goes through the rules and not through the fields of the value. That is why unknown fields
  // don't matter, while a missing field reaches its rule as undefined and that rule decides. The
  // first rule that fails ends the check.
  return isRecord(value) && Object.entries(FIELD_RULES).every(([field, isValid]) => isValid(value[field]));
}
