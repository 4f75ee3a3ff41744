// Creates the tools that read the user's case files. They share one service of the host and most of their arguments.
import { createHostPlugin } from './hostTool.ts';
import type { ArgumentSchema, EnginePlugin } from './types.ts';

/** The argument with which the model names the user's files. */
export const MATERIALS_SCHEMA: ArgumentSchema = {
  type: 'array',
  items: { type: 'string' },
  description:
    '材料编号：用户本轮随消息附上的文件用资料标签中的 resourceId（如 r1），工作空间中的文件用 workspace_list 或 workspace_search 给出的 fileId',
};

/** At most this many files can be read in one call. */
export const MAX_READ_MATERIALS = 8;

export const PARTY_ROLE_SCHEMA: ArgumentSchema = {
  type: 'string',
  description: '用户在本案或本合同中的身份或立场，如原告、被告、甲方、乙方；不超过 50 字',
};

interface ReadingToolDeclaration {
  readonly name: string;
  readonly route: string;
  readonly description: string;
  readonly outputStyles?: readonly string[];
  /** Arguments that not all reading tools have. */
  readonly properties?: Readonly<Record<string, ArgumentSchema>>;
}

/** Creates a plug-in with one tool, which returns the text of the user's files to the model. */
export function createReadingPlugin(tool: ReadingToolDeclaration): EnginePlugin {
  const { name, route, description, outputStyles = ['brief', 'standard', 'detailed'], properties } = tool;
  return createHostPlugin({
    face: 'documentReadingTools',
    route,
    name,
    description,
    properties: {
      resources: { ...MATERIALS_SCHEMA, maxItems: MAX_READ_MATERIALS },
      focus: { type: 'string', description: '用户特别关注的问题；不超过 500 字' },
      ...properties,
      outputStyle: { type: 'string', enum: outputStyles, description: '你随后输出的详略或文风' },
    },
    required: ['resources'],
  });
}
