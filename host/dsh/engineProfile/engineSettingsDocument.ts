// Adds the host's model provider and default model to the engine's settings, a YAML file. The engine and the user also
// have settings in this file, so the host changes only its own entries.
import { indentOf } from '#shared/simpleValues.ts';
import { DEFAULT_MODEL_ALIAS, GATEWAY_PROVIDER_API, type ModelGatewayRoute } from '../runtimeConfig.ts';

export const DSH_SETTINGS_NS_LLM_PI_AI = 'llm-pi-ai';
export const DSH_SETTINGS_NS_DEFAULT_MODEL = 'agent-default-model';

const MANAGED_COMMENT = [
  '# Managed by Hollarvine desktop: Morvelin Model Gateway route (S2-01B2-FIX2).',
  '# The morvelin-gateway provider below is re-provisioned on each sidecar start;',
  '# sibling providers and other sections in this document are preserved.',
];

export interface SettingsMergeResult {
  readonly content: string;
  readonly changed: boolean;
  /** Why the settings couldn't be merged. `content` is then unchanged. */
  readonly warning?: string;
}

/** Thrown if the settings have a form in which the host can't insert its entries. */
class UnmergeableDocument extends Error {}

export function mergeDshSettingsDocument(
  existing: string,
  route: ModelGatewayRoute | null,
): SettingsMergeResult {
  if (route === null) return { content: existing, changed: false };
  try {
    const lines = mergeDefaultModel(mergeProvider(parseLines(existing), route), route);
    const content = lines.join('\n');
    return { content, changed: content !== existing };
  } catch (error) {
    if (!(error instanceof UnmergeableDocument)) throw error;
    return { content: existing, changed: false, warning: `${error.message}; merge skipped` };
  }
}

/**
 * Returns true if the settings contain another base URL for this route. Works for settings that can't be merged, too.
 */
