// Checks the results of the cloud agent before the model reads them. If a result is incomplete or has the wrong type of
// file, it gets a lower status, and the model is told why.
import { isOneOf } from './protocol/guards.ts';
import { isBlank, ownValue, textOrEmpty } from './simpleValues.ts';

export * from './workspaceToolFailures.ts';

/**
 * This list is used at run time to recognize a status, and the type below is derived from it. A
 * status added here therefore also needs a lead, or the record of leads no longer compiles.
 */
export const CLOUD_DELEGATE_TERMINAL_STATUSES = Object.freeze([
  'completed',
  'partial',
  'unsupported',
  'needs_input',
  'failed',
  'cancelled',
] as const);
export type CloudDelegateTerminalStatus = (typeof CLOUD_DELEGATE_TERMINAL_STATUSES)[number];

/** If a task of the cloud agent fails, the same turn may request the same kind of work this many more times. */
export const CLOUD_DELEGATE_MAX_AUTO_RETRIES_AFTER_FAILURE = 1;

/** The first line of each result. It tells the model what to say to the user. */
export const CLOUD_DELEGATE_TERMINAL_LEADS: Readonly<Record<CloudDelegateTerminalStatus, string>> =
  Object.freeze({
    completed:
      '以下为 Hollarvine 的专业处理结果。请原样、完整地向用户转述该结果，不得增删法律内容或改写专业结论。',
    partial: '本任务部分完成（partial）。请向用户明确说明以下仅为已完成部分，不得把部分结果表述为完整结论。',
    unsupported: '本次请求暂不支持该处理（unsupported）。请向用户转述下述说明，不要自行替代回答专业问题。',
    needs_input:
      '这个任务还缺少必要信息。请向用户转述下述缺失说明并引导补充（例如缺少合同文件时，请用户上传后马上处理），不要自行臆测输入。',
    failed: '这个任务处理失败（failed）。请向用户转述下述失败说明，不要自行替代回答专业问题。',
    cancelled: '已取消，可随时重新开始。',
  });

export interface DelegationCapabilityQuality {
  /** A completed result must contain at least this many files with an id. */
  readonly expectedMinArtifacts: number;
  /** Formats from `ARTIFACT_FORMAT_TOKENS`. If the list is empty, every format is allowed. */
  readonly allowedArtifactTypes: readonly string[];
  readonly reviewRequired: boolean;
}

/**
 * The formats are the remaining arguments, so leaving them out gives the empty list, which allows
 * every format.
 */
function createQualityRule(
  expectedMinArtifacts: number,
  ...allowedArtifactTypes: string[]
): DelegationCapabilityQuality {
  // `Object.freeze` isn't recursive, so the list has to be frozen separately from the rule.
  return Object.freeze({
    expectedMinArtifacts,
    allowedArtifactTypes: Object.freeze(allowedArtifactTypes),
    reviewRequired: false,
  });
}

/**
 * Rules by capability id. For example, `legal.document.write` needs at least one file with an id,
 * and an xlsx file would be a mismatch. With a minimum of 0, an answer without files is enough.
 */
export const DSH_DELEGATION_CAPABILITY_QUALITY: Readonly<Record<string, DelegationCapabilityQuality>> =
  Object.freeze({
    'legal.contract.review': createQualityRule(0, 'markdown', 'docx'),
    'legal.case.prediction': createQualityRule(0, 'markdown'),
    'legal.case.retrospective': createQualityRule(0, 'markdown'),
    'legal.evidence.organization': createQualityRule(0, 'markdown', 'xlsx'),
    'legal.element.indictment': createQualityRule(1, 'docx'),
    'legal.lawsuit.due-diligence': createQualityRule(0, 'markdown'),
    'legal.document.read': createQualityRule(0, 'markdown'),
    'legal.document.write': createQualityRule(1, 'docx', 'pdf'),
    'legal.file.desensitization': createQualityRule(0, 'docx', 'pdf'),
    'legal.law.search': createQualityRule(0, 'markdown'),
    'legal.case.search': createQualityRule(0, 'markdown'),
    'legal.general.qa': createQualityRule(0, 'markdown'),
  });

/**
 * For ids that aren't in the table: no minimum and any format. An empty result is still an issue.
 */
const QUALITY_WITHOUT_EXPECTATIONS = createQualityRule(0);

/** The format of each artifact type. Types that aren't listed here are not checked. */
const ARTIFACT_FORMAT_TOKENS: Readonly<Record<string, string>> = {
  markdown: 'markdown',
  md: 'markdown',
  text: 'markdown',
  txt: 'markdown',
  docx: 'docx',
  pdf: 'pdf',
  xlsx: 'xlsx',
  pptx: 'pptx',
};

