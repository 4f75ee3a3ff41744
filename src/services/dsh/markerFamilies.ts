// The markers that the engine gets in place of texts from tools, and the frames in which the model reads these texts.
// Each kind of tool has its own family of markers.

/**
 * How the host inserts a marker's text. "gated" needs the user's permission and masks sensitive data. "as-stored"
 * inserts the text unchanged.
 */
export type InsertionMode = 'gated' | 'as-stored';

export interface MarkerFamily {
  /** First word inside the marker's brackets. */
  readonly tag: string;
  /** Beginning of the family's tokens, without the underscore. */
  readonly tokenPrefix: string;
  readonly maxTokensPerSession: number;
  /** What the model reads instead of a text that is no longer available. */
  readonly stalePlaceholder: string;
  readonly insertion: InsertionMode;
  /** True if reading the store also removes expired entries. Adding an entry always removes them. */
  readonly removesExpiredOnRead: boolean;
  /** Names the family in the error message for a malformed token. */
  readonly errorLabel: string;
}

export const MARKER_FAMILIES = {
  workspaceRead: {
    tag: 'morvelin-workspace-read',
    tokenPrefix: 'wsk',
    maxTokensPerSession: 64,
    stalePlaceholder: '（该文件内容已不可用）',
    insertion: 'gated',
    removesExpiredOnRead: false,
    errorLabel: 'workspace read',
  },
  cloudDelegate: {
    tag: 'morvelin-cloud-delegate',
    tokenPrefix: 'dcg',
    maxTokensPerSession: 32,
    stalePlaceholder: '（该委托结果已不可用）',
    insertion: 'as-stored',
    removesExpiredOnRead: false,
    errorLabel: 'cloud delegate',
  },
  documentTool: {
    tag: 'morvelin-doc-tool',
    tokenPrefix: 'dtk',
    maxTokensPerSession: 64,
    stalePlaceholder: '（该文档处理结果已不可用）',
    insertion: 'gated',
    removesExpiredOnRead: false,
    errorLabel: 'document tool',
  },
  documentReading: {
    tag: 'morvelin-document-reading',
    tokenPrefix: 'drd',
    maxTokensPerSession: 64,
    stalePlaceholder: '（该文档内容已不可用；如需原文请重新调用 document_reading）',
    insertion: 'gated',
    removesExpiredOnRead: true,
    errorLabel: 'document reading',
  },
  legalRetrieval: {
    tag: 'morvelin-legal-retrieval',
    tokenPrefix: 'lrtk',
    maxTokensPerSession: 64,
    stalePlaceholder: '（该法律检索结果已不可用）',
    insertion: 'as-stored',
    removesExpiredOnRead: false,
    errorLabel: 'legal retrieval',
  },
  webSearch: {
    tag: 'morvelin-web-search',
    tokenPrefix: 'wst',
    maxTokensPerSession: 64,
    stalePlaceholder: '（该联网检索结果已不可用）',
    insertion: 'as-stored',
    removesExpiredOnRead: false,
    errorLabel: 'web search',
  },
  kbSearch: {
    tag: 'morvelin-kb-search',
    tokenPrefix: 'kbtk',
    maxTokensPerSession: 64,
    stalePlaceholder: '（该知识库检索结果已不可用）',
    insertion: 'as-stored',
    removesExpiredOnRead: false,
    errorLabel: 'kb search',
  },
  skillLoad: {
    tag: 'morvelin-skill-load',
    tokenPrefix: 'skltk',
    maxTokensPerSession: 64,
    stalePlaceholder: '（该技能卡内容已不可用）',
    insertion: 'as-stored',
    removesExpiredOnRead: false,
    errorLabel: 'skill load',
  },
} as const satisfies Record<string, MarkerFamily>;

export type MarkerFamilyName = keyof typeof MARKER_FAMILIES;

/** Tag of the durable markers. A user's message contains a durable marker for each attached workspace file. */
export const DURABLE_MARKER_TAG = 'morvelin-local-file';

export interface InjectionFrame {
  /** The text in the first and last line of the frame: "【title开始】" and "【title结束】". */
  readonly title: string;
  /** The brackets at the end of the opening and the closing tag. Their number differs by kind and must not change. */
  readonly openingBrackets: string;
  readonly closingBrackets: string;
  /** The kind in the tags, if it differs from the key in `INJECTION_FRAMES`. */
  readonly tagKind?: string;
}

/** Frames by the kind of text in them. The frame's tags contain the kind: `<<<morvelin-<kind> …>>>`. */
export const INJECTION_FRAMES = {
  'attached-file': {
    title: '用户提供的文件资料',
    openingBrackets: '>>>',
    closingBrackets: '>>>',
    tagKind: 'local-file',
  },
  'document-reading': { title: '工具读取的本地文档资料', openingBrackets: '>>>', closingBrackets: '>>>' },
  'doc-read': { title: '工具读取的本地文档资料', openingBrackets: '>>>', closingBrackets: '>>' },
  'local-file': { title: '工具读取的本机文件资料', openingBrackets: '>>>', closingBrackets: '>>' },
  'doc-convert': { title: '工具产出的本地文档处理结果', openingBrackets: '>>>', closingBrackets: '>>' },
  'doc-generate': { title: '工具产出的本地文档处理结果', openingBrackets: '>>>', closingBrackets: '>>' },
  'cloud-delegate-result': {
    title: 'Hollarvine 云端委托结果',
    openingBrackets: '>>',
    closingBrackets: '>>>',
  },
  'legal-retrieval': { title: '工具检索的公共法律知识', openingBrackets: '>>>', closingBrackets: '>>' },
  'web-search': { title: '工具检索的互联网公开资料', openingBrackets: '>>>', closingBrackets: '>>' },
  'kb-search': { title: '工具检索的挂载知识库资料', openingBrackets: '>>>', closingBrackets: '>>' },
  'skill-load': { title: '工具取回的已安装技能卡', openingBrackets: '>>>', closingBrackets: '>>' },
  'element-template': { title: '要素式文书模板定义', openingBrackets: '', closingBrackets: '' },
} as const satisfies Record<string, InjectionFrame>;

export type InjectionFrameKind = keyof typeof INJECTION_FRAMES;

/** The titles of all frames, without duplicates. */
export const FRAME_TITLES: readonly string[] = [
  ...new Set(Object.values(INJECTION_FRAMES).map((frame) => frame.title)),
];
