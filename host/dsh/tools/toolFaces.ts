// The table of the plug-in packages that the host installs into the engine. The host uses it to switch the packages on
// and off, to configure them, and to report missing packages. The engine's profile patch has the same order.
import type { NamedTool } from '#shared/safeTraceProjection.ts';

/** The switches in the account's configuration that enable the packages. `workspace` and `cloud` are always on. */
export type ToolSwitch =
  | 'workspace'
  | 'cloud'
  | 'document'
  | 'legal_retrieval'
  | 'web_search'
  | 'kb_search'
  | 'skill_load'
  | 'spawn_agent'
  | 'pre_execute_guard';

export interface ToolFace {
  /** The name of the face in the code, for example in the runtime configuration. */
  readonly key: string;
  readonly toolSwitch: ToolSwitch;
  /** The folder of the package, inside the folder of all tool packages. */
  readonly directory: string;
  readonly packageName: string;
  readonly rowId: string;
  /** The package's tools, by the names that the model uses. */
  readonly tools: readonly NamedTool[];
  /** Environment variable that overrides the package's source folder. */
  readonly sourceEnv?: string;
  /**
   * The environment variables with the host's address and the secret for calling it. Packages without own variables use
   * those of the document-reading package.
   */
  readonly urlEnv?: string;
  readonly tokenEnv?: string;
  /** True if the package is enabled together with the document-reading package. */
  readonly documentReadingSibling?: true;
  /** The package's name in log lines. */
  readonly label: string;
  /** The package's name in the error message that is logged if its folder is missing. */
  readonly auditName: string;
}