/**
 * The first and the last three lead to `failed`, the four about completed results to `partial`.
 */
export type CloudDelegateQualityIssue =
  | 'unknown-terminal-status'
  | 'completed-empty-result'
  | 'artifact-reference-unreachable'
  | 'artifact-count-below-expected'
  | 'artifact-type-mismatch'
  | 'partial-without-result'
  | 'unsupported-without-reason'
  | 'needs-input-without-guidance';

/**
 * These texts name the status that the result is given, so they must agree with the status passed
 * to `buildDowngradedVerdict`.
 */
const QUALITY_NOTICE_TEXT = {
  unknownStatus: '质量校验提示：收到未知终态，已按「处理失败」呈现。',
  completedEmpty:
    '质量校验提示：本次任务标记为完成，但结果正文与文件产物均为空，已按「部分完成」处理，请补充信息后重试。',
  partialWithoutResult: '质量校验提示：本任务标记部分完成但未携带任何结果，已按「处理失败」呈现。',
  unsupportedWithoutReason: '质量校验提示：本次处理未返回不支持原因说明，已按「处理失败」呈现。',
  needsInputWithoutGuidance: '质量校验提示：本次处理未返回需补充信息的说明，已按「处理失败」呈现。',
  artifactUnreachable: '质量校验提示：存在引用不可达的文件产物，已按「部分完成」处理。',
} as const;

function artifactCountNotice(expected: number, actual: number): string {
  return `质量校验提示：该能力完成判据要求至少 ${expected} 个文件产物，本次实际 ${actual} 个，已按「部分完成」处理。`;
}

/**
 * `type` is the artifact's own trimmed text, not its format token, so the model reads XLSX if the
 * cloud sent it in capitals.
 */
function artifactTypeNotice(type: string, allowed: readonly string[]): string {
  return `质量校验提示：产物类型「${type}」不在该能力声明的产物类型（${allowed.join('、')}）内，已按「部分完成」处理。`;
}

/** How a task of the cloud agent ended. The fields haven't been checked yet. */
export interface CloudDelegateTerminalFact {
  /**
   * Case matters: `Completed` is an unknown status.
   */
  readonly terminalStatus?: unknown;
  /**
   * Anything but a string counts as an empty answer.
   */
  readonly answerText?: unknown;
  /**
   * Anything but an array counts as no files.
   */
  readonly artifacts?: unknown;
  /**
   * An id without a rule isn't an error. The result is then checked without expectations about
   * files.
   */
  readonly capabilityId?: unknown;
}

export interface CloudDelegateArtifact {
  /**
   * Empty if the cloud sent no text for it. A file with a blank id counts as unreachable.
   */
  readonly artifactId: string;
  readonly artifactType: string;
  readonly title?: string;
}

export interface CloudDelegateQualityVerdict {
  readonly effectiveStatus: CloudDelegateTerminalStatus;
  readonly downgradedToPartial: boolean;
  readonly downgradedToFailed: boolean;
  /**
   * Empty if the reported status was accepted as it is.
   */
  readonly issues: readonly CloudDelegateQualityIssue[];
  /** Messages for the model: one for each issue, in the same order. */
  readonly notices: readonly string[];
}

export function isCloudDelegateTerminalStatus(value: unknown): value is CloudDelegateTerminalStatus {
  return isOneOf(value, CLOUD_DELEGATE_TERMINAL_STATUSES);
}

/**
 * Looks up the table's own keys, so that `constructor` gets the default rule and not the function
 * inherited from `Object`.
 */
export function dshDelegationCapabilityQualityOf(capabilityId: unknown): DelegationCapabilityQuality {
  return ownValue(DSH_DELEGATION_CAPABILITY_QUALITY, capabilityId) ?? QUALITY_WITHOUT_EXPECTATIONS;
}

/**
 * Drops entries that aren't objects and keeps the order of the others. An object without a usable
 * id stays in the list with an empty one, so that the check can report it instead of overlooking
 * it.
 */
export function normalizeArtifacts(value: unknown): CloudDelegateArtifact[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter((item) => typeof item === 'object' && item !== null)
    .map(({ artifactId, artifactType, title }) => ({
      artifactId: textOrEmpty(artifactId),
      artifactType: textOrEmpty(artifactType),
      ...(typeof title === 'string' && { title }),
    }));
}

/**
 * Keeps an issue together with its notice until the verdict is built, which gives both lists the
 * same order.
 */
type Finding = readonly [CloudDelegateQualityIssue, notice: string];

/**
 * Chooses the check by the reported status. `failed` and `cancelled` have none and pass even with
 * an empty answer.
 */
