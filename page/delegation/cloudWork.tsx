// Shows what answers don't mention: cloud work that goes on after the answer, or that ends without a result.
import {
  afterAnswerStageOf,
  CLOUD_TASK_AFTER_ANSWER_STAGE_PREFIX,
  CLOUD_TASK_ENDED,
  CLOUD_TASK_ENDED_AGAIN,
  CLOUD_TASK_FILE_STAGE_PREFIX,
  CLOUD_TASK_RUNNING,
  CLOUD_TASK_WITHOUT_RESULT_STAGE,
  fileStageOf,
  workIdOfTurn,
} from '#shared/cloudTaskStages.ts';
import { type DshProjectedEventDto, eventsOfType } from '#shared/protocol/eventFields.ts';
import { dshCapabilityNameOf } from '#shared/routeDecision.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { TurnProps } from '../conversation/turn.tsx';
import type { AgentNews } from '../pageEvents.ts';

export function handleCloudProgress({ conversation, news }: AgentNews): void {
  if (news.kind !== 'events') return;
  for (const event of eventsOfType(news.events, 'cloud.progress')) handleStage(conversation, event);
}

function handleStage(conversation: Conversation, event: DshProjectedEventDto<'cloud.progress'>): void {
  const { taskId, stage, title, capabilityId } = event;
  const isAnswering = conversation.turns.some(({ view }) => view?.status === 'streaming');
  const isAfterAnswer =
    !isAnswering ||
    stage.startsWith(CLOUD_TASK_AFTER_ANSWER_STAGE_PREFIX) ||
    stage.startsWith(CLOUD_TASK_FILE_STAGE_PREFIX) ||
    stage === CLOUD_TASK_WITHOUT_RESULT_STAGE;
  conversation.addCloudTask(taskId, isAfterAnswer ? findTurnOfCloudWork(conversation, event) : undefined);
  if (stage === CLOUD_TASK_WITHOUT_RESULT_STAGE)
    conversation.markTaskWithoutResult(taskId, `云端的${capabilityNameOf(capabilityId)}没有完成：${title}`);
  const otherTasks = conversation.runningCloudTasks.value.filter((other) => other !== taskId);
  if (stage === CLOUD_TASK_ENDED.stage || stage === CLOUD_TASK_ENDED_AGAIN.stage)
    conversation.runningCloudTasks.value = otherTasks;
  if (stage === CLOUD_TASK_RUNNING.stage || stage.startsWith(CLOUD_TASK_AFTER_ANSWER_STAGE_PREFIX))
    conversation.runningCloudTasks.value = [...otherTasks, taskId];
}

/**
 * Returns the id of the turn to which the cloud work belongs. If the event doesn't identify the turn, returns the
 * newest finished turn that should have this work and doesn't have it yet. The running turn may already be that of the
 * next question.
 */
function findTurnOfCloudWork(
  conversation: Conversation,
  { taskId, stage, capabilityId }: DshProjectedEventDto<'cloud.progress'>,
): string | undefined {
  const identifiedTurn = conversation.turns.find(({ turnId }) => {
    const workId = workIdOfTurn(turnId ?? '');
    return taskId === workId || stage === afterAnswerStageOf(workId) || stage === fileStageOf(workId);
  });
  const newestMatch = conversation.turns.findLast((turn) => {
    const { choices, cloudTasks = [], view, turnId } = turn;
    return (
      choices?.capabilityId === capabilityId &&
      cloudTasks.every((taskId) => taskId === workIdOfTurn(turnId ?? '')) &&
      !conversation.hasRunningTaskFor(turn) &&
      (view?.status === 'completed' || view?.status === 'failed')
    );
  });
  return (identifiedTurn ?? newestMatch)?.turnId ?? undefined;
}

const capabilityNameOf = (capabilityId: unknown): string => dshCapabilityNameOf(capabilityId) || '专业处理';

/**
 * A remark below the answer that says whether the cloud work is still running or has failed. Without it, the answer
 * might be taken for the result of that work.
 */
export function CloudWork({ turn, conversation }: TurnProps) {
  const { view, choices, undoneTasks = {} } = turn;
  const remarks = Object.values(undoneTasks);
  if (view?.status !== 'streaming' && conversation.hasRunningTaskFor(turn))
    remarks.push(`${capabilityNameOf(choices?.capabilityId)}：云端还在处理，完成后结果会作为文件出现在这里`);
  return remarks.length > 0 ? <p class="remark">{remarks.join('\n')}</p> : null;
}
