// The stand-in for the cloud agent. It reports its progress on each task as events. Certain words in the question, such
// as 处理失败, decide how the task ends.
import { dshDelegationCapabilityQualityOf } from '#shared/delegationQuality.ts';
import { dshCapabilityNameOf } from '#shared/routeDecision.ts';
import { textOrEmpty } from '#shared/simpleValues.ts';
import { docx } from '../../../host/common/testDocuments.ts';
import { findArticles } from '../library/statutes.ts';
import {
  errorReply,
  eventStream,
  type ServiceCall,
  type ServiceGroup,
  type SignedInCall,
  type StreamEvent,
} from '../service.ts';
import type { UserState } from '../userStates.ts';
import { putTaskArtifact } from './taskArtifacts.ts';

/**
 * The first match counts: a question with both 部分完成 and 处理失败 ends as `partial`. The statuses also
 * serve as the names of the final events.
 */
const END_BY_WORDS = [
  { words: /部分完成/, status: 'partial' },
  { words: /暂不支持/, status: 'unsupported' },
  { words: /缺少信息/, status: 'needs_input' },
  { words: /处理失败/, status: 'failed' },
  { words: /中途取消/, status: 'cancelled' },
] as const;
type EndStatus = (typeof END_BY_WORDS)[number]['status'] | 'completed';

/**
 * A task only gains events, and their order is their numbering: the event at index 0 has sequence
 * number 1. The status leaves `running` once, in `endTask`, and the final event is then the last
 * one.
 */
interface CloudTask {
  readonly id: string;
  readonly capabilityId: string;
  readonly question: string;
  readonly conversationId: string;
  status: 'running' | EndStatus;
  readonly events: { readonly event: string; readonly data: Record<string, unknown> }[];
}

interface CloudTasks {
  readonly tasks: Record<string, CloudTask>;
  /** Task ids by request id, so that a repeated request doesn't start a second task. */
  readonly byRequest: Record<string, string>;
}

const tasksOf = (state: UserState) =>
  state.document('cloudTasks', (): CloudTasks => ({ tasks: {}, byRequest: {} }));

/**
 * The article that the second point of `opinionOn` mentions. If one of them changes, the other has
 * to change as well.
 */
const [ARTICLE] = findArticles('民法典第585条', 1);
const CITATION = { document_title: ARTICLE.title, chunk_text: ARTICLE.text };

/** The tasks on which this process works. After a restart, an unfinished task continues when it is requested again. */
const runningTasks = new WeakSet<CloudTask>();

const TASK_PATH = '/morvelin/api/cloud-agent/tasks/{task}';

export const cloudAgent: ServiceGroup = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/cloud-agent/delegate'({ state, body, pause }) {
      const { tasks, byRequest } = tasksOf(state);
      const requestId = textOrEmpty(body.request_id);
      const knownTaskId = byRequest[requestId];
      if (knownTaskId) return { task_id: knownTaskId, idempotent_replay: true };
      const task: CloudTask = {
        id: crypto.randomUUID(),
        capabilityId: textOrEmpty(body.capability_id),
        question: textOrEmpty(body.question),
        conversationId: crypto.randomUUID(),
        status: 'running',
        events: [],
      };
      // Both entries are made before anything is awaited, so a repeated request that arrives next
      // already finds the task.
      tasks[task.id] = task;
      byRequest[requestId] = task.id;
      // Isn't awaited, so the response doesn't wait for the work. The `accepted` event is already
      // stored by then, because `runTask` runs without a break up to its first pause.
      void runTask(task, state, pause);
      return { task_id: task.id, idempotent_replay: false };
    },

    [`GET ${TASK_PATH}`]: withTask((task) => {
      // Once a task has ended, its last event is the one from `endTask`, which holds the answer
      // and any error.
      const endData = task.status === 'running' ? null : task.events.at(-1)?.data;
      return {
        task_id: task.id,
        status: task.status,
        capability_id: task.capabilityId,
        is_terminal: endData !== null,
        error_code: endData?.error_code ?? null,
        error_message: endData?.message ?? null,
        progress: { last_event_sequence: task.events.length },
        result: {
          // Contains only the beginning of the answer. The host reads the whole answer from the events.
          answer_preview: textOrEmpty(endData?.answer_preview).slice(0, 40),
          citations: endData?.citations ?? [],
          artifacts: task.events.filter(({ event }) => event === 'artifact.proposed').map(({ data }) => data),
          conversation_id: task.conversationId,
        },
      };
    }),

    [`POST ${TASK_PATH}/cancel`]: withTask((task) => {
      if (task.status !== 'running') return errorReply(409);
      // The task ends at once. `runTask` may still be going through its steps, but `emit` then
      // adds nothing and its own call of `endTask` has no effect.
      endTask(task, 'cancelled');
      return { status: 'stopping' };
    }),

    [`GET ${TASK_PATH}/events`]: withTask((task, { query }) =>
      eventStream(eventsAfter(task, Number(query.get('after_sequence')))),
    ),
  },
};

/**
 * Looks for the task only in the data of the user who calls, so an id from another user's tasks
 * gives 404.
 */
function withTask(handleTask: (task: CloudTask, call: SignedInCall) => unknown) {
  return (call: SignedInCall) => {
    const task = tasksOf(call.state).tasks[call.pathParams.task];
    if (!task) return errorReply(404);
    // Has to come before the handler: without a running `runTask`, the event stream of an
    // interrupted task would wait for events that nobody adds.
    if (task.status === 'running' && !runningTasks.has(task)) void runTask(task, call.state, call.pause);
    return handleTask(task, call);
  };
}

