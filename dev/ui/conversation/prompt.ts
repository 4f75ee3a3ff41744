// What the host is sent for a question.
import type {
  DshPromptDesensitizationSettings,
  PromptFileRef,
  PromptRequest,
} from '../../../src/services/dsh/protocol/agentRequests.ts';
import { DSH_BRIDGE_LIMITS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import type { KnowledgeBase } from '../knowledge/knowledgeBases.ts';
import type { Draft } from './joinedDrafts.ts';
import type { AttachedFile } from './question.ts';

/** Otherwise the model would look for the file, and find the other one. */
const NUMBERED_NAMES_HINT = '\n\n附件名字里的编号是这台电脑加的：问题里说的是附件，不是没有编号的同名文件。';

/** What goes with a question besides text and files. */
export interface PromptChoices {
  /** Professional work that is to be done in the cloud. */
  readonly capabilityId?: string;
  /** Files that are to be masked on this computer, and how. */
  readonly masking?: DshPromptDesensitizationSettings;
  /** The agent may search these and no others. */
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
  if (masking) refuseTooLong(masking);
  return {
    text,
    resourceRefs: files.map(referenceTo),
    // Only for the runtime of this name are the sources of an answer checked, and searches allowed.
    selectedRuntime: 'dsh_agent',
    // Also when empty: without it, those of the question before stay open to the agent.
    mountedKnowledgeBaseIds,
    delegation: capabilityId
      ? { capabilityId, question, selectionSnapshot, attachmentRefs: attachmentsOf(files) }
      : undefined,
    localToolIntent: masking && { toolId: 'file_desensitization', desensitization: masking },
  };
}

/** Nobody may believe that a word is masked which the host doesn't take. */
function refuseTooLong({ extraTerms = [], supplementary = '' }: DshPromptDesensitizationSettings): void {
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

/** The cloud takes no more of them. */
function attachmentsOf(files: readonly AttachedFile[]) {
  return files
    .slice(0, DSH_BRIDGE_LIMITS.maxDelegationAttachmentRefs)
    .map((file) => ({ displayName: file.name, sourceUri: referenceTo(file).uri }));
}

/** The model learns from nowhere else what there is to search. */
function describeKnowledgeBases(knowledgeBases: readonly KnowledgeBase[]): string {
  if (knowledgeBases.length === 0) return '';
  const lines = knowledgeBases.map(({ id, name }) => `${name}，knowledge_base_id：${id}`);
  return ['\n\n可以检索的知识库：', ...lines].join('\n');
}

/** The host refuses a file that holds something else by then. */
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
