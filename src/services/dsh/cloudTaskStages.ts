// The host's own stages of a task in the cloud, beside those that the cloud tells. Only from these a page knows whether
// the task still runs: it may have begun to follow the conversation later.
export const CLOUD_TASK_RUNNING = Object.freeze({ stage: 'host.at-work', title: '正在云端处理' });
/** Begins the stage of what goes on after the answer to its question: the next answer may be under way by now. */
export const CLOUD_TASK_AFTER_ANSWER_STAGE_PREFIX = 'host.after-answer';
export const CLOUD_TASK_ENDED = Object.freeze({ stage: 'host.over', title: '云端处理已结束' });
/** For a task that was followed once more: a page takes each stage of a task once, and may know the first end. */
export const CLOUD_TASK_ENDED_AGAIN = Object.freeze({ ...CLOUD_TASK_ENDED, stage: 'host.over-again' });
/** Without a result, and no answer will say so. Its title tells the user why. */
export const CLOUD_TASK_WITHOUT_RESULT_STAGE = 'host.undone';

/** Begins the stage that tells for which question a file was made. It doesn't say whether the task still runs. */
export const CLOUD_TASK_FILE_STAGE_PREFIX = 'host.file';

/** Names the work for that turn's question. What the user has chosen goes by it until the cloud has given it an id. */
export const workIdOfTurn = (turnId: string): string => `auto-${turnId}`;
/** The same may be chosen for several questions, so the stage tells for which. Of a long id it has room for the end. */
export const afterAnswerStageOf = (workId: string): string =>
  `${CLOUD_TASK_AFTER_ANSWER_STAGE_PREFIX}.${workId.slice(-40)}`;
/** For a file of that work. */
export const fileStageOf = (workId: string): string => `${CLOUD_TASK_FILE_STAGE_PREFIX}.${workId.slice(-40)}`;

const MAX_TITLE_LENGTH = 40;
const MAX_REASON_LENGTH = 300;

export const maxCloudStageTitleLength = (stage: string): number =>
  stage === CLOUD_TASK_WITHOUT_RESULT_STAGE ? MAX_REASON_LENGTH : MAX_TITLE_LENGTH;
