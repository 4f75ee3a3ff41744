// What becomes of work in the cloud that no answer tells: it goes on after its question's answer, and may come to nothing.
import {
  CLOUD_TASK_AFTER_ANSWER_STAGE,
  CLOUD_TASK_AT_WORK,
  CLOUD_TASK_FILE_STAGE,
  CLOUD_TASK_OVER,
  CLOUD_TASK_OVER_AGAIN,
  CLOUD_TASK_UNDONE_STAGE,
  chosenWorkId,
  chosenWorkStage,
  fileStage,
} from '../../../src/services/dsh/cloudTaskStages.ts';
import { type DshProjectedEventDto, eventsOf } from '../../../src/services/dsh/protocol/eventFields.ts';
import { dshCapabilityNameOf } from '../../../src/services/dsh/routeDecision.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { TurnProps } from '../conversation/turn.tsx';
import type { AgentNews } from '../occasions.ts';

/**
 * Notes the progress events in the order they came, so a task's later stage decides whether it
 * counts as at work.
 */
export function noteCloudWork({ conversation, news }: AgentNews): void {
  if (news.kind !== 'events') return;
  for (const event of eventsOf(news.events, 'cloud.progress')) noteStage(conversation, event);
}

function noteStage(conversation: Conversation, event: DshProjectedEventDto<'cloud.progress'>): void {
  const { taskId, stage, title, capabilityId } = event;
  const isAnswering = conversation.turns.some(({ view }) => view?.status === 'streaming');
  // While no answer is being written, every stage looks for its turn. While one is, an ordinary
  // stage passes undefined below; the ones listed here look for their turn even then.
  const isAfterAnswer =
    !isAnswering ||
    stage.startsWith(CLOUD_TASK_AFTER_ANSWER_STAGE) ||
    stage.startsWith(CLOUD_TASK_FILE_STAGE) ||
    stage === CLOUD_TASK_UNDONE_STAGE;
  conversation.addCloudTask(taskId, isAfterAnswer ? turnThatChose(conversation, event) : undefined);
  if (stage === CLOUD_TASK_UNDONE_STAGE)
    conversation.noteUndoneTask(taskId, `云端的${nameOf(capabilityId)}没有完成：${title}`);
  // Taken out first and put back at the end, a task stands in the list once however often it
  // reports: with a and b at work, a report of a leaves b, a. Stages not named below leave the
  // list as it is.
  const others = conversation.tasksAtWork.value.filter((other) => other !== taskId);
  if (stage === CLOUD_TASK_OVER.stage || stage === CLOUD_TASK_OVER_AGAIN.stage)
    conversation.tasksAtWork.value = others;
  if (stage === CLOUD_TASK_AT_WORK.stage || stage.startsWith(CLOUD_TASK_AFTER_ANSWER_STAGE))
    conversation.tasksAtWork.value = [...others, taskId];
}

/**
 * The one that is named, else the newest that has been answered without that work. The next question may be under way
 * already.
 */
function turnThatChose(
  conversation: Conversation,
  { taskId, stage, capabilityId }: DshProjectedEventDto<'cloud.progress'>,
): string | undefined {
  // The task's id or its stage may point to the turn; either is enough.
  const named = conversation.turns.find(({ turnId }) => {
    const workId = chosenWorkId(turnId ?? '');
    return taskId === workId || stage === chosenWorkStage(workId) || stage === fileStage(workId);
  });
  // Searched from the end. A turn without tasks passes, as does one whose only task is its own
  // chosen work; a single other task rules it out.
  const newest = conversation.turns.findLast((turn) => {
    const { choices, cloudTasks = [], view, turnId } = turn;
    return (
      choices?.capabilityId === capabilityId &&
      cloudTasks.every((taskId) => taskId === chosenWorkId(turnId ?? '')) &&
      !conversation.isAtWorkFor(turn) &&
      (view?.status === 'completed' || view?.status === 'failed')
    );
  });
  return (named ?? newest)?.turnId ?? undefined;
}

const nameOf = (capabilityId: unknown): string => dshCapabilityNameOf(capabilityId) || '专业处理';

/** Under the answer, which could pass for the work itself otherwise. */
export function CloudWork({ turn, conversation }: TurnProps) {
  const { view, choices, undoneTasks = {} } = turn;
  // A new array, so the push below doesn't touch the turn's own record. These remarks show even
  // while the answer is being written; the one about work still going on waits until it isn't.
  const remarks = Object.values(undoneTasks);
  if (view?.status !== 'streaming' && conversation.isAtWorkFor(turn))
    remarks.push(`${nameOf(choices?.capabilityId)}：云端还在处理，完成后结果会作为文件出现在这里`);
  return remarks.length > 0 ? <p class="remark">{remarks.join('\n')}</p> : null;
}
