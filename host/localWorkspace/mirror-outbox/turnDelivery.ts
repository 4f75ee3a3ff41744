// Adds a finished turn to the copy of its conversation in the cloud. Creates the copy if there is none, and once more
// if it has disappeared. Turns that the user has deleted in the cloud aren't sent again.
import { cutText, isRecord, textOrEmpty, toText } from '#shared/simpleValues.ts';
import type { DeletionMark } from '#shared/workspaceCopies.ts';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import { errorText } from '../../common/errorText.ts';
import type { SweepContext } from '../cloudSync/syncLoop.ts';
import {
  type DeliveryContext,
  handleRefusedToken,
  isRowUnchanged,
  type ReplyWithToken,
  retryAfterFailure,
  retryLater,
} from './delivery.ts';
import { parseRecordedTurnAck } from './recordedTurnAck.ts';
import type { MirrorOutboxRow } from './rows.ts';

/**
 * In the cloud, every conversation belongs to an agent. The copies of local conversations belong to the agent with this
 * id.
 */
export const DEFAULT_MIRROR_AGENT_ID = '00000000-0000-0000-0000-000000000001';
const MAX_TITLE_LENGTH = 100;
const UNTITLED = '本地对话';

export async function deliverTurn(
  delivery: DeliveryContext,
  sweep: SweepContext,
  row: MirrorOutboxRow,
): Promise<void> {
  const workspace = findWorkspaceOrSkip(delivery, sweep, row);
  if (workspace === null) return;
  const turn: TurnDelivery = {
    delivery,
    sweep,
    row,
    workspaceId: resolveCloudWorkspaceId(delivery, workspace, row),
  };

  const targetConversationId = resolveConversationId(turn);
  // If the turn has moved to another cloud conversation, an earlier turn may have to be sent there first.
  if (targetConversationId !== row.serverConversationId && delivery.store.openRowIfSendable(row.id) === null)
    return;
  const conversationId = targetConversationId || (await makeConversation(turn, ''));
  if (conversationId === null || (await recordTurn(turn, conversationId)) !== 'conversation-gone') return;

  const isRebuilt = delivery.store.getRow(row.id)?.recreatedAtMs !== null;
  if (isRebuilt) return giveUpRow(turn, 'terminal_error', 'CONVERSATION_GONE_TWICE');
  const { operationId } = row;
  if (isCoveredByCloudDeletion(readDeletionMark(turn), row)) {
    giveUpRow(turn, 'terminal_skipped', 'CONVERSATION_DELETED');
    delivery.log(
      `mirror outbox row skipped (conversation deleted; rebuild denied): operation_id=${operationId}`,
    );
    return;
  }
  delivery.log(`mirror outbox conversation gone, rebuilding once: operation_id=${operationId}`);
  const rebuiltId = await makeConversation(turn, conversationId);
  if (rebuiltId !== null && (await recordTurn(turn, rebuiltId)) === 'conversation-gone')
    giveUpRow(turn, 'terminal_error', 'CONVERSATION_GONE_TWICE');
}

interface TurnDelivery {
  readonly delivery: DeliveryContext;
  readonly sweep: SweepContext;
  readonly row: MirrorOutboxRow;
  /** The id of the workspace in the cloud. Empty if there is none. */
  readonly workspaceId: string;
}

const addressKey = ({ sweep, row, workspaceId }: TurnDelivery, serverConversationId: string) =>
  JSON.stringify([sweep.ownerScope, row.dshcConversationId, workspaceId, serverConversationId]);

/**
 * Returns the id of the turn's cloud conversation. The UI may have sent an old id, because it didn't know about a new
 * copy yet. Without this correction, each turn with an old id would create another copy.
 */
