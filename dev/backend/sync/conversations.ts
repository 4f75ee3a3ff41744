// The user's conversations in the cloud. Each change of a message gets the next number in its conversation. A PC asks
// for all changes after the last number that it has seen.
import type { UserState } from '../userStates.ts';

interface CloudMessage {
  readonly message_id: string;
  sync_seq: number;
  readonly role: 'user' | 'assistant';
  content: string;
  readonly created_at: string;
  metadata: Record<string, unknown>;
  citations?: unknown;
  isDeleted?: boolean;
}

export interface CloudConversation {
  readonly id: string;
  readonly title: string;
  /** Empty if the conversation belongs to no workspace. */
  readonly workspaceId: string;
  isDeleted: boolean;
  lastSeq: number;
  /** A PC that has only seen smaller numbers has to read the whole conversation again. */
  rebuildFrom: number;
  readonly messages: CloudMessage[];
}

/** Every fifth number is left out. In a real cloud, there may be gaps between the numbers, too. */
const GAP_INTERVAL = 5;

export function conversationsOf(state: UserState): Record<string, CloudConversation> {
  return state.document('conversations', (): Record<string, CloudConversation> => ({}));
}

/** Returns undefined if the conversation is unknown or deleted. */
export function findConversation(state: UserState, id: string): CloudConversation | undefined {
  const conversation = conversationsOf(state)[id];
  return conversation?.isDeleted ? undefined : conversation;
}

export function createConversation(state: UserState, title: string, workspaceId: string): CloudConversation {
  const id = crypto.randomUUID();
  const conversation = { id, title, workspaceId, isDeleted: false, lastSeq: 0, rebuildFrom: 0, messages: [] };
  conversationsOf(state)[id] = conversation;
  return conversation;
}

export function addMessage(
  conversation: CloudConversation,
  role: CloudMessage['role'],
  content: string,
  extraFields: Partial<Pick<CloudMessage, 'metadata' | 'citations'>> = {},
): CloudMessage {
  const message: CloudMessage = {
    message_id: crypto.randomUUID(),
    sync_seq: nextSeq(conversation),
    role,
    content,
    created_at: new Date().toISOString(),
    metadata: {},
    ...extraFields,
  };
  conversation.messages.push(message);
  return message;
}

export function changeMessage(
  conversation: CloudConversation,
  message: CloudMessage,
  change: Partial<Pick<CloudMessage, 'content' | 'metadata' | 'citations' | 'isDeleted'>>,
): void {
  Object.assign(message, change, { sync_seq: nextSeq(conversation) });
}

/** Gives all messages new numbers, so that every PC reads the whole conversation again. */
export function renumber(conversation: CloudConversation): void {
  conversation.rebuildFrom = nextSeq(conversation);
  for (const message of conversation.messages) message.sync_seq = nextSeq(conversation);
}

function nextSeq(conversation: CloudConversation): number {
  conversation.lastSeq += (conversation.lastSeq + 1) % GAP_INTERVAL === 0 ? 2 : 1;
  return conversation.lastSeq;
}

export interface RecordedTurn {
  readonly question: string;
  readonly answer: string;
  readonly requestId: string;
  readonly resultVersion: number;
  readonly digest: string;
  readonly extraFields: Partial<Pick<CloudMessage, 'citations'>> & {
    readonly metadata: Record<string, unknown>;
  };
}

/** Adds a turn to the conversation. If the turn is already there, only a newer version replaces its answer. */
export function recordTurn(conversation: CloudConversation, turn: RecordedTurn) {
  const { requestId, resultVersion, digest, extraFields } = turn;
  const metadata = {
    ...extraFields.metadata,
    request_id: requestId,
    result_version: resultVersion,
    content_digest: digest,
  };
  const recordedAnswer = conversation.messages.find(
    (message) => message.role === 'assistant' && message.metadata.request_id === requestId,
  );
  if (!recordedAnswer) {
    // If the turn answers a message from the web, its question is already in the conversation.
    const recordedQuestion = conversation.messages.findLast(
      ({ role, content, metadata: messageMetadata }) =>
        role === 'user' && content === turn.question && !messageMetadata.request_id,
    );
    if (recordedQuestion)
      changeMessage(conversation, recordedQuestion, {
        metadata: { ...recordedQuestion.metadata, request_id: requestId },
      });
    else addMessage(conversation, 'user', turn.question, { metadata: { request_id: requestId } });
    const answer = addMessage(conversation, 'assistant', turn.answer, { ...extraFields, metadata });
    return { ack: 'accepted', assistant_message_id: answer.message_id };
  }
  const stored = {
    version: Number(recordedAnswer.metadata.result_version),
    digest: String(recordedAnswer.metadata.content_digest),
  };
  const serverVersion = {
    assistant_message_id: recordedAnswer.message_id,
    server_result_version: stored.version,
    server_content_digest: stored.digest,
  };
  if (resultVersion < stored.version) return { ack: 'stale_version', ...serverVersion };
  if (resultVersion === stored.version)
    return digest === stored.digest
      ? { ack: 'duplicate', replayed: true, ...serverVersion }
      : { ack: 'content_conflict', ...serverVersion };
  changeMessage(conversation, recordedAnswer, { ...extraFields, content: turn.answer, metadata });
  return { ack: 'accepted', assistant_message_id: recordedAnswer.message_id };
}

/** Returns the changes after the number `after`, the oldest first. */
export function incrementsAfter(conversation: CloudConversation, after: number, limit: number) {
  const changed = conversation.messages
    .filter(({ sync_seq }) => sync_seq > after)
    .sort((one, other) => one.sync_seq - other.sync_seq);
  return {
    events: changed
      .slice(0, limit)
      .map(({ isDeleted, ...message }) =>
        isDeleted
          ? { kind: 'tombstone', message_id: message.message_id, sync_seq: message.sync_seq }
          : { kind: 'upsert', ...message },
      ),
    server_sync_seq: conversation.lastSeq,
    has_more: changed.length > limit,
    resync_suggested: after > 0 && after < conversation.rebuildFrom,
  };
}
