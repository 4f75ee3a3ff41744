// Builds the prompt for a sub-agent: its task, and rules for its conclusion. The conclusion must end with a list of
// sources, which citationNumbers.ts reads. If you change the form of this list, change both files.

export function buildSubAgentPrompt(task: string, context: string): string {
  return [
    '你是一个独立的后台子任务执行者，为另一个法律助手会话完成一项拆分出的子任务。',
    `任务：${task}`,
    context === '' ? '' : `\n补充上下文（原样引用，可能是对话摘录）：\n${context}\n`,
    '要求：',
    '- 你的最终回复=该子任务的完整结论（结构化、可直接并入主回答）；不要问候、不要复述任务、不要向任何「用户」说话。',
    '- 全程使用简体中文撰写结论（法规名称、条文引用除外）。',
    '- 不要使用 ask_user_question 提问（子任务无人应答，调用会直接失败）——材料不足就如实说明缺什么。',
    '- 结论正文引用来源时使用 [数字] 方括号角标（如「依据[1]，…」）；检索未命中的内容不得带角标，如实以文字表述并写明法规名称+条号（司法解释/指导意见写全称+年份）。',
    '- 结论末尾必须附一段以「【引用清单】」开头的内容：逐条列出正文实际引用过的每个角标对应的来源，每行格式 `[n] 《法规名》第X条/条文主题`（司法解释、指导意见写全称+年份）；正文角标与清单一一对应，[n] 在结论内从 [1] 起连续唯一；只列正文实际引用过的来源，不要多列。',
    '- 优先使用读取/检索类工具获取所需材料；不要尝试派发子任务（会被拒绝）；除非任务本身要求产出文件，否则不要写文件。',
    '- 材料确实无法获得时，如实说明缺什么，不要编造。',
  ].join('\n');
}