function resolveConversationId(turn: TurnDelivery): string {
  const { delivery, row } = turn;
  const { id, dshcConversationId, serverConversationId, turnSeq } = row;
  const newConversationId = delivery.newConversationsByAddress.get(addressKey(turn, serverConversationId));
  // Only turns with a known conversation and a known position can move, as in `readdressPendingRows`.
  if (newConversationId === undefined || dshcConversationId === '' || turnSeq === null)
    return serverConversationId;
  const mark = readDeletionMark(turn);
  if (mark?.cloudDeletedAtMs != null && mark.cloudMirrorConversationId === newConversationId)
    return serverConversationId;
  delivery.store.updateConversationTarget({ id, serverConversationId: newConversationId });
  return newConversationId;
}

/** Returns the turn's workspace. If the turn must not be sent to the cloud, marks it as skipped and returns null. */
function findWorkspaceOrSkip(
  delivery: DeliveryContext,
  { ownerScope }: SweepContext,
  row: MirrorOutboxRow,
): PublicWorkspace | null {
  const { store, findWorkspace, log } = delivery;
  const { id, operationId, turnSeq } = row;
  const skip = (errorCode: string, reason: string, details = '') => {
    store.markTerminal({ id, sendStatus: 'terminal_skipped', errorCode });
    log(`mirror outbox row skipped (${reason}): operation_id=${operationId}${details}`);
    return null;
  };
  const workspace = findWorkspace({ ownerScope, workspaceId: row.localWorkspaceId });
  if (workspace === null) return skip('WORKSPACE_GONE', 'workspace gone');
  if (workspace.shared === false) return skip('SYNC_DISABLED', 'sync disabled');

  let mark: DeletionMark | null = null;
  try {
    mark = store.getDeletionMark({ ownerScope, dshcConversationId: row.dshcConversationId });
  } catch (error) {
    log(`mirror outbox deletion-mark gate read failed: ${errorText(error)}`);
  }
  if (mark && mark.localDeletedAtMs !== null)
    return skip('LOCAL_CONVERSATION_DELETED', 'local conversation deleted');
  if (isCoveredByCloudDeletion(mark, row))
    return skip('CONVERSATION_DELETED', 'cloud deleted watermark', ` turn_seq=${turnSeq}`);
  return workspace;
}

/** Returns the id of the cloud workspace, or an empty string if there is none. Saves a changed id in the row. */
function resolveCloudWorkspaceId(
  { store }: DeliveryContext,
  workspace: PublicWorkspace,
  row: MirrorOutboxRow,
): string {
  const boundId = textOrEmpty(workspace.conversation_workspace_id).trim();
  if (boundId === '' || boundId === row.serverWorkspaceId) return row.serverWorkspaceId;
  const { id, serverConversationId } = row;
  store.updateConversationTarget({ id, serverConversationId, serverWorkspaceId: boundId });
  return boundId;
}

/** Returns true if the user has deleted the turn in the cloud, or if that can't be ruled out. */
function isCoveredByCloudDeletion(mark: DeletionMark | null, { turnSeq }: MirrorOutboxRow): boolean {
  if (mark === null || mark.cloudDeletedAtMs === null) return false;
  const watermark = mark.cloudDeletedThroughTurnSeq;
  return turnSeq === null || watermark === null || turnSeq <= watermark;
}

/** Returns null if there is no mark, or if reading it fails. */
function readDeletionMark({ delivery, sweep, row }: TurnDelivery): DeletionMark | null {
  try {
    const { dshcConversationId } = row;
    return delivery.store.getDeletionMark({ ownerScope: sweep.ownerScope, dshcConversationId });
  } catch {
    return null;
  }
}

/**
 * Creates a cloud conversation and returns its id. Returns null if the turn can't be sent now: the caller then has
 * nothing left to do.
 */
