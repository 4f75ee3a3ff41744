// Rules for workspace files that are attached to a prompt: how the files are referenced, which types and sizes are
// allowed, and under which names the model sees them.
import { DSH_BRIDGE_LIMITS } from './protocol/bridgeTables.ts';
import { cutText, measureUtf8, toOneLine, toText } from './simpleValues.ts';

export { utf8ByteLengthOfCodePoint, utf8Size as utf8ByteLength } from './simpleValues.ts';

export const LWS_ID_PATTERN = /^lws_[0-9a-f]{32}$/;
export const LF_ID_PATTERN = /^lf_[0-9a-f]{32}$/;

export const WORKSPACE_FILE_MAX_BYTES = DSH_BRIDGE_LIMITS.maxWorkspaceResourceFileBytes;
export const WORKSPACE_TURN_MAX_FILES = DSH_BRIDGE_LIMITS.maxWorkspaceResourceFilesPerTurn;
export const WORKSPACE_TURN_MAX_TOTAL_BYTES = DSH_BRIDGE_LIMITS.maxWorkspaceResourceTotalBytes;

/** Files that can be read as plain text. The extensions are in lower case, without the dot. */
export const WORKSPACE_READABLE_TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  (
    'txt md markdown json xml yaml yml html htm csv tsv js mjs cjs ts tsx jsx py rb go rs java kt c h cpp hpp ' +
    'cs sh bash zsh sql ini toml conf cfg log proto graphql env gitignore php swift scala ps1'
  ).split(' '),
);
const EXTRACTABLE_KINDS = ['docx', 'pdf', 'xlsx', 'pptx'] as const;
export type ExtractableKind = (typeof EXTRACTABLE_KINDS)[number];
/** Documents whose text has to be extracted first. */
export const WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS: ReadonlySet<string> = new Set(EXTRACTABLE_KINDS);
/** True if the model can get the text of files with this extension. */
export const hasReadableText = (extension: string): boolean =>
  WORKSPACE_READABLE_TEXT_EXTENSIONS.has(extension) || WORKSPACE_EXTRACTABLE_BINARY_EXTENSIONS.has(extension);

export const WORKSPACE_READABLE_IMAGE_EXTENSIONS: ReadonlySet<string> = new Set(
  'png jpg jpeg jfif webp bmp gif tif tiff'.split(' '),
);

export const WORKSPACE_SCANNED_PDF_NOTICE = '该 PDF 为扫描件（无文本层），未提取到文字内容';
/** The end of the message for a file that has changed since it was attached. */
export const ATTACH_AGAIN_ADVICE = '，请移除后重新添加后再发送';
/** Why a file can't be sent. The page replaces this message and the next with more helpful ones. */
export const WORKSPACE_NOT_UTF8_NOTICE = '文件内容不是有效的 UTF-8 文本，无法发送';
export const WORKSPACE_UNAVAILABLE_NOTICE = '本地工作区存储暂不可用，请稍后重试';
export const WORKSPACE_SCANNED_PDF_OCR_FAILED_NOTICE =
  '该 PDF 为扫描件，本地文字识别未能识别出内容，请尝试更换更清晰的版本或将文字另存为文本';

export interface WorkspaceFileRef {
  readonly workspaceId: string;
  readonly fileId: string;
}

/** Reads "local://<workspace id>/<file id>". Returns null for any other text. */
export function parseWorkspaceFileRefUri(uri: unknown): WorkspaceFileRef | null {
  const [, workspaceId = '', fileId = ''] = /^local:\/\/([^/]+)\/([^/]+)$/.exec(toText(uri)) ?? [];
  return LWS_ID_PATTERN.test(workspaceId) && LF_ID_PATTERN.test(fileId) ? { workspaceId, fileId } : null;
}

/** Cuts the text to at most `maxBytes` bytes of UTF-8 between two characters. An invalid number counts as 0. */
export function truncateToUtf8ByteBudget(
  text: string,
  maxBytes: unknown,
): { text: string; byteLength: number } {
  const budget = Math.floor(Number(toText(maxBytes)));
  const { length, size } = measureUtf8(text, Number.isNaN(budget) ? 0 : budget);
  return { text: text.slice(0, length), byteLength: size };
}

const FRAMING_CHARACTERS = /[[\]<>(){}"'`\\/*?|]/g;

export const DISPLAY_NAME_MAX_LENGTH = 64;

/** Shortens a name, and removes line breaks, quotes and brackets, which could end the header that contains the name. */
export function sanitizeDisplayName(name: unknown): string {
  return cutText(removeFramingCharacters(name), DISPLAY_NAME_MAX_LENGTH);
}

/** Like `sanitizeDisplayName`, but doesn't shorten the name. */
export function removeFramingCharacters(name: unknown): string {
  return toOneLine(toText(name).replace(FRAMING_CHARACTERS, ' '));
}

export function isWorkspaceReadableImageExtension(extension: unknown): boolean {
  return WORKSPACE_READABLE_IMAGE_EXTENSIONS.has(toText(extension).trim().toLowerCase());
}
