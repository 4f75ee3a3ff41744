// What was written on the web into the user's shared conversations, as far as it is known here: the sealed cache, and
// the loop that keeps it up to date.
export {
  DEFAULT_PULL_INTERVAL_MS,
  INBOX_MAX_PAGES_PER_SWEEP,
  INBOX_PULL_LIMIT,
  MirrorInboxPuller,
} from './mirror-inbox/inbox-puller.ts';
export { MirrorInboxStore } from './mirror-inbox/inbox-store.ts';
export { normalizeIncrementEvent } from './mirror-inbox/increment-event.ts';
export { INBOX_RETRY_DELAYS_MS, inboxRetryDelayMs } from './mirror-inbox/targets.ts';
