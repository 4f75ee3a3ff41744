// Messages of the user's conversations in the cloud: an encrypted cache on this computer, and the loop that updates it.
export {
  DEFAULT_PULL_INTERVAL_MS,
  INBOX_MAX_PAGES_PER_SWEEP,
  INBOX_PULL_LIMIT,
  MirrorInboxPuller,
} from './mirror-inbox/inboxPuller.ts';
export { MirrorInboxStore } from './mirror-inbox/inboxStore.ts';
export { normalizeIncrementEvent } from './mirror-inbox/incrementEvent.ts';
export { INBOX_RETRY_DELAYS_MS, inboxRetryDelayMs } from './mirror-inbox/targets.ts';
