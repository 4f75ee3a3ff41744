// If the user wants a formal opinion, the scripted model asks the cloud agent, and repeats the cloud agent's answer.
import type { TaskRow, ToolResult, Turn } from './taskRow.ts';

const CAPABILITIES = [
  { words: /起诉状/, id: 'legal.element.indictment' },
  { words: /律师函|文书/, id: 'legal.document.write' },
  { words: /证据/, id: 'legal.evidence.organization' },
];

export const requestFormalOpinion: TaskRow = {
  words: /正式意见/,
  tool: 'cloud_delegate',
  next({ task, results }) {
    if (results.length > 0) return [];
    const capabilityId = CAPABILITIES.find(({ words }) => words.test(task))?.id ?? 'legal.contract.review';
    return [
      { text: '这需要正式意见，交给专业能力处理。' },
      { call: { name: 'cloud_delegate', args: { capabilityId, input: task } } },
    ];
  },
  answer: (turn) => relayed(turn, turn.results[0]),
};

/** Returns what the user gets to read of the cloud agent's result. If there is no answer in it, says so. */
export function relayed({ question }: Turn, { text: result }: ToolResult): string[] {
  if (result.includes('CLOUD_DELEGATE_LOCAL_TOOL_ACTIVE'))
    return question.includes('只要求在本机对该文件脱敏')
      ? ['附件这次只在本机脱敏，没有交给专业能力。']
      : ['没有勾选“可读文件”，附件不能交给专业能力。请勾选后附上文件，再问一次。'];
  const body = /<<<morvelin-cloud-delegate-result [^>]*>>\n([\s\S]*?)\n<<<\/morvelin/.exec(result)?.[1];
  if (!body) return ['专业能力这次没有给出结果，请稍后再试。'];
  // Leaves out the list of files: the page shows the files below the answer.
  return [body.slice(body.indexOf('\n') + 1).replace(/\n【已生成文件】\n[\s\S]*$/, '')];
}
