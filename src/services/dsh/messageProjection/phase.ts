// Describes in a few words what a turn is doing, such as 正在检索…. The text never contains the id of a tool.
import { isTurnTerminalStatus, type TurnTerminalStatus } from '../protocol/index.ts';

export const DSH_PHASE_TEXT = Object.freeze({
  thinking: '正在思考…',
  generating: '正在生成回答…',
  stopping: '正在停止…',
  completed: '已完成',
  failed: '任务失败',
  cancelled: '已取消',
  toolFallback: '正在执行操作…',
});

/**
 * The page describes a running tool with the `text` of the first rule that matches. A rule matches if the tool's id
 * contains one of its `stems`.
 */
export const DSH_TOOL_PHRASE_RULES = Object.freeze([
  { stems: ['read'], text: '正在读取本机文件…' },
  { stems: ['search', 'lookup', 'retriev'], text: '正在检索…' },
  { stems: ['write', 'edit'], text: '正在生成文档…' },
] as const);

export const DSH_PHASE_VOCABULARY: readonly string[] = Object.freeze([
  ...Object.values(DSH_PHASE_TEXT),
  ...DSH_TOOL_PHRASE_RULES.map((rule) => rule.text),
]);

export interface TurnTool {
  readonly callId: string;
  readonly toolId: string;
  readonly phase: 'running' | 'completed' | 'failed';
}

export interface TurnProgress {
  readonly status: 'streaming' | TurnTerminalStatus;
  readonly cancelRequested?: boolean;
  readonly tools?: readonly Pick<TurnTool, 'toolId' | 'phase'>[];
  readonly answerText?: string;
}

export function dshToolPhaseText(toolId: unknown): string {
  const id = typeof toolId === 'string' ? toolId.toLowerCase() : '';
  const rule = DSH_TOOL_PHRASE_RULES.find(({ stems }) => stems.some((stem) => id.includes(stem)));
  return rule?.text ?? DSH_PHASE_TEXT.toolFallback;
}

export function deriveTurnPhase({ status, cancelRequested, tools = [], answerText }: TurnProgress): string {
  if (isTurnTerminalStatus(status)) return DSH_PHASE_TEXT[status];
  if (cancelRequested === true) return DSH_PHASE_TEXT.stopping;
  const runningTool = tools.findLast((tool) => tool.phase === 'running');
  if (runningTool !== undefined) return dshToolPhaseText(runningTool.toolId);
  return tools.length > 0 || answerText ? DSH_PHASE_TEXT.generating : DSH_PHASE_TEXT.thinking;
}