async function makeConversation(turn: TurnDelivery, previousId: string): Promise<string | null> {
  const { delivery, row } = turn;
  const { unstoredConversationsByRow, newConversationsByAddress } = delivery;
  const conversationId = unstoredConversationsByRow.get(row.id) ?? (await postConversation(turn));
  if (conversationId === null) return null;
  // Save the id even if the turn was cancelled meanwhile: later turns need it. If saving fails, the next try finds the
  // id in this map instead of creating another conversation.
  unstoredConversationsByRow.set(row.id, conversationId);
  assignConversation(turn, previousId, conversationId);
  unstoredConversationsByRow.delete(row.id);
  // Some turns may still name an older conversation, which the previous one had replaced. They go to the new one, too.
  for (const [key, id] of newConversationsByAddress)
    if (id === previousId) newConversationsByAddress.set(key, conversationId);
  newConversationsByAddress.set(addressKey(turn, previousId), conversationId);
  // During the request, the user may have cancelled the turn or stopped sharing the workspace.
  return isRowUnchanged(delivery, row) && findWorkspaceOrSkip(delivery, turn.sweep, row)
    ? conversationId
    : null;
}

async function postConversation(turn: TurnDelivery): Promise<string | null> {
  const { delivery, sweep, row, workspaceId } = turn;
  const reply = await delivery.post(sweep, `/bank/agents/${DEFAULT_MIRROR_AGENT_ID}/conversations`, {
    title: cutText(textOrEmpty(row.metadata.title).trim(), MAX_TITLE_LENGTH) || UNTITLED,
    ...(workspaceId === '' ? {} : { conversation_workspace_id: workspaceId }),
  });
  if (reply === null) return null;
  const data = isRecord(reply.payload?.data) ? reply.payload.data : {};
  const conversationId = reply.ok ? toText(data.conversation_id).trim() : '';
  if (conversationId !== '') return conversationId;
  if (!isRowUnchanged(delivery, row)) return null;
  if (reply.ok) retryLater(delivery, row, { status: 0, code: 'CREATE_RESPONSE_INVALID' });
  else handleFailure(turn, reply, 'CREATE_FAILED');
  return null;
}

function assignConversation(turn: TurnDelivery, previousId: string, conversationId: string): void {
  const { delivery, sweep, row, workspaceId } = turn;
  const { ownerScope } = sweep;
  const { dshcConversationId, localWorkspaceId } = row;
  const mark = readDeletionMark(turn);
  const serverWorkspaceId = workspaceId || null;
  const count = delivery.store.assignConversation({
    row: { id: row.id, serverConversationId: conversationId, serverWorkspaceId },
    siblings: {
      ownerScope,
      dshcConversationId,
      fromServerConversationId: previousId,
      toServerConversationId: conversationId,
      serverWorkspaceId,
      minTurnSeq: mark?.cloudDeletedAtMs != null ? mark.cloudDeletedThroughTurnSeq : null,
    },
  });
  if (count > 0)
    delivery.log(
      `mirror outbox readdressed ${count} sibling row(s) to rebuilt conversation: dshc=${dshcConversationId}`,
    );
  delivery.notifyRecreated({
    ownerScope,
    dshcConversationId,
    localWorkspaceId,
    serverWorkspaceId: workspaceId || row.serverWorkspaceId,
    previousServerConversationId: previousId,
    serverConversationId: conversationId,
  });
}

async function recordTurn(
  turn: TurnDelivery,
  conversationId: string,
): Promise<'conversation-gone' | 'noted'> {
  const { delivery, sweep, row, workspaceId } = turn;
  const query = workspaceId === '' ? '' : `?conversation_workspace_id=${encodeURIComponent(workspaceId)}`;
  const path = `/bank/agents/conversations/${encodeURIComponent(conversationId)}/recorded-turns${query}`;
  const reply = await delivery.post(sweep, path, buildRecordedTurnBody(row));
  if (reply === null) return 'noted';
  if (reply.status === 404 && toText(reply.payload?.error_code).trim() === 'conversation_deleted') {
    handleCloudDeletion(turn, conversationId);
    return 'noted';
  }
  if (!isRowUnchanged(delivery, row)) return 'noted';
  if (reply.status === 404) return 'conversation-gone';
  if (reply.status === 410) giveUpRow(turn, 'terminal_error', 'WORKSPACE_DELETED');
  else if (reply.ok || reply.status === 409) handleAcknowledgement(turn, reply);
  else handleFailure(turn, reply, 'RECORD_FAILED');
  return 'noted';
}

