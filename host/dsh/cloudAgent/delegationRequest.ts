// Builds the request to the cloud agent: the task, the selected skills and knowledge bases, and the attached files.
import { INJECTION_FRAMES } from '#shared/markerFamilies.ts';
import type { DshDelegationAttachmentRef } from '#shared/protocol/agentRequests.ts';
import {
  isBlank,
  isFilled,
  isRecord,
  isTextUpTo,
  isWholeNumber,
  parseJson,
  textOrEmpty,
} from '#shared/simpleValues.ts';
import { redactSensitiveContent } from '../resourceContext/index.ts';
import type { CloudAgentDelegateInput, CloudAgentResourceRef } from './client.ts';
import type { Delegation } from './delegation.ts';
import type { TurnChoices } from './turnChoices.ts';

const MAX_SELECTION_LENGTH = 8192;
const MAX_ID_LENGTH = 128;
const MAX_VERSION_LENGTH = 64;
const MAX_REFS_LENGTH = 65_536;
const MAX_REFS = 32;
const MAX_DISPLAY_NAME_LENGTH = 200;
const MAX_REQUEST_ID_LENGTH = 200;
/**
 * If the user himself chose this kind of task, a question longer than this is added to the model's text: the question
 * may contain pasted material, such as a contract, that the model left out.
 */
const MAX_OMITTABLE_QUESTION_LENGTH = 20;
/**
 * The same limit for questions with attached files. The material is then in the files, and the question may contain
 * remarks that are meant only for the local agent.
 */
const MAX_OMITTABLE_QUESTION_LENGTH_WITH_FILES = 1000;

/** The first line of the text block that contains the attached files. */
export const CLOUD_DELEGATE_INJECTION_SENTINEL = `【${INJECTION_FRAMES['attached-file'].title}开始】`;

export interface CloudDelegateSelection {
  readonly agentId?: string;
  readonly capabilityVersion?: string;
  readonly skillIds: readonly string[];
  readonly knowledgeBaseIds: readonly string[];
}

/**
 * Builds the request. Files attached to the prompt come before files named in the call. If the user himself chose this
 * kind of task, the knowledge bases that he selected are used, unless the call names others.
 */
export function buildDelegateInput(
  { call, askingSessionId, capabilityId, isChosen }: Delegation,
  choices: TurnChoices,
  resolveAttachmentInjection?: (sessionId: string) => string | null,
): CloudAgentDelegateInput {
  const { sessionId, callId, input: callInput } = call;
  const selection = parseSelectionSnapshot(callInput.selectionSnapshot);
  const promptRefs = choices.attachmentsOf(askingSessionId);
  const refs = mergeAttachmentRefs(promptRefs, parseAttachmentRefsBody(callInput.attachmentRefs));
  const resourceRefs = toCloudAgentResourceRefs(refs);
  const { knowledgeBaseIds } =
    isChosen && selection.knowledgeBaseIds.length === 0
      ? parseSelectionSnapshot(choices.selectionOf(askingSessionId))
      : selection;
  const filesText = readFilesText(isChosen, () => resolveAttachmentInjection?.(sessionId));
  const task = buildCloudDelegateQuestion(textOrEmpty(callInput.input), filesText);
  return {
    requestId: toDelegateRequestId(sessionId, callId),
    capabilityId,
    question: isChosen
      ? appendMissingQuestion(task, choices.questionOf(askingSessionId), promptRefs.length > 0)
      : task,
    agentId: selection.agentId ?? null,
    capabilityVersion: selection.capabilityVersion ?? null,
    skillIds: selection.skillIds,
    knowledgeBaseIds,
    ...(resourceRefs.length > 0 ? { resourceRefs } : {}),
  };
}

