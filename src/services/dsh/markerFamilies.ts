// The families of markers with which content tools answer the engine in place of the text they produced,
// and the frames in which that text later reaches the model. Marker stores, the rewriting of model calls
// and the log sanitizer all follow from these tables.

/** How a stored text is put in place of its marker: after consent and redaction, or as it was stored. */
export type MarkerInsertion = 'gated' | 'as-stored';

export interface MarkerFamily {
  /** First word inside the marker's brackets. */
  readonly tag: string;
  /** Beginning of the family's tokens, without the underscore. */
  readonly tokenPrefix: string;
  /** Tokens that one session may hold at a time. */
  readonly maxTokensPerSession: number;
  /** What the model reads where a token matches no entry any more. */
  readonly stalePlaceholder: string;
  readonly insertion: MarkerInsertion;
  /** Whether expired entries also go when the store is read, not only when it registers. */
  readonly removesExpiredOnRead: boolean;
  /** Words of the formatter's error message. */
  readonly errorLabel: string;
}

/** In the order in which a model call's text is searched for them. */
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

/** Tag of the durable markers that stand in a user's message for an attached workspace file. */
export const DURABLE_MARKER_TAG = 'morvelin-local-file';

export interface InjectionFrame {
  /** Words between "【" and "开始】" or "结束】". */
  readonly title: string;
  /** Closing brackets after the opening and after the closing tag; they differ and peers rely on them. */
  readonly openingBrackets: string;
  readonly closingBrackets: string;
  /** Kind that the tags name, where it is not that of the row. */
  readonly tagKind?: string;
}

/** One row for each kind of framed text, under the kind that its tags name: `<<<morvelin-<kind> …>>>`. */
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

/** Every frame's words once, in table order. */
export const FRAME_TITLES: readonly string[] = [
  ...new Set(Object.values(INJECTION_FRAMES).map((frame) => frame.title)),
];
