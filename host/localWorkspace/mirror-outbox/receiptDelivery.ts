// Sends a task report that the device agent couldn't deliver.
import { isRecord } from '#shared/simpleValues.ts';
import type { SweepContext } from '../cloudSync/syncLoop.ts';
import { type DeliveryContext, handleRefusedToken, isRowUnchanged, retryAfterFailure } from './delivery.ts';
import type { MirrorOutboxRow } from './rows.ts';

/**
 * Posts the stored report to the cloud and turns the reply into the row's next state: delivered,
 * skipped, failed, or left to the shared handlers for refused tokens and retries.
 */
export async function deliverReceipt(
  delivery: DeliveryContext,
  sweep: SweepContext,
  row: MirrorOutboxRow,
): Promise<void> {
  const { store, log, increaseSentCount } = delivery;
  const { id, taskId } = row;
  // `publicRow` gives null if the payload can't be decrypted or parsed. Another try would read the
  // same bytes, so the row ends here.
  if (!isRecord(row.payload)) {
    store.markTerminal({ id, sendStatus: 'terminal_error', errorCode: 'RECEIPT_PAYLOAD_CORRUPT' });
    return;
  }
  const path = `/local-workspace-tasks/${encodeURIComponent(taskId)}/complete`;
  const reply = await delivery.post(sweep, path, row.payload);
  // The row may have changed during the request, so it is checked again before a status is written
  // over it.
  if (reply === null || !isRowUnchanged(delivery, row)) return;
  if (reply.ok) {
    store.markSynced({ id, note: 'receipt_delivered' });
    increaseSentCount();
    log(`mirror outbox task receipt delivered: task_id=${taskId}`);
    return;
  }
  switch (reply.status) {
    case 409:
      // A 409 counts as delivered, so the row is pruned after 7 days like other synced rows.
      store.markSynced({ id, note: 'receipt_already_terminal' });
      return;
    case 404:
    case 410:
      // Skipped rows are pruned too, whereas `terminal_error` rows stay.
      store.markTerminal({ id, sendStatus: 'terminal_skipped', errorCode: 'TASK_GONE' });
      return;
    case 401:
    case 403:
      handleRefusedToken(delivery, row, reply, 'task receipt');
      return;
    case 400:
    case 422:
      store.markTerminal({ id, sendStatus: 'terminal_error', errorCode: 'RECEIPT_REJECTED' });
      return;
    default:
      retryAfterFailure(delivery, row, reply, 'RECEIPT_RETRYABLE');
  }
}