/**
 * `sequence` is the number of events that the caller already has. After 2, the stream goes on with
 * index 2, whose id ends in `:3`. Without the parameter, it is 0 and the stream starts at the
 * beginning.
 */
async function* eventsAfter(task: CloudTask, sequence: number): AsyncGenerator<StreamEvent> {
  for (let next = sequence; ; next += 1) {
    // The status matters only when no stored event is left, so a stream that is opened after the
    // end still delivers everything up to the final event.
    while (next >= task.events.length) {
      if (task.status !== 'running') return;
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
    yield { id: `${task.id}:${next + 1}`, ...task.events[next] };
  }
}

/**
 * Works through the task from the start, even when it is continued. The first `skipCount` events
 * are passed over without a pause: with 3 stored events, the next one added is the first piece of
 * the answer. This needs the same events in the same order on each run, so they may depend only on
 * the task's fixed fields.
 */
async function runTask(task: CloudTask, state: UserState, pause: ServiceCall['pause']): Promise<void> {
  runningTasks.add(task);
  let skipCount = task.events.length;
  const emit = async (event: string, data: Record<string, unknown>, pieces = 10) => {
    if (skipCount-- > 0) return;
    // The task may have been cancelled during a pause. An event added now would come after the
    // final one.
    if (task.status === 'running') task.events.push({ event, data });
    await pause(pieces);
  };
  const status = END_BY_WORDS.find(({ words }) => words.test(task.question))?.status ?? 'completed';
  const name = dshCapabilityNameOf(task.capabilityId) || '专业任务';
  await emit('accepted', { conversation_id: task.conversationId }, 0);
  for (const [stage, title] of [
    ['read', '阅读材料'],
    ['analyse', `正在${name}`],
  ])
    await emit('progress', { stage, title });
  // With the other statuses there is neither answer nor file, so `endTask` falls back on an
  // explanation.
  if (status === 'completed' || status === 'partial') {
    const opinion = opinionOn(task, name);
    for (const piece of opinion) await emit('answer.delta', { delta: piece });
    // The file is made even if `emit` skips the event, so a continued task may store it again,
    // under the same ids.
    await emit('artifact.proposed', makeFile(task, state, name, opinion));
    await emit('progress', { stage: 'finish', title: '整理结果' });
  }
  endTask(task, status);
}

/**
 * Returns six pieces with or without material, and each becomes an event. Only text between the
 * first file marker and the next `<<<` is quoted, up to 60 characters.
 */
function opinionOn({ question }: CloudTask, name: string): string[] {
  const material = /<<<morvelin-local-file [^>]*>>>\n([\s\S]*?)\n<<</.exec(question)?.[1]?.trim();
  return [
    `# ${name}意见\n\n`,
    '示例：下面的意见是固定的，没有读过您的问题和材料。\n\n',
    material ? `收到的材料开头是：“${material.slice(0, 60)}”\n\n` : '没有收到材料正文。\n\n',
    '一、违约责任条款应当写明计算方法，避免事后争议。\n\n',
    '二、违约金过分高于损失的，可以依据中华人民共和国民法典第五百八十五条请求适当减少。\n\n',
    '三、建议补充通知与送达条款，并保留履行记录。\n',
  ];
}

/**
 * Describes the file of a task. Stores the file only if it is a Word file: the host creates text files itself, from the
 * answer.
 */
function makeFile(
  { id, capabilityId }: CloudTask,
  state: UserState,
  name: string,
  opinion: readonly string[],
) {
  const isWordFile = dshDelegationCapabilityQualityOf(capabilityId).allowedArtifactTypes.includes('docx');
  const file = {
    artifact_id: '1',
    title: `${name}意见`,
    artifact_type: isWordFile ? 'docx' : 'markdown',
  };
  // The heading mark and the blank lines are Markdown, which a Word paragraph would show as plain
  // characters.
  const content = docx(opinion.map((paragraph) => paragraph.replace(/^# /, '').trim()));
  if (isWordFile)
    putTaskArtifact(state, {
      taskId: id,
      artifactId: file.artifact_id,
      fileName: `${file.title}.docx`,
      content,
    });
  return file;
}

const END_EXPLANATIONS: Partial<Record<EndStatus, string>> = {
  unsupported: '暂不支持扫描件中的手写内容。',
  needs_input: '还缺少合同正文，请上传后再试。',
  failed: '处理时遇到内部错误。',
};

/**
 * The first end counts, and later calls change nothing. The preview is put together from the
 * pieces sent so far, so a task cancelled after two pieces keeps these two and the citation.
 */
function endTask(task: CloudTask, status: EndStatus): void {
  if (task.status !== 'running') return;
  const answerPieces = task.events
    .filter(({ event }) => event === 'answer.delta')
    .map(({ data }) => data.delta);
  task.events.push({
    event: status,
    data: {
      conversation_id: task.conversationId,
      answer_preview: answerPieces.join('') || (END_EXPLANATIONS[status] ?? ''),
      error_code: status === 'failed' ? 'INTERNAL' : null,
      message: END_EXPLANATIONS[status] ?? '',
      citations: answerPieces.length > 0 ? [CITATION] : [],
    },
  });
  // Set after the final event is stored, so that a reader who sees the new status also finds that
  // event.
  task.status = status;
}
