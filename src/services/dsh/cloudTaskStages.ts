// The host's own stages of a task in the cloud, beside those that the cloud tells. Only from these a page knows whether
// the task still runs: it may have begun to follow the conversation later.
export const CLOUD_TASK_AT_WORK = Object.freeze({ stage: 'host.at-work', title: '正在云端处理' });
export const CLOUD_TASK_OVER = Object.freeze({ stage: 'host.over', title: '云端处理已结束' });
