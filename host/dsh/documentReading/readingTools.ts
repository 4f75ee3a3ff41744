// A table of the tools that read or mask the user's files, with what is different for each. service.ts runs the tools.
import type { DSH_WORKSPACE_EVIDENCE_TOOL_IDS } from '#shared/messageProjection/workspaceEvidence.ts';
import type { DocumentReadingToolId } from '../tools/toolFaces.ts';

interface ReadingTool {
  /** Shown to the user when he is asked whether the tool may use his files. */
  readonly reason: string;
  readonly outputStyles: readonly string[];
  /** Numbers the paragraphs even if there is only one file. With several files, the paragraphs always get numbers. */
  readonly shouldNumberParagraphs?: true;
  /** Skips files that can't be read, instead of refusing the call. */
  readonly shouldSkipUnreadable?: true;
}

const COMMON_OUTPUT_STYLES = ['standard', 'brief', 'detailed'];

export const READING_TOOLS: Readonly<Record<DocumentReadingToolId, ReadingTool>> = {
  document_reading: {
    reason: '助手请求在本机读取一个本地文档用于阅读分析',
    outputStyles: COMMON_OUTPUT_STYLES,
  },
  document_writing: {
    reason: '助手请求在本机读取一个本地文档用于文书起草',
    outputStyles: ['standard', 'formal', 'concise'],
  },
  contract_review: {
    reason: '助手请求在本机读取一个本地合同用于审核分析',
    outputStyles: COMMON_OUTPUT_STYLES,
  },
  case_retrospective: {
    reason: '助手请求在本机读取本地案件材料用于案件复盘',
    outputStyles: COMMON_OUTPUT_STYLES,
    shouldNumberParagraphs: true,
  },
  case_prediction: {
    reason: '助手请求在本机读取本地案件材料用于案件预测',
    outputStyles: COMMON_OUTPUT_STYLES,
    shouldNumberParagraphs: true,
  },
  evidence_organization: {
    reason: '助手请求在本机读取本地卷宗材料用于证据梳理',
    outputStyles: COMMON_OUTPUT_STYLES,
    shouldNumberParagraphs: true,
    shouldSkipUnreadable: true,
  },
  element_indictment: {
    reason: '助手请求在本机读取本地材料用于要素式文书起草',
    outputStyles: COMMON_OUTPUT_STYLES,
  },
  file_desensitization: {
    reason: '助手请求在本机对文件执行脱敏处理（原始文件不变）',
    outputStyles: COMMON_OUTPUT_STYLES,
  },
  // If a tool is missing in this list, the page says after its use that no file was opened.
} satisfies Partial<Record<(typeof DSH_WORKSPACE_EVIDENCE_TOOL_IDS)[number], ReadingTool>>;

export const isReadingTool = (toolId: string): toolId is DocumentReadingToolId =>
  Object.hasOwn(READING_TOOLS, toolId);

export const readingToolOf = (toolId: DocumentReadingToolId): ReadingTool => READING_TOOLS[toolId];
