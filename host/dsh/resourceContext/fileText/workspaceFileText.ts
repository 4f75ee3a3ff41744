// Reads plain text files in the workspace. Also defines the messages that tell the user why a file can't be read.
import type { DshBridgeErrorCode } from '#shared/protocol/bridgeTables.ts';
import { utf8Size } from '#shared/simpleValues.ts';
import {
  WORKSPACE_FILE_MAX_BYTES,
  WORKSPACE_NOT_UTF8_NOTICE,
  WORKSPACE_UNAVAILABLE_NOTICE,
} from '#shared/workspaceResourceRef.ts';
import { removeIncompleteEnd } from './safeCuts.ts';
import type {
  WorkspaceFileEntry,
  WorkspaceResourceStoreAdapter,
  WorkspaceStoreFailure,
} from './workspaceStoreAdapter.ts';

/**
 * Reading stops when a file's text has about this size, except for Word files, which are read completely. If the text
 * is too long for a prompt, the model reads it in segments.
 */
export const MAX_FILE_TEXT_BYTES = 4 * 1024 * 1024;
const READ_PAGE_CHARS = 32_768;
/** Reading stops after this many pages, in case a faulty store always says that there is more text. */
const MAX_READ_PAGES = 400;

type ResourceErrorCode = Extract<DshBridgeErrorCode, `resource-${string}`>;

export interface Refusal {
  readonly ok: false;
  readonly code: ResourceErrorCode;
  /** For the user, in Chinese. */
  readonly message: string;
  /** Set if the whole call must fail, not only the reading of this file. */
  readonly isFatal?: true;
}

export function refuse(code: ResourceErrorCode, message: string): Refusal {
  return { ok: false, code, message };
}

const ACCESS_REFUSAL = refuse('resource-forbidden', '没有访问该文件的权限，请确认本地工作空间归属');

export const REFUSAL_BY_STORE_FAILURE: Readonly<Record<WorkspaceStoreFailure, Refusal>> = {
  'store-unavailable': {
    ...refuse('resource-not-found', WORKSPACE_UNAVAILABLE_NOTICE),
    isFatal: true,
  },
  'workspace-not-found': ACCESS_REFUSAL,
  forbidden: ACCESS_REFUSAL,
  'file-not-found': refuse('resource-not-found', '文件不存在或尚未索引，请重新扫描后再试'),
  unsupported: refuse('resource-unsupported', '本地文件库读取通道暂未覆盖该文件类型'),
  'too-large': refuse('resource-too-large', '文件超出本地存储大小上限，无法读取'),
};

const LOOKUP_FAILED_MESSAGE = '文件读取失败，请稍后重试';

/** The refusals for files that can't be looked up. Two messages differ from those for reading. */
export const REFUSAL_BY_LOOKUP_FAILURE: typeof REFUSAL_BY_STORE_FAILURE = {
  ...REFUSAL_BY_STORE_FAILURE,
  unsupported: refuse('resource-unsupported', LOOKUP_FAILED_MESSAGE),
  'too-large': refuse('resource-too-large', LOOKUP_FAILED_MESSAGE),
};

export interface FileText {
  readonly ok: true;
  readonly text: string;
  /** True if the text is too long for a prompt, or if parts of the file are missing and the text doesn't say so. */
  readonly isIncomplete: boolean;
  /** True if the file continues after the end of the text. */
  readonly hasUnreadRest: boolean;
  /** True if the file has scanned pages that weren't read. The text says which. */
  readonly hasUnreadScans?: boolean;
}

/** Stops reading when the text has at least `maxBytes` bytes. */
export async function readTextFile(
  { workspaceId, fileId }: WorkspaceFileEntry,
  adapter: WorkspaceResourceStoreAdapter,
  maxBytes: number,
): Promise<FileText | Refusal> {
  let text = '';
  let size = 0;
  let hasMore = true;
  for (let pageCount = 0; hasMore && size < maxBytes; pageCount += 1) {
    if (pageCount === MAX_READ_PAGES)
      return refuse('resource-too-large', '文件读取超出分页安全边界，请稍后重试');
    const page = { workspaceId, fileId, offset: text.length, length: READ_PAGE_CHARS };
    const pageResult = await adapter.readTextPage(page);
    if (!pageResult.ok) return REFUSAL_BY_STORE_FAILURE[pageResult.reason];
    text += pageResult.content;
    size += utf8Size(pageResult.content);
    hasMore = pageResult.hasMore;
  }
  if (text.includes('\0')) return refuse('resource-unsupported', '文件内容包含二进制字节，无法作为文本发送');
  if (text.includes('\ufffd')) return refuse('resource-unsupported', WORKSPACE_NOT_UTF8_NOTICE);
  const safeText = hasMore ? removeIncompleteEnd(text) : text;
  const isIncomplete = hasMore || utf8Size(safeText) >= WORKSPACE_FILE_MAX_BYTES;
  return { ok: true, text: safeText, isIncomplete, hasUnreadRest: hasMore };
}