export function validateCloudDelegateTerminal(fact: CloudDelegateTerminalFact): CloudDelegateQualityVerdict {
  const status = fact.terminalStatus;
  const artifacts = normalizeArtifacts(fact.artifacts);
  const hasAnswer = !isBlank(textOrEmpty(fact.answerText));
  // A file counts here even without an id, so a partial result that has only such a file stays
  // `partial`.
  const hasResult = hasAnswer || artifacts.length > 0;

  // This comes first because it also narrows `status` to the known values for the code below. An
  // answer doesn't save a result with an unknown status.
  if (!isCloudDelegateTerminalStatus(status)) {
    return buildDowngradedVerdict('failed', ['unknown-terminal-status', QUALITY_NOTICE_TEXT.unknownStatus]);
  }
  if (status === 'completed') {
    const findings = checkCompletedResult(
      hasResult,
      artifacts,
      dshDelegationCapabilityQualityOf(fact.capabilityId),
    );
    // The new status isn't checked in turn: a completed task with neither answer nor files ends as
    // `partial`, not as `failed`.
    if (findings.length > 0) return buildDowngradedVerdict('partial', ...findings);
  }
  if (status === 'partial' && !hasResult) {
    return buildDowngradedVerdict('failed', [
      'partial-without-result',
      QUALITY_NOTICE_TEXT.partialWithoutResult,
    ]);
  }
  // Only the answer counts here and for `needs_input`, because it has to contain the reason or say
  // what is missing. Files can't replace it.
  if (status === 'unsupported' && !hasAnswer) {
    return buildDowngradedVerdict('failed', [
      'unsupported-without-reason',
      QUALITY_NOTICE_TEXT.unsupportedWithoutReason,
    ]);
  }
  if (status === 'needs_input' && !hasAnswer) {
    return buildDowngradedVerdict('failed', [
      'needs-input-without-guidance',
      QUALITY_NOTICE_TEXT.needsInputWithoutGuidance,
    ]);
  }
  return {
    effectiveStatus: status,
    downgradedToPartial: false,
    downgradedToFailed: false,
    issues: [],
    notices: [],
  };
}

function buildDowngradedVerdict(
  effectiveStatus: 'partial' | 'failed',
  ...findings: Finding[]
): CloudDelegateQualityVerdict {
  return {
    effectiveStatus,
    downgradedToPartial: effectiveStatus === 'partial',
    downgradedToFailed: effectiveStatus === 'failed',
    issues: findings.map(([issue]) => issue),
    notices: findings.map(([, notice]) => notice),
  };
}

/**
 * Collects all kinds of problems instead of stopping at the first. An indictment with neither
 * answer nor file gets two: an empty result, and 0 files where 1 is required.
 */
function checkCompletedResult(
  hasResult: boolean,
  artifacts: readonly CloudDelegateArtifact[],
  { expectedMinArtifacts, allowedArtifactTypes }: DelegationCapabilityQuality,
): Finding[] {
  const findings: Finding[] = [];
  if (!hasResult) findings.push(['completed-empty-result', QUALITY_NOTICE_TEXT.completedEmpty]);

  const reachableCount = artifacts.filter((artifact) => !isBlank(artifact.artifactId)).length;
  if (reachableCount < artifacts.length) {
    findings.push(['artifact-reference-unreachable', QUALITY_NOTICE_TEXT.artifactUnreachable]);
  }
  if (reachableCount < expectedMinArtifacts) {
    findings.push([
      'artifact-count-below-expected',
      artifactCountNotice(expectedMinArtifacts, reachableCount),
    ]);
  }

  const types = artifacts.map((artifact) => artifact.artifactType.trim());
  // Stops at the first wrong type, so several wrong files give one issue. A type such as zip has
  // no token and is skipped.
  const unexpectedType = types.find((type) => {
    const token = artifactFormatTokenOf(type);
    return token !== undefined && !allowedArtifactTypes.includes(token);
  });
  // With an empty list, the search above returns the first type that has a token. The check of the
  // length is therefore what allows every format.
  if (allowedArtifactTypes.length > 0 && unexpectedType !== undefined) {
    findings.push(['artifact-type-mismatch', artifactTypeNotice(unexpectedType, allowedArtifactTypes)]);
  }
  return findings;
}

/** True if the artifact has no file of its own, because its content is the task's answer. */
export function isTextualArtifactType(type: unknown): boolean {
  // `md` and ` TXT ` are textual, for example. An unlisted or empty type has no token and is not.
  return artifactFormatTokenOf(textOrEmpty(type).trim()) === 'markdown';
}

/**
 * Ignores case but not surrounding spaces, so callers trim the type first.
 */
function artifactFormatTokenOf(type: string): string | undefined {
  return ownValue(ARTIFACT_FORMAT_TOKENS, type.toLowerCase());
}
