// Builds the request with which a question is sent to the host.
import type {
  DshPromptDesensitizationSettings,
  PromptFileRef,
  PromptRequest,
} from '#shared/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import type { KnowledgeBase } from '../knowledge/knowledgeBases.ts';
import type { Draft } from './joinedDrafts.ts';
import type { AttachedFile } from './question.ts';

/**
 * Tells the model that this computer has added numbers to the names of attached files. Without this hint, the model
 * might read another file that has exactly the name in the question.
 */
const NUMBERED_NAMES_HINT = '\n\n附件名字里的编号是这台电脑加的：问题里说的是附件，不是没有编号的同名文件。';

/** What the user can choose for a question, in addition to its text and files. */
export interface PromptChoices {
  /** The id of the professional work that the cloud should do. */
  readonly capabilityId?: string;
  /** How to mask the attached files on this computer. Missing if they aren't masked. */
  readonly masking?: DshPromptDesensitizationSettings;
  /** The only knowledge bases that the agent may search. */
  readonly knowledgeBases?: readonly KnowledgeBase[];
}

export function promptOf({ text: question, files, choices = {} }: Draft): Omit<PromptRequest, 'sessionId'> {
  const { knowledgeBases = [], capabilityId, masking } = choices;
  const numberedNamesHint = files.some(({ isNumbered }) => isNumbered) ? NUMBERED_NAMES_HINT : '';
  const text = question + numberedNamesHint + describeKnowledgeBases(knowledgeBases);
  const mountedKnowledgeBaseIds = knowledgeBases.map(({ id }) => id);
  const selectionSnapshot = JSON.stringify({ knowledge_base_ids: mountedKnowledgeBaseIds });
  const { maxTextLength, maxWorkspaceResourceFilesPerTurn: maxFiles } = DSH_BRIDGE_LIMITS;
  if (text.length > maxTextLength)
    throw new Error(`问题最多 ${maxTextLength} 字。长的材料请存成文件，附在问题上`);
  if (files.length > maxFiles) throw new Error(`一次最多附 ${maxFiles} 份文件，这里有 ${files.length} 份`);
  if (masking) refuseLongMasking(masking);
  return {
    text,
    resourceRefs: files.map(referenceTo),
    // The host checks the sources of answers and allows searches only for this runtime.
    selectedRuntime: 'dsh_agent',
    // Send this list even if empty: otherwise, the agent could still search the knowledge bases of the last question.
    mountedKnowledgeBaseIds,
    delegation: capabilityId
      ? { capabilityId, question, selectionSnapshot, attachmentRefs: cloudAttachmentsOf(files) }
      : undefined,
    localToolIntent: masking && { toolId: 'file_desensitization', desensitization: masking },
  };
}

/** Throws if the masking settings are longer than the host accepts, and tells the user what to shorten. */
function refuseLongMasking({ extraTerms = [], supplementary = '' }: DshPromptDesensitizationSettings): void {
  const {
    maxDesensitizationExtraTerms: maxWords,
    maxDesensitizationExtraTermLength: maxWordLength,
    maxDesensitizationSupplementaryLength: maxWishLength,
  } = DSH_BRIDGE_LIMITS;
  const longWord = extraTerms.find(({ length }) => length > maxWordLength);
  if (extraTerms.length > maxWords)
    throw new Error(`另外遮盖的词最多 ${maxWords} 个，这里有 ${extraTerms.length} 个`);
  if (longWord) throw new Error(`另外遮盖的词每个最多 ${maxWordLength} 字：${longWord.slice(0, 10)}…`);
  if (supplementary.length > maxWishLength)
    throw new Error(`脱敏的补充要求最多 ${maxWishLength} 字，这里有 ${supplementary.length} 字`);
}

/** Returns the files that are passed to the cloud. Their number is limited. */
function cloudAttachmentsOf(files: readonly AttachedFile[]) {
  return files
    .slice(0, DSH_BRIDGE_LIMITS.maxDelegationAttachmentRefs)
    .map((file) => ({ displayName: file.name, sourceUri: referenceTo(file).uri }));
}

/** Returns a text that is added to the question. Nothing else tells the model which knowledge bases there are. */
function describeKnowledgeBases(knowledgeBases: readonly KnowledgeBase[]): string {
  if (knowledgeBases.length === 0) return '';
  const lines = knowledgeBases.map(({ id, name }) => `${name}，knowledge_base_id：${id}`);
  return ['\n\n可以检索的知识库：', ...lines].join('\n');
}

/** Refers to this version of the file. If the file has changed since, the host refuses the question. */
function referenceTo({
  workspace_id,
  id,
  name,
  content_hash: version,
  truncationLimit,
}: AttachedFile): PromptFileRef {
  return {
    uri: `local://${workspace_id}/${id}`,
    kind: 'workspace-file',
    origin: 'local',
    displayName: name,
    version,
    permissions: ['read'],
    truncationLimit,
    isNeeded: true,
  };
}
