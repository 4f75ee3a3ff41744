// Stages of a cloud task that the host reports to the page, in addition to those from the cloud. They tell the page
// whether the task is still running, and for which question.
export const CLOUD_TASK_RUNNING = Object.freeze({ stage: 'host.at-work', title: '正在云端处理' });
/** Prefix of the stage for a task that is still running after its question was answered. */
export const CLOUD_TASK_AFTER_ANSWER_STAGE_PREFIX = 'host.after-answer';
export const CLOUD_TASK_ENDED = Object.freeze({ stage: 'host.over', title: '云端处理已结束' });
/** The end of a resumed task. Each stage is sent only once, and `host.over` may have been sent before. */
export const CLOUD_TASK_ENDED_AGAIN = Object.freeze({ ...CLOUD_TASK_ENDED, stage: 'host.over-again' });
/** The work has no result, and no answer will mention that. The stage's title tells the user why. */
export const CLOUD_TASK_WITHOUT_RESULT_STAGE = 'host.undone';

/** Prefix of the stage that says for which question a file was made. The task may still be running. */
export const CLOUD_TASK_FILE_STAGE_PREFIX = 'host.file';

/** Returns the id of the cloud work for a turn's question. It is known before the cloud assigns an id to the task. */
export const workIdOfTurn = (turnId: string): string => `auto-${turnId}`;
/**
 * Returns the stage for this work after its question was answered. The stage contains the work's id, because several
 * questions may need the same kind of work.
 */
export const afterAnswerStageOf = (workId: string): string =>
  `${CLOUD_TASK_AFTER_ANSWER_STAGE_PREFIX}.${workId.slice(-40)}`;
export const fileStageOf = (workId: string): string => `${CLOUD_TASK_FILE_STAGE_PREFIX}.${workId.slice(-40)}`;

const MAX_TITLE_LENGTH = 40;
const MAX_REASON_LENGTH = 300;

export const maxCloudStageTitleLength = (stage: string): number =>
  stage === CLOUD_TASK_WITHOUT_RESULT_STAGE ? MAX_REASON_LENGTH : MAX_TITLE_LENGTH;
