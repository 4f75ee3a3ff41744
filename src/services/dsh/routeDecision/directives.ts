// Instructions for the model that are added to a prompt: which tools to use, how to work independently, and what the
// user's access tier allows.
import type { DshAccessMode } from '../accessMode.ts';

function joinLines(...texts: string[]): string {
  return texts.join('\n');
}

/**
 * Puts the task between a shared heading and a shared rule against invented file names, counts or
 * contents, so that each workspace directive carries the same rule.
 */
function buildWorkspaceDirective(task: string): string {
  return joinLines(
    '【工作空间文件路由指令】',
    task,
    '不得给出任何并非由本轮工具取得的文件数量、文件名称或文件内容；工具未执行、被拒绝或执行失败时，必须如实告知用户。',
  );
}

/**
 * The texts name tools literally, so renaming a tool means changing them here, too. The read
 * directive fixes an order: find the file's identifier by name first, then pass it to
 * workspace_read.
 */
export const DSH_WORKSPACE_ROUTING_DIRECTIVES = Object.freeze({
  'workspace-list': buildWorkspaceDirective(
    '用户想了解工作空间里有哪些文件：请立即调用 workspace_list，并依据它返回的结果作答。',
  ),
  'workspace-read': buildWorkspaceDirective(
    '用户想阅读或分析工作空间里的文件：请先用 workspace_search 或 workspace_list 按文件名找到文件标识，再用该标识调用 workspace_read 读取内容。',
  ),
  'workspace-synthesis': buildWorkspaceDirective(
    '用户想依据工作空间里的文件完成一项成果：请先调用 workspace_list，再定位并读取相关文件，最后依据文件的真实内容完成成果。',
  ),
});

export const DSH_WEB_SEARCH_ROUTING_DIRECTIVE = joinLines(
  '【联网检索路由指令】',
  '本任务需要最新信息：必须调用 web_search 检索，并在回答中注明信息来源。',
  '不得凭记忆作出“最新”“最近”“目前”之类的表述；工具未执行、被拒绝或没有检索到结果时，必须如实告知用户。',
);

/**
 * One rule per line. Sources are numbered by first citation and keep their number: citing A, B and
 * A again gives [1], [2], [1]. The last two lines belong together: files for the user go through
 * document_capability, because the user can't see the drafts directory.
 */
export const DSH_AGENT_AUTONOMOUS_DIRECTIVE = joinLines(
  '【自主模式指令】本轮以智能体自主模式运行：工作空间文件工具、法律法规检索、联网检索和已挂载知识库检索（kb_search）均已开放，由你根据任务自行选用。',
  '思考过程和回答一律使用中文。',
  '引用规则：事实只能来自工具返回的内容。法律条文只能引自本轮 legal_retrieval 的检索结果，法律名称与条号须逐一对应，引文须取自该条结果原文；同一次结果中的多个条文可以直接引用，无需重复检索，并应优先用一到两次合并检索覆盖所需条文。未检索到的规定可以提及，但不得引用条号，只作概括说明，并注明“该规定未在本轮检索中命中”。引用处用方括号标注“[n]”，按首次引用的顺序从 1 开始编号，一个编号对应一个来源，多个来源连续标注，如“[1][2]”。引用网页内容须写明来源。',
  '工具的内部限制（如调用次数、长度上限）不要告诉用户。',
  '需要澄清的问题，在开始工作之前直接在回答中提出；只有在工作过程中遇到关键分歧时，才使用 ask_user_question。',
  '检索已挂载的知识库时调用 kb_search，knowledge_base_id 取自已挂载知识库列表。',
  '繁重的专业工作交给 cloud_delegate 处理；凡是交付给用户的文件，一律通过 document_capability 的 generate 操作写入工作空间的输出区；该操作不可用时，不得声称文件已经保存。',
  '如果装配了本地 read、write、edit 工具，它们只用于处理本会话临时草稿目录中的草稿；用户看不到该目录，不得用 present 把草稿声明为交付成果。',
);

/**
 * The text continues directly after `allowed`, so that argument must end with its own full stop.
 */
function buildAccessDirective(tierName: string, allowed: string): string {
  return `你当前的权限为“${tierName}”：${allowed}用户询问你的权限时，请严格按以上内容如实说明，不得声称拥有更多权限。`;
}

/**
 * The Record type demands an entry for each DshAccessMode, so adding a mode fails to compile until
 * its text exists. The texts only inform the model about its tier.
 */
export const DSH_AGENT_ACCESS_STATUS_DIRECTIVES: Readonly<Record<DshAccessMode, string>> = Object.freeze({
  'view-only': buildAccessDirective(
    '仅可查看',
    '读取文件、联网检索、知识库检索、法律法规检索和云端委托可以直接执行；新建或修改用户的任何文件，都需要先征得用户同意。',
  ),
  'workspace-write': buildAccessDirective(
    '工作区内修改',
    '除读取和检索外，还可以直接新建和修改当前工作空间内的文件；在工作空间以外写入文件，需要先征得用户同意。',
  ),
  full: buildAccessDirective(
    '完全权限',
    '已提供的本地能力都可以直接执行，包括在工作空间内外写入文件；不提供删除文件和运行脚本的能力，涉及云端权益或计费的操作仍按平台规则向用户确认。',
  ),
});
