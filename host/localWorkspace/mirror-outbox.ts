// Copies finished turns to the user's cloud account: a queue on disk, and the loop that sends its entries.
export { DEFAULT_BASE_URL } from '../common/backendOrigins.ts';
export { TASK_RECEIPT_OPERATION_ID_PREFIX } from './mirror-outbox/enqueue.ts';
export { MirrorOutboxSender } from './mirror-outbox/outboxSender.ts';
export { MirrorOutboxStore } from './mirror-outbox/outboxStore.ts';
export { parseRecordedTurnAck } from './mirror-outbox/recordedTurnAck.ts';
export { OUTBOX_RETRY_DELAYS_MS, outboxRetryDelayMs } from './mirror-outbox/rows.ts';
export { DEFAULT_MIRROR_AGENT_ID } from './mirror-outbox/turnDelivery.ts';
export {
  buildMirrorOperationId,
  computeContentDigest,
  MIRROR_OPERATION_ID_PREFIX,
  normalizeTurnEntry,
} from './mirror-outbox/turnEntry.ts';