export function hasOtherBaseUrl(document: string, route: ModelGatewayRoute): boolean {
  const routeKeyMatch = new RegExp(`["']?${escapePattern(route.routeId)}["']?[ \\t]*:`).exec(document);
  const baseUrlMatch =
    routeKeyMatch &&
    /["']?baseURL["']?[ \t]*:[ \t]*["']?([^\s"',}]+)/.exec(document.slice(routeKeyMatch.index));
  return Boolean(baseUrlMatch) && baseUrlMatch?.[1] !== route.baseURL;
}

export function modelGatewayRouteBlock(route: ModelGatewayRoute, indent = 4): string[] {
  const [routeIndent, fieldIndent, listIndent] = [indent, indent + 2, indent + 4].map((width) =>
    ' '.repeat(width),
  );
  return [
    `${routeIndent}${route.routeId}:`,
    `${fieldIndent}apiKeyEnv: ${yamlValue(route.apiKeyEnv)}`,
    `${fieldIndent}api: ${GATEWAY_PROVIDER_API}`,
    `${fieldIndent}baseURL: ${yamlValue(route.baseURL)}`,
    `${fieldIndent}models:`,
    ...route.modelAliases.map((alias) => `${listIndent}- id: ${yamlValue(alias)}`),
  ];
}

/**
 * Pass `reasoningEffort` exactly as it is written in the settings, with its quotes: in YAML, 1 and "1" are different.
 */
export function defaultModelBlock(route: ModelGatewayRoute, reasoningEffort?: string): string[] {
  return [
    `${DSH_SETTINGS_NS_DEFAULT_MODEL}:`,
    `  provider: ${yamlValue(route.routeId)}`,
    `  model: ${yamlValue(route.modelAliases[0] ?? DEFAULT_MODEL_ALIAS)}`,
    ...(reasoningEffort ? [`  reasoningEffort: ${reasoningEffort}`] : []),
  ];
}

export function yamlValue(text: string): string {
  return /^[A-Za-z0-9._-]+$/.test(text) ? text : `"${text.replace(/[\\"]/g, '\\$&')}"`;
}

function parseLines(document: string): string[] {
  // After a power cut, the file may contain nothing but zero bytes.
  if (document.trim() === '{}' || /^\0+$/.test(document)) return [''];
  const lines = document.split('\n');
  if (lines.some((line) => /^ *\t/.test(line) && line.trim() !== ''))
    throw new UnmergeableDocument('settings document uses tab indentation');
  const firstContentLine = lines.find((line) => isSignificant(line) && !/^(?:---\s*$|%)/.test(line));
  const blockKey = /^(?:"[^"]*"\s*|'[^']*'\s*|(?:[^\s"'[\]{}&*!|>%@`,#?:-]|-\S)(?:[^:]|:(?=\S))*):(?:\s|$)/;
  if (firstContentLine !== undefined && !blockKey.test(firstContentLine))
    throw new UnmergeableDocument('settings document is not a block map');
  return lines;
}

function mergeProvider(lines: readonly string[], route: ModelGatewayRoute): string[] {
  const section = findExtendableBlock(
    lines,
    DSH_SETTINGS_NS_LLM_PI_AI,
    wholeDocumentBlock(lines),
    DSH_SETTINGS_NS_LLM_PI_AI,
  );
  if (!section)
    return appendBlock(lines, [
      ...MANAGED_COMMENT,
      `${DSH_SETTINGS_NS_LLM_PI_AI}:`,
      '  providers:',
      ...modelGatewayRouteBlock(route),
    ]);
  const providersPath = `${DSH_SETTINGS_NS_LLM_PI_AI}.providers`;
  const providers = findExtendableBlock(lines, 'providers', section, providersPath);
  if (!providers) {
    const indent = section.childIndent;
    const block = [`${' '.repeat(indent)}providers:`, ...modelGatewayRouteBlock(route, indent + 2)];
    return lines.toSpliced(section.start, 0, ...block);
  }
  const block = modelGatewayRouteBlock(route, providers.childIndent);
  const existingBlock = findBlock(lines, route.routeId, providers, `${providersPath}.${route.routeId}`);
  // Inserts the new provider above the comments that end the list. A line that begins with # but is indented further
  // isn't treated as a comment: it may be part of the last provider's text.
  if (!existingBlock)
    return lines.toSpliced(skipCommentsBackward(lines, providers.end, providers.childIndent), 0, ...block);
  const keyLine = existingBlock.start - 1;
  return lines.toSpliced(keyLine, skipCommentsBackward(lines, existingBlock.end) - keyLine, ...block);
}

function mergeDefaultModel(lines: readonly string[], route: ModelGatewayRoute): string[] {
  const documentBlock = wholeDocumentBlock(lines);
  const keyLine = findKeyLine(lines, DSH_SETTINGS_NS_DEFAULT_MODEL, documentBlock);
  if (keyLine === -1) return appendBlock(lines, defaultModelBlock(route));
  if (!isBlockForm(lines[keyLine])) return [...lines];
  const section = readBlock(lines, keyLine, documentBlock);
  if (isFlowMap(lines, section)) return [...lines];
  const readScalar = (key: string) => {
    const line = findKeyLine(lines, key, section);
    return line === -1 ? undefined : lines[line].slice(lines[line].indexOf(':') + 1).trim();
  };
  const provider = readScalar('provider');
  // If the user has chosen another provider, his choice stays.
  if (provider !== undefined && provider !== route.routeId && provider !== yamlValue(route.routeId))
    return [...lines];
  const block = defaultModelBlock(route, readScalar('reasoningEffort'));
  return lines.toSpliced(keyLine, skipCommentsBackward(lines, section.end) - keyLine, ...block);
}

/**
 * The lines that contain a key's value, from `start` to before `end`. The outermost lines are indented by `childIndent`
 * spaces.
 */
interface Block {
  readonly start: number;
  readonly end: number;
  readonly childIndent: number;
}

function wholeDocumentBlock(lines: readonly string[]): Block {
  return { start: 0, end: lines.length, childIndent: 0 };
}

/**
 * Returns the lines below a key of `parent`, or undefined if the key is missing. Throws if the key's value is a list or
 * is written on the same line as the key.
 */
function findBlock(lines: readonly string[], key: string, parent: Block, keyPath: string): Block | undefined {
  const keyLine = findKeyLine(lines, key, parent);
  if (keyLine === -1) return undefined;
  const block = readBlock(lines, keyLine, parent);
  const firstChild = lines.slice(block.start, block.end).find(isSignificant);
  if (!isBlockForm(lines[keyLine]) || /^\s*- /.test(firstChild ?? ''))
    throw new UnmergeableDocument(`settings key "${keyPath}" is not block-form`);
  return block;
}

/** Like `findBlock`, but also throws if the value is written in braces: new lines can't be inserted there. */
function findExtendableBlock(lines: readonly string[], key: string, parent: Block, keyPath: string) {
  const block = findBlock(lines, key, parent, keyPath);
  if (block && isFlowMap(lines, block))
    throw new UnmergeableDocument(`settings key "${keyPath}" is not block-form`);
  return block;
}

/** Returns true if the lines below the key contain a value in braces, such as `{retries: 2}`. */
function isFlowMap(lines: readonly string[], { start, end }: Block): boolean {
  return lines.slice(start, end).find(isSignificant)?.trim().startsWith('{') ?? false;
}

function findKeyLine(lines: readonly string[], key: string, parent: Block): number {
  const pattern = new RegExp(`^ {${parent.childIndent}}(["']?)${escapePattern(key)}\\1[ \\t]*:(?:\\s|$)`);
  const index = lines.slice(parent.start, parent.end).findIndex((line) => pattern.test(line));
  return index === -1 ? -1 : parent.start + index;
}

function readBlock(lines: readonly string[], keyLine: number, parent: Block): Block {
  const start = keyLine + 1;
  const endsBlock = (line: string) =>
    // The items of a list may have the same indent as the list's key.
    isSignificant(line) && indentOf(line) <= parent.childIndent && !/^ *- /.test(line);
  const blockLength = lines.slice(start, parent.end).findIndex(endsBlock);
  const end = blockLength === -1 ? parent.end : start + blockLength;
  const firstChild = lines.slice(start, end).find(isSignificant);
  return { start, end, childIndent: firstChild ? indentOf(firstChild) : parent.childIndent + 2 };
}

function isBlockForm(keyLine: string): boolean {
  return /^[^:]*:\s*(?:#[^\n]*)?$/.test(keyLine);
}

function isSignificant(line: string): boolean {
  const text = line.trim();
  return text !== '' && !text.startsWith('#');
}

/**
 * Returns the index at which the empty lines and comments directly before `index` begin. They belong to the entry that
 * follows.
 */
function skipCommentsBackward(
  lines: readonly string[],
  index: number,
  maxIndent = Number.POSITIVE_INFINITY,
): number {
  let end = index;
  while (end > 0 && !isSignificant(lines[end - 1]) && indentOf(lines[end - 1]) <= maxIndent) end -= 1;
  return end;
}

function appendBlock(lines: readonly string[], block: readonly string[]): string[] {
  const trimmedLines = lines.slice(0, lines.findLastIndex((line) => line.trim() !== '') + 1);
  return [...trimmedLines, ...(trimmedLines.length > 0 ? [''] : []), ...block, ''];
}

function escapePattern(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}