function buildRecordedTurnBody(row: MirrorOutboxRow): object {
  const { title, citations, assistantMetadata, documentArtifacts } = row.metadata;
  return {
    user_content: row.question,
    assistant_content: row.answer,
    document_artifacts: Array.isArray(documentArtifacts) ? documentArtifacts : [],
    request_id: row.operationId,
    result_version: row.resultVersion,
    content_digest: row.contentDigest,
    ...(Array.isArray(citations) && citations.length > 0 ? { citations } : {}),
    ...(isRecord(assistantMetadata) ? { assistant_metadata: assistantMetadata } : {}),
    ...(typeof title === 'string' && title !== '' ? { title } : {}),
  };
}

/** Handles the response that the user has deleted the copy in the cloud: records the deletion and skips the turn. */
function handleCloudDeletion(turn: TurnDelivery, serverConversationId: string): void {
  const { delivery, sweep, row } = turn;
  const { ownerScope } = sweep;
  const { dshcConversationId, localWorkspaceId, operationId } = row;
  try {
    delivery.store.upsertDeletionMark({
      ownerScope,
      dshcConversationId,
      cloudDeletedAtMs: delivery.now(),
      cloudMirrorConversationId: serverConversationId,
    });
  } catch (error) {
    delivery.log(`mirror outbox deletion-mark write failed: ${errorText(error)}`);
  }
  const { serverWorkspaceId } = delivery.store.getRow(row.id) ?? row;
  if (isRowUnchanged(delivery, row)) giveUpRow(turn, 'terminal_skipped', 'CONVERSATION_DELETED');
  delivery.log(
    `mirror outbox row skipped (conversation deleted; delete intent respected): operation_id=${operationId}`,
  );
  delivery.notifyDeleted({
    ownerScope,
    dshcConversationId,
    localWorkspaceId,
    serverWorkspaceId,
    serverConversationId,
  });
}

function handleAcknowledgement(turn: TurnDelivery, reply: ReplyWithToken): void {
  const { delivery, row } = turn;
  const { store, log } = delivery;
  const { id, operationId } = row;
  const ack = parseRecordedTurnAck(reply);
  const { assistantMessageId } = ack;
  const isConflictStatus = reply.status === 409;
  const version = ack.serverResultVersion ?? '?';
  if (ack.state === 'stale_version') {
    store.markSynced({ id, assistantMessageId, note: `stale_version:${version}` });
    log(
      isConflictStatus
        ? `mirror outbox row closed as stale_version (409): operation_id=${operationId}`
        : `mirror outbox row closed as stale_version: operation_id=${operationId} server_version=${version}`,
    );
  } else if (ack.state === 'content_conflict') {
    store.markConflicted({ id, assistantMessageId, serverDigest: ack.serverContentDigest });
    const note = isConflictStatus ? '409; kept for diagnosis' : 'kept for diagnosis';
    log(`mirror outbox row conflicted (${note}): operation_id=${operationId}`);
  } else if (isConflictStatus) {
    retryLater(delivery, row, { status: reply.status, code: 'RECORD_409' });
  } else {
    store.markSynced({ id, assistantMessageId, note: ack.state });
    delivery.increaseSentCount();
    log(`mirror outbox row synced (${ack.state}/${ack.mode}): operation_id=${operationId}`);
  }
}

function handleFailure(turn: TurnDelivery, reply: ReplyWithToken, code: string): void {
  const { delivery, row } = turn;
  const { status } = reply;
  if (status === 401 || status === 403) handleRefusedToken(delivery, row, reply, 'mirror turn');
  else if (status === 400 || status === 422) {
    giveUpRow(turn, 'terminal_error', `HTTP_${status}`);
    delivery.log(`mirror outbox row terminal (http ${status}): operation_id=${row.operationId}`);
  } else retryAfterFailure(delivery, row, reply, code);
}

function giveUpRow(
  { delivery, row }: TurnDelivery,
  sendStatus: 'terminal_skipped' | 'terminal_error',
  errorCode: string,
): void {
  delivery.store.markTerminal({ id: row.id, sendStatus, errorCode });
}