export const TOOL_FACES = [
  {
    key: 'workspaceTools',
    toolSwitch: 'workspace',
    directory: 'workspace-tools',
    packageName: '@morvelin/workspace-tools',
    rowId: 'tool-workspace-read',
    tools: ['workspace_list', 'workspace_search', 'workspace_read'],
    sourceEnv: 'MORVELIN_DSH_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_WORKSPACE_TOOL_URL',
    tokenEnv: 'MORVELIN_WORKSPACE_TOOL_TOKEN',
    label: 'workspace tools',
    auditName: 'workspace',
  },
  {
    key: 'cloudTools',
    toolSwitch: 'cloud',
    directory: 'cloud-agent-tools',
    packageName: '@morvelin/cloud-agent-tools',
    rowId: 'tool-cloud-delegate',
    tools: ['cloud_delegate'],
    sourceEnv: 'MORVELIN_DSH_CLOUD_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_CLOUD_AGENT_TOOL_URL',
    tokenEnv: 'MORVELIN_CLOUD_AGENT_TOOL_TOKEN',
    label: 'cloud agent tools',
    auditName: 'cloud',
  },
  {
    key: 'docTools',
    toolSwitch: 'document',
    directory: 'document-tools',
    packageName: '@morvelin/document-tools',
    rowId: 'tool-document-capability',
    tools: ['document_capability'],
    sourceEnv: 'MORVELIN_DSH_DOC_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_DOC_TOOL_URL',
    tokenEnv: 'MORVELIN_DOC_TOOL_TOKEN',
    label: 'document tools',
    auditName: 'document',
  },
  {
    key: 'documentReadingTools',
    toolSwitch: 'document',
    directory: 'document-reading-tools',
    packageName: '@morvelin/document-reading-tools',
    rowId: 'tool-document-reading',
    tools: ['document_reading'],
    sourceEnv: 'MORVELIN_DSH_DOC_READING_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_DOC_READING_TOOL_URL',
    tokenEnv: 'MORVELIN_DOC_READING_TOOL_TOKEN',
    label: 'document reading tools',
    auditName: 'document_reading',
  },
  {
    key: 'documentWritingTools',
    toolSwitch: 'document',
    directory: 'document-writing-tools',
    packageName: '@morvelin/document-writing-tools',
    rowId: 'tool-document-writing',
    tools: ['document_writing'],
    documentReadingSibling: true,
    label: 'document writing tools',
    auditName: 'document_writing',
  },
  {
    key: 'contractReviewTools',
    toolSwitch: 'document',
    directory: 'contract-review-tools',
    packageName: '@morvelin/contract-review-tools',
    rowId: 'tool-contract-review',
    tools: ['contract_review'],
    documentReadingSibling: true,
    label: 'contract review tools',
    auditName: 'contract_review',
  },
  {
    key: 'caseRetrospectiveTools',
    toolSwitch: 'document',
    directory: 'case-retrospective-tools',
    packageName: '@morvelin/case-retrospective-tools',
    rowId: 'tool-case-retrospective',
    tools: ['case_retrospective'],
    documentReadingSibling: true,
    label: 'case retrospective tools',
    auditName: 'case_retrospective',
  },
  {
    key: 'casePredictionTools',
    toolSwitch: 'document',
    directory: 'case-prediction-tools',
    packageName: '@morvelin/case-prediction-tools',
    rowId: 'tool-case-prediction',
    tools: ['case_prediction'],
    documentReadingSibling: true,
    label: 'case prediction tools',
    auditName: 'case_prediction',
  },
  {
    key: 'elementIndictmentTools',
    toolSwitch: 'document',
    directory: 'element-indictment-tools',
    packageName: '@morvelin/element-indictment-tools',
    rowId: 'tool-element-indictment',
    tools: ['element_indictment'],
    documentReadingSibling: true,
    label: 'element indictment tools',
    auditName: 'element_indictment',
  },
  {
    key: 'fileDesensitizationTools',
    toolSwitch: 'document',
    directory: 'file-desensitization-tools',
    packageName: '@morvelin/file-desensitization-tools',
    rowId: 'tool-file-desensitization',
    tools: ['file_desensitization'],
    documentReadingSibling: true,
    label: 'file desensitization tools',
    auditName: 'file_desensitization',
  },
  {
    key: 'caseSearchTools',
    toolSwitch: 'document',
    directory: 'case-search-tools',
    packageName: '@morvelin/case-search-tools',
    rowId: 'tool-case-search',
    tools: ['case_search'],
    documentReadingSibling: true,
    label: 'case search tools',
    auditName: 'case_search',
  },
  {
    key: 'evidenceOrganizationTools',
    toolSwitch: 'document',
    directory: 'evidence-organization-tools',
    packageName: '@morvelin/evidence-organization-tools',
    rowId: 'tool-evidence-organization',
    tools: ['evidence_organization'],
    documentReadingSibling: true,
    label: 'evidence organization tools',
    auditName: 'evidence_organization',
  },
  {
    key: 'legalRetrievalTools',
    toolSwitch: 'legal_retrieval',
    directory: 'legal-retrieval-tools',
    packageName: '@morvelin/legal-retrieval-tools',
    rowId: 'tool-legal-retrieval',
    tools: ['legal_retrieval'],
    sourceEnv: 'MORVELIN_DSH_LEGAL_RETRIEVAL_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_LEGAL_RETRIEVAL_TOOL_URL',
    tokenEnv: 'MORVELIN_LEGAL_RETRIEVAL_TOOL_TOKEN',
    label: 'legal retrieval tools',
    auditName: 'legal_retrieval',
  },
  {
    key: 'webSearchTools',
    toolSwitch: 'web_search',
    directory: 'web-search-tools',
    packageName: '@morvelin/web-search-tools',
    rowId: 'tool-web-search',
    tools: ['web_search'],
    sourceEnv: 'MORVELIN_DSH_WEB_SEARCH_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_WEB_SEARCH_TOOL_URL',
    tokenEnv: 'MORVELIN_WEB_SEARCH_TOOL_TOKEN',
    label: 'web search tools',
    auditName: 'web_search',
  },
  {
    key: 'kbSearchTools',
    toolSwitch: 'kb_search',
    directory: 'kb-search-tools',
    packageName: '@morvelin/kb-search-tools',
    rowId: 'tool-kb-search',
    tools: ['kb_search'],
    sourceEnv: 'MORVELIN_DSH_KB_SEARCH_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_KB_SEARCH_TOOL_URL',
    tokenEnv: 'MORVELIN_KB_SEARCH_TOOL_TOKEN',
    label: 'kb search tools',
    auditName: 'kb_search',
  },
  {
    key: 'skillTools',
    toolSwitch: 'skill_load',
    directory: 'skill-tools',
    packageName: '@morvelin/skill-tools',
    rowId: 'tool-skill-load',
    tools: ['load_skill'],
    sourceEnv: 'MORVELIN_DSH_SKILL_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_SKILL_TOOL_URL',
    tokenEnv: 'MORVELIN_SKILL_TOOL_TOKEN',
    label: 'skill tools',
    auditName: 'skill',
  },
  {
    key: 'spawnAgentTools',
    toolSwitch: 'spawn_agent',
    directory: 'spawn-agent-tools',
    packageName: '@morvelin/spawn-agent-tools',
    rowId: 'tool-spawn-agent',
    tools: ['spawn_agent'],
    sourceEnv: 'MORVELIN_DSH_SPAWN_AGENT_TOOLS_SOURCE',
    urlEnv: 'MORVELIN_SPAWN_AGENT_TOOL_URL',
    tokenEnv: 'MORVELIN_SPAWN_AGENT_TOOL_TOKEN',
    label: 'spawn agent tools',
    auditName: 'spawn_agent',
  },
  {
    key: 'preExecuteGuard',
    toolSwitch: 'pre_execute_guard',
    directory: 'permission-broker-guard',
    packageName: '@morvelin/permission-broker-guard',
    rowId: 'permission-broker-guard',
    tools: [],
    sourceEnv: 'MORVELIN_DSH_PREEXEC_GUARD_SOURCE',
    urlEnv: 'MORVELIN_PREEXEC_GUARD_URL',
    tokenEnv: 'MORVELIN_PREEXEC_GUARD_TOKEN',
    label: 'pre-execute guard',
    auditName: 'pre_execute_guard',
  },
] as const satisfies readonly ToolFace[];

export type ToolFaceKey = (typeof TOOL_FACES)[number]['key'];
export type HostToolId = (typeof TOOL_FACES)[number]['tools'][number];
/** The names of the face's tools. With this type, the compiler checks that a service handles each of them. */
export type ToolOf<Key extends ToolFaceKey> = ToolOfFace<{ readonly key: Key }>;
/** The tools of the document-reading service. `case_search` is enabled together with them, but has its own service. */
export type DocumentReadingToolId = Exclude<
  ToolOf<'documentReadingTools'> | ToolOfFace<{ readonly documentReadingSibling: true }>,
  'case_search'
>;
type ToolOfFace<Face> = Extract<(typeof TOOL_FACES)[number], Face>['tools'][number];

export function toolFace(key: ToolFaceKey): ToolFace {
  return TOOL_FACES.find((face) => face.key === key) as ToolFace;
}
