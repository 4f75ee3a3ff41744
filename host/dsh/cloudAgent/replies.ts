// Reads the cloud agent's responses and errors.
import { isRecord, parseJson, textOrEmpty } from '#shared/simpleValues.ts';
import { readEnvelope } from '../../common/backendClient.ts';

/** At most this many entries of a list are read. The rest is ignored. */
const MAX_LISTED = 50;

export const CLOUD_AGENT_VERSION_CONFLICT_NOTICE = '能力已更新，请重新确认';
export const CLOUD_AGENT_NON_TERMINAL_STATUSES = ['accepted', 'pending', 'running', 'stopping'] as const;

export type CloudAgentErrorKind =
  'auth-required' | 'not-found' | 'version-conflict' | 'server-error' | 'bad-response' | 'unreachable';

export class CloudAgentError extends Error {
  override readonly name = 'CloudAgentError';
  readonly kind: CloudAgentErrorKind;
  /** The body of the response. Empty for most errors. */
  readonly body: string;
  /** True if the cloud may have carried out the request, although the host got no valid response. */
  readonly mayBeDone: boolean;

  constructor(
    kind: CloudAgentErrorKind,
    message: string,
    { body = '', mayBeDone = kind === 'unreachable' } = {},
  ) {
    super(message);
    this.kind = kind;
    this.body = body;
    this.mayBeDone = mayBeDone;
  }
}

/** True if the cloud itself reports that the task doesn't exist. A gateway's 404 has no JSON and doesn't count. */
export function isGone(error: unknown): boolean {
  return error instanceof CloudAgentError && error.kind === 'not-found' && isRecord(parseJson(error.body));
}

export interface CloudAgentArtifactSummary {
  readonly artifactId: string;
  readonly title: string;
  readonly artifactType: string;
}

export type CitationRecord = Readonly<Record<string, unknown>>;

export interface CloudAgentTaskStatus {
  readonly taskId: string;
  readonly capabilityId: string;
  readonly status: string;
  readonly isTerminal: boolean;
  readonly answerPreview: string | null;
  readonly errorCode: string | null;
  readonly errorMessage: string | null;
  readonly lastEventSequence: number;
  readonly citations: readonly CitationRecord[];
  readonly artifacts: readonly CloudAgentArtifactSummary[];
  readonly conversationId: string;
}

/** Returns the `data` of a response. `endpoint` names the request in error messages. */
export function unwrapApiData(endpoint: string, body: string): Readonly<Record<string, unknown>> {
  const { data, problem } = readEnvelope(body);
  if (data !== null) return data;
  const message = `cloud agent ${endpoint} response ${problem}`;
  throw new CloudAgentError('bad-response', message, { mayBeDone: parseJson(body) === undefined });
}

export function isDelegateVersionConflictBody(body: string): boolean {
  const parsedBody = parseJson(body);
  return isRecord(parsedBody) && parsedBody.error_code === 'version_conflict';
}

export function readTaskStatus(data: Readonly<Record<string, unknown>>): CloudAgentTaskStatus {
  const taskId = textOrEmpty(data.task_id);
  const status = textOrEmpty(data.status);
  if (!taskId || !status)
    throw new CloudAgentError('bad-response', 'cloud agent getTask response missing task_id/status');
  const progress = isRecord(data.progress) ? data.progress : {};
  const result = isRecord(data.result) ? data.result : {};
  return {
    taskId,
    status,
    capabilityId: textOrEmpty(data.capability_id),
    isTerminal: data.is_terminal === true,
    answerPreview: textOrEmpty(result.answer_preview) || null,
    errorCode: textOrNull(data.error_code),
    errorMessage: textOrNull(data.error_message),
    lastEventSequence: toNonNegativeInteger(progress.last_event_sequence),
    citations: parseCloudAgentCitationRecords(result.citations),
    artifacts: parseCloudAgentArtifactSummaries(result.artifacts),
    conversationId: textOrEmpty(result.conversation_id),
  };
}

/** Leaves out citations without a title, because the page couldn't show them. Returns the others unchanged. */
export function parseCloudAgentCitationRecords(list: unknown): CitationRecord[] {
  return firstRecords(list).filter(({ document_title }) => textOrEmpty(document_title).trim() !== '');
}

export function parseCloudAgentArtifactSummaries(list: unknown): CloudAgentArtifactSummary[] {
  return firstRecords(list).flatMap(({ artifact_id, title, artifact_type }) => {
    const artifactId = textOrEmpty(artifact_id).trim();
    if (artifactId === '') return [];
    return [
      { artifactId, title: textOrEmpty(title) || artifactId, artifactType: textOrEmpty(artifact_type) },
    ];
  });
}

function firstRecords(list: unknown): Record<string, unknown>[] {
  return (Array.isArray(list) ? list : []).slice(0, MAX_LISTED).filter(isRecord);
}

export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

/** Removes the decimals. Returns 0 for negative numbers and for values that aren't numbers. */
export function toNonNegativeInteger(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0;
}
