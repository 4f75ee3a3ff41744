// Creates the texts of an approval card, on which the user allows or refuses a tool call: the summary, the operation,
// the target and the risk.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { cutText, ownValue, toOneLine } from '#shared/simpleValues.ts';
import type { HostToolId } from '../tools/toolFaces.ts';

export type ApprovalRisk = 'low' | 'medium' | 'high';

export const APPROVAL_SUMMARY_MAX_LENGTH = DSH_BRIDGE_LIMITS.maxApprovalSummaryLength;
export const APPROVAL_SUMMARY_FALLBACK = '助手请求授权执行一次操作';
export const APPROVAL_OPERATION_FALLBACK = '执行操作';
export const APPROVAL_TARGET_FALLBACK = '当前操作对象';
const SENT_TO_MODEL_NOTICE = '，正文会发给云端的模型';

/** The risk of a tool, by words in its name. The first matching rule counts. Without a match, the risk is medium. */
const RISK_RULES: readonly { readonly risk: ApprovalRisk; readonly stems: readonly string[] }[] = [
  {
    risk: 'high',
    stems: ['write', 'edit', 'bash', 'shell', 'delete', 'remove', 'install', 'escalat', 'execute'],
  },
  { risk: 'low', stems: ['read', 'list', 'search', 'grep', 'glob', 'status', 'view'] },
];

type ToolLabel = readonly [operation: string, target: string];

const TOOL_LABELS = {
  document_capability: ['写入文件', '本地工作空间文档'],
  workspace_read: ['读取文件', '本地工作空间文件'],
  workspace_list: ['列举工作空间文件', '本地工作空间文件清单'],
  workspace_search: ['搜索工作空间文件', '本地工作空间搜索结果'],
  web_search: ['联网检索', '联网检索结果'],
  cloud_delegate: ['云端委托', '云端委托任务'],
  document_reading: ['读取文档', '本地工作空间文档'],
  document_writing: ['读取文书材料', '本地文书材料'],
  contract_review: ['读取合同', '本地合同文件'],
  case_retrospective: ['读取案件材料', '本地案件材料'],
  case_prediction: ['读取案件材料', '本地案件材料'],
  evidence_organization: ['读取卷宗材料', '本地卷宗材料'],
  element_indictment: ['读取案件材料', '本地案件材料'],
  file_desensitization: ['读取待脱敏文件', '本地待脱敏文件'],
  case_search: ['检索案例', '案例库'],
  kb_search: ['检索知识库', '挂载知识库'],
  legal_retrieval: ['检索法条', '法规库'],
  load_skill: ['读取技能卡', '技能操作卡'],
  spawn_agent: ['派发子任务', '子任务'],
  write: ['写入文件', '本地工作空间文件'],
  edit: ['修改文件', '本地工作空间文件'],
  write_file: ['写入文件', '本地工作空间文件'],
  read: ['读取文件', '本地工作空间文件'],
  read_file: ['读取文件', '本地工作空间文件'],
  read_image: ['读取图片', '本地图片'],
  bash: ['执行命令', '本机命令'],
} satisfies Record<HostToolId, ToolLabel> & Record<string, ToolLabel>;

export function deriveApprovalRisk(toolId: string): ApprovalRisk {
  const name = toolId.toLowerCase();
  return RISK_RULES.find(({ stems }) => stems.some((stem) => name.includes(stem)))?.risk ?? 'medium';
}

/** Removes invisible characters: they could reverse the order of the card's text. */
const toCardText = (text: string) => toOneLine(text.replace(/\p{Cf}/gu, ''));

/** If `isFullTextSent` is true, adds that the files' full text is sent to a model in the cloud. */
export function deriveApprovalSummary(reason = '', isFullTextSent = false): string {
  const summary = toCardText(reason) || APPROVAL_SUMMARY_FALLBACK;
  if (!isFullTextSent) return cutText(summary, APPROVAL_SUMMARY_MAX_LENGTH);
  return cutText(summary, APPROVAL_SUMMARY_MAX_LENGTH - SENT_TO_MODEL_NOTICE.length) + SENT_TO_MODEL_NOTICE;
}

/** `isReading` is true if the call reads a file instead of creating one. */
export function deriveApprovalOperation(toolId: string, action?: string, isReading = false): string {
  if (toolId === 'element_indictment' && action === 'render') return '写入文件';
  if (toolId === 'document_capability' && isReading) return '读取文档';
  return ownValue(TOOL_LABELS, toolId)?.[0] ?? APPROVAL_OPERATION_FALLBACK;
}

/** Returns the name of what the call works on, such as a file. If the name is unknown, returns a general text. */
export function deriveApprovalTarget(toolId: string, targetName = ''): string {
  return (
    cutText(toCardText(targetName), APPROVAL_SUMMARY_MAX_LENGTH) ||
    (ownValue(TOOL_LABELS, toolId)?.[1] ?? APPROVAL_TARGET_FALLBACK)
  );
}
