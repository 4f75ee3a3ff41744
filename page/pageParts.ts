// Lists what is shown in each part of the page, and which functions handle its events. A new component or event handler
// gets a line here.
import type { ComponentType } from 'preact';
import { followedConversation } from './activeWorkspace.ts';
import { BrowserTab } from './browser/browserTab.tsx';
import { ApprovalCards } from './cards/approvalCards.tsx';
import { handleCardEvents, isWaitingForUser } from './cards/openCards.ts';
import { QuestionCards } from './cards/questionCards.tsx';
import { CloudStates } from './cloud/cloudStates.tsx';
import { isDeletedOnWeb } from './cloud/copiedFiles.ts';
import { copyTurn, handleMissedDeletions, handleMissedNewCopies } from './cloud/copiedTurns.ts';
import { MessagesFromWeb } from './cloud/messagesFromWeb.tsx';
import { SharingSwitch } from './cloud/sharingSwitch.tsx';
import { pullMessages } from './cloud/webMessages.ts';
import { copyMissedTurns, reportAnswer } from './cloud/webTasks.ts';
import type { MenuItem } from './common/menu.tsx';
import { AgentSwitchedOff } from './conversation/agentSwitchedOff.tsx';
import { AnswerNotices } from './conversation/answerNotices.tsx';
import type { Conversation } from './conversation/conversation.ts';
import type { ConversationEntry } from './conversation/conversations.ts';
import { confirmDeletion } from './conversation/deletion.ts';
import { exportConversation } from './conversation/export.ts';
import { purgeHostData } from './conversation/purge.ts';
import type { Step, StepProps } from './conversation/steps.tsx';
import type { TurnProps } from './conversation/turn.tsx';
import { followUnfinished } from './conversation/unfinished.ts';
import { followCloudWork } from './delegation/capabilities.ts';
import { CapabilityChoice, ChosenCapability } from './delegation/capabilityChoice.tsx';
import { CloudWork, handleCloudProgress } from './delegation/cloudWork.tsx';
import { handleFileEvents, loadWaitingFilesSoon } from './files/agentFiles.ts';
import { AnswerFiles } from './files/answerFiles.tsx';
import { saveAttachedText } from './files/attachedTexts.ts';
import type { CaseFile } from './files/caseFiles.ts';
import { FilesTab } from './files/filesTab.tsx';
import { resetLists } from './files/lists.ts';
import { currentDocument, reopenUnsaved } from './files/openDocument.ts';
import { ChosenKnowledgeBases, KnowledgeBaseChoice } from './knowledge/knowledgeBaseChoice.tsx';
import { knowledgeBases, loadKnowledgeBases } from './knowledge/knowledgeBases.ts';
import { pageEvents } from './pageEvents.ts';
import { ClosingTheWindow } from './settings/closingTheWindow.tsx';
import { ThisComputer } from './settings/thisComputer.tsx';
import { Updates } from './settings/updates.tsx';
import { SourceCount } from './sources/sourceLinks.tsx';
import { SourcesTab } from './sources/sourcesTab.tsx';
import { SubAgentSteps } from './subAgents/subAgentSteps.tsx';
import { handleSubAgentEvents, SPAWNING_TOOL } from './subAgents/subAgents.ts';
import { explainMissingWorkspace } from './workspace/explainWorkspace.ts';
import { confirmRemoval } from './workspace/removal.ts';
import { StoreWarning } from './workspace/storeWarning.tsx';
import { WorkspaceName } from './workspace/workspaceName.tsx';
import { showWorkspaceFolder, type Workspace } from './workspace/workspaces.ts';

/** The menu of the open workspace. */
export const workspaceMenu: readonly MenuItem<Workspace>[] = [
  { component: WorkspaceName },
  { label: '打开文件夹', run: ({ id }) => showWorkspaceFolder(id) },
  { component: SharingSwitch },
  { label: '移出列表', run: confirmRemoval, isShown: ({ is_default }) => !is_default },
];
/** The menu of each conversation in the sidebar. */
export const conversationMenu: readonly MenuItem<ConversationEntry>[] = [
  { label: '导出为 Word', run: (entry) => exportConversation(entry, 'word') },
  { label: '导出为 PDF', run: (entry) => exportConversation(entry, 'pdf') },
  { label: '永久删除', run: confirmDeletion },
];
/** Each conversation in the sidebar shows the first of these marks that applies to it. */
export const conversationMarks: readonly Mark<ConversationEntry>[] = [
  { label: '等您处理', mood: 'bad', isShown: ({ id }) => isWaitingForUser(id) },
  { label: '正在回答', mood: 'busy', isShown: ({ id }) => followedConversation(id)?.isAnswering.value },
  { label: '来自网页端', mood: 'good', isShown: ({ isFromWeb }) => isFromWeb },
];

