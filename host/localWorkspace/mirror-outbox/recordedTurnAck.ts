// Reads the cloud's response to a turn that was sent. Newer servers name the result in the field `ack`.
import { isRecord, ownValue, toText } from '#shared/simpleValues.ts';

const ACKS = {
  accepted: 'accepted',
  duplicate: 'duplicate',
  stale_version: 'stale_version',
  content_conflict: 'content_conflict',
} as const;

export interface RecordedTurnAck {
  readonly state: keyof typeof ACKS | 'retryable_error';
  /**
   * How the result was found: "ack" if the response names it, "legacy" for any other success, "none" for a failure
   * status. Undefined if the response says `success: false`.
   */
  readonly mode?: 'ack' | 'legacy' | 'none';
  /** The id of the copied answer in the cloud. Empty if the response has no id. */
  readonly assistantMessageId: string;
  /** The version that the cloud already has. */
  readonly serverResultVersion?: number | null;
  readonly serverContentDigest?: string;
}

export function parseRecordedTurnAck(reply: {
  readonly status: number;
  readonly payload: unknown;
}): RecordedTurnAck {
  const body = isRecord(reply.payload) ? reply.payload : {};
  const data = isRecord(body.data) ? body.data : body;
  const assistantMessageId = toText(data.assistant_message_id).trim();
  if (body.success === false) return { state: 'retryable_error', assistantMessageId };

  const state = ownValue(ACKS, data.ack);
  if (state !== undefined) {
    const serverResultVersion = numberOrNull(data.server_result_version);
    const serverContentDigest = toText(data.server_content_digest).trim();
    return {
      state,
      mode: 'ack',
      assistantMessageId,
      ...(state === 'stale_version' ? { serverResultVersion } : {}),
      ...(state === 'content_conflict' ? { serverResultVersion, serverContentDigest } : {}),
    };
  }
  if (reply.status < 200 || reply.status > 299)
    return { state: 'retryable_error', mode: 'none', assistantMessageId };
  return { state: data.replayed === true ? 'duplicate' : 'accepted', mode: 'legacy', assistantMessageId };
}

function numberOrNull(value: unknown): number | null {
  const number = value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : null;
}
