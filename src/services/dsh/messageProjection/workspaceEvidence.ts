// Finds answers that speak about the files of the workspace although the turn has looked at none.
import { isOneOf } from '../protocol/index.ts';
import { isRecord, textOrEmpty } from '../simpleValues.ts';

export const DSH_WORKSPACE_EVIDENCE_TOOL_IDS = Object.freeze([
  'workspace_list',
  'workspace_search',
  'workspace_read',
  'document_capability',
  'document_reading',
  'document_writing',
  'contract_review',
  'case_retrospective',
  'case_prediction',
  'evidence_organization',
  'element_indictment',
  'file_desensitization',
] as const);

/**
 * Phrases that say how many files there are, or that begin a list of files. Only the last digit of a number has to
 * match.
 */
export const WORKSPACE_FILE_COUNT_PATTERNS: readonly RegExp[] = Object.freeze([
  /[0-9一二两三四五六七八九十]\s*[个份篇项]\s*(?:文件|文档|资料|材料)/,
  /(?:共|合计|总计)[^。\n]{0,12}[0-9]+(?![0-9])[^。\n]{0,8}(?:文件|文档)/,
  /(?:文件|文档)(?:清单|列表)[^。\n]{0,6}(?:如下|包括|是)/,
]);

/** Matches the end of a file name. That is enough to count file names. */
export const WORKSPACE_FILENAME_EXTENSION_PATTERN =
  /[A-Za-z0-9_\u4e00-\u9fff\-·（）()[\] ]\.(?:docx?|xlsx?|pptx?|pdf|txt)(?![A-Za-z0-9_])/gi;

export const WORKSPACE_FILENAME_CONTEXT_PATTERN = /工作空间|工作区|文件列表|文件清单|文件夹|目录/;

export type EvidenceSignal = 'file-count' | 'file-name';

export function hasWorkspaceToolEvidence(tools: unknown): boolean {
  return (
    Array.isArray(tools) &&
    tools.some(
      (tool) =>
        isRecord(tool) && tool.phase === 'completed' && isOneOf(tool.toolId, DSH_WORKSPACE_EVIDENCE_TOOL_IDS),
    )
  );
}

export function detectUnevidencedWorkspaceAnswer(turn: {
  readonly answerText?: unknown;
  readonly tools?: unknown;
}): { readonly violated: boolean; readonly signals: readonly EvidenceSignal[] } {
  const answer = textOrEmpty(turn.answerText);
  const signals: EvidenceSignal[] = [];
  if (!hasWorkspaceToolEvidence(turn.tools)) {
    if (WORKSPACE_FILE_COUNT_PATTERNS.some((pattern) => pattern.test(answer))) signals.push('file-count');
    if (mentionsFileNames(answer)) signals.push('file-name');
  }
  return { violated: signals.length > 0, signals };
}

/**
 * A single file name counts only if the answer also mentions the workspace or a folder: the user may have attached that
 * file.
 */
function mentionsFileNames(answer: string): boolean {
  const nameCount = answer.match(WORKSPACE_FILENAME_EXTENSION_PATTERN)?.length ?? 0;
  return nameCount > 1 || (nameCount === 1 && WORKSPACE_FILENAME_CONTEXT_PATTERN.test(answer));
}