/** Steps of the agent that the user can open, and what they show then. */
export const stepDetails: readonly StepDetails[] = [
  { isFor: ({ toolId }) => toolId === SPAWNING_TOOL, component: SubAgentSteps },
];
/** Shown below each answer. */
export const answerExtras: readonly ComponentType<TurnProps>[] = [
  CloudWork,
  AnswerFiles,
  SourceCount,
  AnswerNotices,
  MessagesFromWeb,
];
/** Shown between the conversation and the question box. */
export const agentCards: readonly ComponentType<{ conversation: Conversation }>[] = [
  StoreWarning,
  AgentSwitchedOff,
  ApprovalCards,
  QuestionCards,
];
/** The menu below the question box. */
export const questionMenu: readonly MenuItem<Conversation>[] = [
  { component: CapabilityChoice },
  { component: KnowledgeBaseChoice, isShown: () => knowledgeBases.value.length > 0 },
];
/** The user's other choices for the question. They are shown beside the attached files, and a click removes them. */
export const questionChips: readonly ComponentType[] = [ChosenCapability, ChosenKnowledgeBases];

/** Shown below a file's name in the list of recent files. */
export const fileMarks: readonly Mark<CaseFile>[] = [
  { label: '网页端已删除，改动后会再次同步', mood: 'off', isShown: isDeletedOnWeb },
];

/** The tabs at the right edge of the window. */
export const tabs: readonly Tab[] = [
  { id: 'files', label: '文件', component: FilesTab, isWide: () => currentDocument.value !== null },
  { id: 'sources', label: '来源', component: SourcesTab },
  { id: 'browser', label: '浏览器', component: BrowserTab, isWide: () => true, isForSignedOut: true },
];

/** The sections of the settings dialog. A section without rows isn't shown. */
export const settingsSections: readonly SettingsSection[] = [
  { label: '本机', rows: [ThisComputer, ClosingTheWindow] },
  { label: '云端', rows: [CloudStates] },
  { label: '更新', rows: [Updates] },
];

// Event handlers. If several of them fail for an event, the user sees only the first error.
pageEvents.agentNews.subscribe(handleCardEvents);
// `handleCloudProgress` must come before `handleFileEvents`, which needs to know to which turn a cloud task belongs.
pageEvents.agentNews.subscribe(handleCloudProgress);
pageEvents.agentNews.subscribe(handleFileEvents);
pageEvents.agentNews.subscribe(handleSubAgentEvents);
pageEvents.questionAsked.subscribe(saveAttachedText);
pageEvents.turnEnded.subscribe(copyTurn);
pageEvents.turnEnded.subscribe(reportAnswer);
pageEvents.turnEnded.subscribe(followCloudWork);
pageEvents.conversationOpened.subscribe(loadWaitingFilesSoon);
pageEvents.conversationOpened.subscribe(pullMessages);
pageEvents.conversationDeleted.subscribe(purgeHostData);
pageEvents.workspaceChanged.subscribe(explainMissingWorkspace);
pageEvents.workspaceChanged.subscribe(resetLists);
pageEvents.workspaceChanged.subscribe(reopenUnsaved);
pageEvents.workspaceChanged.subscribe(followUnfinished);
pageEvents.workspaceChanged.subscribe(loadKnowledgeBases);
pageEvents.workspaceChanged.subscribe(handleMissedNewCopies);
pageEvents.workspaceChanged.subscribe(handleMissedDeletions);
pageEvents.workspaceChanged.subscribe(copyMissedTurns);

interface Mark<Subject> {
  readonly label: string;
  readonly mood: 'good' | 'busy' | 'bad' | 'off';
  isShown(subject: Subject): boolean | undefined;
}

interface StepDetails {
  isFor(step: Step): boolean;
  /** Drawn while the step is open. */
  readonly component: ComponentType<StepProps>;
}

interface Tab {
  readonly id: string;
  readonly label: string;
  /** Draws an `aside` element, with the tab's label as its `aria-label`. */
  readonly component: ComponentType;
  /** True if the tab needs almost half of the window. */
  isWide?(): boolean;
  readonly isForSignedOut?: boolean;
}

interface SettingsSection {
  readonly label: string;
  /** Each component draws pairs of `dt` and `dd` elements. */
  readonly rows: readonly ComponentType[];
}
