// Checks a finished turn that the UI wants to copy to the cloud. Adds the id by which the cloud recognises a turn that
// is sent twice, and a digest of the answer.
import { createHash } from 'node:crypto';
import { isBlank, isRecord, isTextUpTo, isWholeNumber, textOrEmpty, toText } from '#shared/simpleValues.ts';
import type { PageRequest } from '#shared/workspaceRequests.ts';

export const MIRROR_OPERATION_ID_PREFIX = 'dsh-mirror-';
export const MAX_ID_LENGTH = 200;
export const MAX_METADATA_JSON_BYTES = 1024 * 1024;
const MAX_TURN_TEXT_BYTES = 512 * 1024;
const MAX_TITLE_LENGTH = 200;
const RESULT_VERSIONS = [0, 1, 2, 3];
const TURN_STATUS_KINDS = ['completed', 'failed_placeholder_replaced'];

/** The turn as the UI sent it, not checked yet: its fields can have any type. */
type GivenTurn = PageRequest<'mirrorOutboxEnqueue'> & { readonly kind?: unknown };

const TURN_METADATA_CHECKS = {
  title: (value) => isTextUpTo(value, MAX_TITLE_LENGTH),
  citations: Array.isArray,
  assistantMetadata: isRecord,
  documentArtifacts: Array.isArray,
} satisfies { readonly [Field in keyof GivenTurn]?: (value: unknown) => boolean };

const TURN_ENQUEUE_KEYS: readonly string[] = [
  'kind',
  'turnId',
  'operationId',
  'taskId',
  'resultVersion',
  'statusKind',
  'localWorkspaceId',
  'serverWorkspaceId',
  'dshcConversationId',
  'serverConversationId',
  'question',
  'answer',
  'turnSeq',
  ...(Object.keys(TURN_METADATA_CHECKS) as (keyof typeof TURN_METADATA_CHECKS)[]),
] satisfies (keyof GivenTurn)[];

export interface NormalizedTurnEntry {
  readonly kind: 'mirror_turn';
  readonly turnId: string;
  readonly operationId: string;
  /** Empty if the turn doesn't belong to a task of the device agent. */
  readonly taskId: string;
  readonly resultVersion: number;
  readonly statusKind: string;
  readonly contentDigest: string;
  readonly localWorkspaceId: string;
  readonly serverWorkspaceId: string;
  readonly dshcConversationId: string;
  /** Empty if the UI doesn't know a copy of the conversation in the cloud. */
  readonly serverConversationId: string;
  readonly question: string;
  readonly answer: string;
  readonly metadataJson: string;
  /** The turn's position in its conversation, from 1. */
  readonly turnSeq: number | null;
}

/** Checks and cleans the entry. Throws an error whose message is a code for the problem. */
export function normalizeTurnEntry(given: unknown): NormalizedTurnEntry {
  if (!isRecord(given)) throw new Error('OUTBOX_ENTRY_INVALID');
  const entry: GivenTurn = given;
  const unknownKey = Object.keys(entry).find((key) => !TURN_ENQUEUE_KEYS.includes(key));
  if (unknownKey !== undefined) throw new Error(`OUTBOX_ENTRY_FIELD_REJECTED:${unknownKey}`);
  if (entry.kind !== 'mirror_turn') throw new Error('OUTBOX_KIND_INVALID');

  const turnId = toText(entry.turnId).trim();
  if (!isValidEntryId(turnId)) throw new Error('OUTBOX_TURN_ID_INVALID');
  const operationId = buildMirrorOperationId(turnId);
  const givenOperationId = toText(entry.operationId).trim();
  if (givenOperationId !== '' && givenOperationId !== operationId)
    throw new Error('OUTBOX_OPERATION_ID_MISMATCH');
  const resultVersion = Number(entry.resultVersion);
  if (!RESULT_VERSIONS.includes(resultVersion)) throw new Error('OUTBOX_RESULT_VERSION_INVALID');
  const statusKind = toText(entry.statusKind);
  if (!TURN_STATUS_KINDS.includes(statusKind)) throw new Error('OUTBOX_STATUS_KIND_INVALID');
  const { question, answer } = entry;
  if (!isTurnText(question) || !isTurnText(answer)) throw new Error('OUTBOX_CONTENT_INVALID');

  const taskId = textOrEmpty(entry.taskId).trim();
  return {
    kind: 'mirror_turn',
    turnId,
    operationId,
    taskId: isValidEntryId(taskId) ? taskId : '',
    resultVersion,
    statusKind,
    contentDigest: computeContentDigest(answer),
    localWorkspaceId: textOrEmpty(entry.localWorkspaceId).trim(),
    serverWorkspaceId: textOrEmpty(entry.serverWorkspaceId).trim(),
    dshcConversationId: textOrEmpty(entry.dshcConversationId).trim(),
    serverConversationId: textOrEmpty(entry.serverConversationId).trim(),
    question,
    answer,
    metadataJson: metadataJsonOf(entry),
    turnSeq: isWholeNumber(entry.turnSeq, 1) ? entry.turnSeq : null,
  };
}

/** Returns the id by which the cloud recognises a turn that is sent twice. */
export function buildMirrorOperationId(turnId: unknown): string {
  return MIRROR_OPERATION_ID_PREFIX + toText(turnId).trim();
}

export function computeContentDigest(answer: unknown): string {
  return createHash('sha256').update(toText(answer)).digest('hex');
}

export function isValidEntryId(id: string): boolean {
  return id.length >= 1 && id.length <= MAX_ID_LENGTH;
}

function isTurnText(text: unknown): text is string {
  return typeof text === 'string' && !isBlank(text) && Buffer.byteLength(text) <= MAX_TURN_TEXT_BYTES;
}

function metadataJsonOf(entry: GivenTurn): string {
  const metadata: Record<string, unknown> = {};
  for (const [key, isValid] of Object.entries(TURN_METADATA_CHECKS)) {
    const value = entry[key as keyof typeof TURN_METADATA_CHECKS];
    if (value === undefined) continue;
    if (!isValid(value)) throw new Error(`OUTBOX_METADATA_INVALID:${key}`);
    metadata[key] = value;
  }
  const json = JSON.stringify(metadata);
  if (Buffer.byteLength(json) > MAX_METADATA_JSON_BYTES) throw new Error('OUTBOX_METADATA_TOO_LARGE');
  return json;
}
