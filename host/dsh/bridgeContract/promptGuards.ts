// Type guards for the optional parts of a prompt: the local tool that the user has chosen, the tool's desensitization
// settings, and a task for a cloud agent. Each guard can be called with any value.
import type {
  DshDelegationAttachmentRef,
  DshPromptDelegationMarker,
  DshPromptDesensitizationSettings,
  DshPromptLocalToolIntent,
} from '#shared/protocol/agentRequests.ts';
import {
  DELEGATION_CAPABILITY_ID_PATTERN,
  type DESENSITIZATION_SETTINGS_KEYS,
  DSH_BRIDGE_LIMITS,
  DSH_DESENSITIZATION_OUTPUT_FORMATS,
  LOCAL_TOOL_ID_PATTERN,
} from '#shared/protocol/bridgeTables.ts';
import { isOneOf } from '#shared/protocol/guards.ts';
import { isOpaqueUri } from '#shared/protocol/projectedEvents.ts';
import {
  filledTextUpTo,
  hasShape,
  isBoolean,
  isText,
  nonBlankTextUpTo,
  optional,
  type ShapeOf,
  textMatching,
  textUpTo,
  type ValueRule,
} from '#shared/recordShape.ts';
import { isListOf, isRecord, isWholeNumber, parseJson } from '#shared/simpleValues.ts';

/**
 * Unlike the other length limits here, this one doesn't come from `DSH_BRIDGE_LIMITS` and isn't
 * exported, so code that builds prompts can't import it.
 */
const MAX_SELECTION_SNAPSHOT_LENGTH = 8192;
/**
 * Without the `g` flag `test` keeps no position between calls, so one pattern object can serve for
 * all values.
 */
const FORBIDDEN_IN_TERM = /[\0\r\n]/;
const FORBIDDEN_IN_FILE_NAME = /[/\\\0\r\n]/;

const hasTermLength = nonBlankTextUpTo(DSH_BRIDGE_LIMITS.maxDesensitizationExtraTermLength);
const hasStemLength = nonBlankTextUpTo(DSH_BRIDGE_LIMITS.maxDesensitizationOutputStemLength);
const hasPolicyLength = textUpTo(DSH_BRIDGE_LIMITS.maxDesensitizationPolicyJsonLength);
const hasFileNameLength = filledTextUpTo(DSH_BRIDGE_LIMITS.maxArtifactDisplayNameLength);

/**
 * The length rule must come first: it lets only text through, while `test` alone would turn a
 * number or null into text and could accept it.
 */
function isExtraTerm(value: unknown): value is string {
  return hasTermLength(value) && !FORBIDDEN_IN_TERM.test(value);
}

/**
 * A name of dots alone is refused, even with spaces around it, because `.` and `..` mean
 * directories. So ' .. ' fails, but '..a' passes.
 */
export function isDesensitizationOutputStemLike(value: unknown): value is string {
  return hasStemLength(value) && !FORBIDDEN_IN_FILE_NAME.test(value) && !/^\.+$/.test(value.trim());
}

/**
 * The text must hold a JSON object. The parsed object is thrown away here, so code that uses the
 * policy has to parse the text again.
 */
function isPolicyJson(value: unknown): boolean {
  return hasPolicyLength(value) && isRecord(parseJson(value));
}

/**
 * The type annotation ties the members to the list of settings keys, and `satisfies` ties them to
 * the settings type. A setting that is added to only one of them therefore fails to compile until
 * a rule is added here.
 */
const DESENSITIZATION_SETTINGS_SHAPE: Readonly<
  Record<(typeof DESENSITIZATION_SETTINGS_KEYS)[number], ValueRule>
> = {
  maskChar: optional((value) => value === '*' || value === '□'),
  extraTerms: optional((value) =>
    isListOf(value, isExtraTerm, 0, DSH_BRIDGE_LIMITS.maxDesensitizationExtraTerms),
  ),
  supplementary: optional(textUpTo(DSH_BRIDGE_LIMITS.maxDesensitizationSupplementaryLength)),
  outputStem: optional(isDesensitizationOutputStemLike),
  outputFormat: optional((value) => isOneOf(value, DSH_DESENSITIZATION_OUTPUT_FORMATS)),
  beautifyLayout: optional(isBoolean),
  policyJson: optional(isPolicyJson),
} satisfies ShapeOf<DshPromptDesensitizationSettings>;

export function isDshPromptDesensitizationSettings(
  value: unknown,
): value is DshPromptDesensitizationSettings {
  return hasShape(value, DESENSITIZATION_SETTINGS_SHAPE);
}

/**
 * The settings are checked as part of the intent, so one invalid setting makes the whole intent
 * invalid. An intent without settings is valid.
 */
const LOCAL_TOOL_INTENT_SHAPE: ShapeOf<DshPromptLocalToolIntent> = {
  toolId: textMatching(LOCAL_TOOL_ID_PATTERN),
  desensitization: optional(isDshPromptDesensitizationSettings),
};

export function isDshPromptLocalToolIntent(value: unknown): value is DshPromptLocalToolIntent {
  return hasShape(value, LOCAL_TOOL_INTENT_SHAPE);
}

export const isDelegationSourceUriLike = isOpaqueUri;

/** True for a file name, but not for a path. Spaces alone count as a name. */
export function isDelegationDisplayNameLike(value: unknown): value is string {
  return hasFileNameLength(value) && !FORBIDDEN_IN_FILE_NAME.test(value);
}

/**
 * A reference needs both a name and a source. The type and the size may be missing, but if they
 * are present, they must be valid.
 */
const ATTACHMENT_REF_SHAPE: ShapeOf<DshDelegationAttachmentRef> = {
  displayName: isDelegationDisplayNameLike,
  sourceUri: isDelegationSourceUriLike,
  mimeType: optional(isText),
  sizeBytes: optional((value) => isWholeNumber(value, 0)),
};

function isAttachmentRef(value: unknown): value is DshDelegationAttachmentRef {
  return hasShape(value, ATTACHMENT_REF_SHAPE);
}

/**
 * The question must contain more than spaces, while the selected text may be empty. One invalid
 * attachment reference makes the whole marker invalid; it isn't dropped from the list.
 */
const DELEGATION_MARKER_SHAPE: ShapeOf<DshPromptDelegationMarker> = {
  capabilityId: textMatching(DELEGATION_CAPABILITY_ID_PATTERN),
  question: nonBlankTextUpTo(DSH_BRIDGE_LIMITS.maxTextLength),
  selectionSnapshot: optional(textUpTo(MAX_SELECTION_SNAPSHOT_LENGTH)),
  attachmentRefs: optional((value) =>
    isListOf(value, isAttachmentRef, 0, DSH_BRIDGE_LIMITS.maxDelegationAttachmentRefs),
  ),
};

export function isDshPromptDelegationMarker(value: unknown): value is DshPromptDelegationMarker {
  return hasShape(value, DELEGATION_MARKER_SHAPE);
}