export function parseSelectionSnapshot(snapshot: unknown): CloudDelegateSelection {
  const parsed = isTextUpTo(snapshot, MAX_SELECTION_LENGTH) ? parseJson(snapshot) : null;
  const selection = isRecord(parsed) ? parsed : {};
  const isUpTo = (value: unknown, length: number): value is string =>
    isFilled(value) && value.length <= length;
  const validIdsIn = (list: unknown) =>
    (Array.isArray(list) ? list : []).filter((id): id is string => isUpTo(id, MAX_ID_LENGTH));
  return {
    ...(isUpTo(selection.agent_id, MAX_ID_LENGTH) ? { agentId: selection.agent_id } : {}),
    ...(isUpTo(selection.capability_version, MAX_VERSION_LENGTH)
      ? { capabilityVersion: selection.capability_version }
      : {}),
    skillIds: validIdsIn(selection.skill_ids),
    knowledgeBaseIds: validIdsIn(selection.knowledge_base_ids),
  };
}

/**
 * Returns the valid references to files. `given` is a list or its JSON text. A list that is too long counts as empty.
 */
export function parseAttachmentRefsBody(given: unknown): DshDelegationAttachmentRef[] {
  const list = isTextUpTo(given, MAX_REFS_LENGTH) ? parseJson(given) : given;
  if (!Array.isArray(list) || list.length > MAX_REFS) return [];
  return list.filter(isRecord).flatMap(({ displayName, sourceUri, mimeType, sizeBytes }) => {
    if (!isFilled(displayName) || displayName.length > MAX_DISPLAY_NAME_LENGTH || !isFilled(sourceUri))
      return [];
    const ref = {
      displayName,
      sourceUri,
      ...(typeof mimeType === 'string' ? { mimeType } : {}),
      ...(isWholeNumber(sizeBytes) ? { sizeBytes } : {}),
    };
    return [ref];
  });
}

export function mergeAttachmentRefs(
  first: readonly DshDelegationAttachmentRef[],
  more: readonly DshDelegationAttachmentRef[],
): DshDelegationAttachmentRef[] {
  const merged = [...first];
  for (const ref of more) if (!merged.some(({ sourceUri }) => sourceUri === ref.sourceUri)) merged.push(ref);
  return merged;
}

export function toCloudAgentResourceRefs(
  refs: readonly DshDelegationAttachmentRef[],
): CloudAgentResourceRef[] {
  const byId = new Map<string, CloudAgentResourceRef>();
  for (const { sourceUri, displayName, mimeType, sizeBytes } of refs) {
    const attachmentId = sourceUri.trim();
    const filename = displayName.trim();
    if (attachmentId === '' || filename === '' || byId.has(attachmentId)) continue;
    byId.set(attachmentId, {
      attachmentId,
      filename,
      ...(mimeType ? { contentType: mimeType } : {}),
      ...(isWholeNumber(sizeBytes, 0) ? { sizeBytes } : {}),
    });
  }
  return [...byId.values()];
}

/**
 * Returns the text of the attached files. If the user himself chose this kind of task, the text is sent unchanged. If
 * the model chose the task, sensitive data is masked, as in the text that the model itself reads.
 */
function readFilesText(isChosen: boolean, resolve: () => string | null | undefined): string {
  try {
    const text = resolve()?.trim() ?? '';
    return isChosen ? text : redactSensitiveContent(text).text;
  } catch {
    return '';
  }
}

export function buildCloudDelegateQuestion(input: string, attachments: string): string {
  const hasNothingToAdd = isBlank(attachments) || input.includes(CLOUD_DELEGATE_INJECTION_SENTINEL);
  return hasNothingToAdd ? input : `${input}\n\n${attachments}`;
}

/**
 * Adds the user's question to the task if it may contain material that the task lacks. Spaces and line breaks are
 * ignored in the comparison.
 */
function appendMissingQuestion(task: string, question: string, hasFiles: boolean): string {
  const withoutSpaces = (text: string) => text.replace(/\s/g, '');
  const isTaskOnly =
    question.length <= (hasFiles ? MAX_OMITTABLE_QUESTION_LENGTH_WITH_FILES : MAX_OMITTABLE_QUESTION_LENGTH);
  return isTaskOnly || withoutSpaces(task).includes(withoutSpaces(question))
    ? task
    : `${task}\n\n${question}`;
}

/** If the engine repeats a call, the request id stays the same, so that the cloud returns the existing task. */
export function toDelegateRequestId(sessionId: string, callId: string): string {
  return `dshd-${sessionId}-${callId}`.replace(/[^A-Za-z0-9._:-]/g, '-').slice(0, MAX_REQUEST_ID_LENGTH);
}
