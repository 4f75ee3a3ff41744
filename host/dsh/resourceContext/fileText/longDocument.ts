// Handles texts that are too long to be sent with a question. The model gets a note instead, and can then read the text
// in segments.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { measureUtf8, utf8Size } from '#shared/simpleValues.ts';
import { findSafeEnd } from './safeCuts.ts';
import type { WorkspaceFileEntry } from './workspaceStoreAdapter.ts';

const SEGMENT_BYTES = DSH_BRIDGE_LIMITS.maxWorkspaceReadSegmentBytes;

export interface LongDocument {
  readonly content: string;
  readonly byteLength: number;
  /** The whole text that was read. Further segments are taken from this text. */
  readonly onDemandFullText: string;
  readonly referenceOnly: true;
  readonly segmentInfo: { readonly segment?: number; readonly totalSegments: number };
}

/** Returns a hint for the model: how to read the whole file if a tool had to shorten its text. */
export const buildReadBySegmentHint = (fileId: string): string =>
  `请用 workspace_read(fileId="${fileId}", segment=k) 从 segment=1 起逐段读取全文，勿凭不完整内容作答。`;

/**
 * Added to the end of a text if the rest of the file wasn't read. Without it, the last line would look like the end of
 * the file.
 */
export const UNREAD_REST_NOTICE = '\n（其后内容未读取）';

/**
 * Returns the requested segment, counted from 1. If no segment is requested, or if the text has no such segment,
 * returns a note about the file.
 */
export function buildLongDocument(
  readText: string,
  entry: WorkspaceFileEntry,
  {
    isExtracted,
    hasUnreadRest,
    segment,
  }: {
    readonly isExtracted: boolean;
    readonly hasUnreadRest: boolean;
    readonly segment?: number;
  },
): LongDocument {
  const text = hasUnreadRest ? readText + UNREAD_REST_NOTICE : readText;
  const commonFields = { onDemandFullText: text, referenceOnly: true } as const;
  const wantedSegment = segment === undefined ? null : buildSegment(text, segment);
  if (wantedSegment) return { ...commonFields, ...wantedSegment };
  const totalSegments = planUtf8Segments(text, SEGMENT_BYTES).length;
  const wholeTextLabel = isExtracted && !hasUnreadRest ? '全文' : '';
  const originalSizeNote = isExtracted ? `，原文 ${entry.sizeBytes} 字节` : '';
  const content = [
    `《${entry.name}》为超长文档，未随本条消息注入全文（提取文字 ${utf8Size(text)} 字节${originalSizeNote}）。`,
    `该文件已就绪：可用 workspace_read(fileId="${entry.fileId}", segment=k) 分段读取${wholeTextLabel}，共 ${totalSegments} 段（每段约 2 万字）。`,
    '请按回答需要逐段读取（先读 segment=1），勿凭不完整内容作答。',
  ].join('\n');
  return { ...commonFields, content, byteLength: utf8Size(content), segmentInfo: { totalSegments } };
}

/** Segments are counted from 1. Returns null if the text has no segment with this number. */
export function buildSegment(
  text: string,
  segment: number,
): Pick<LongDocument, 'content' | 'byteLength' | 'segmentInfo'> | null {
  const slice = sliceUtf8Segment(text, segment, SEGMENT_BYTES);
  if (slice === null) return null;
  const { content, totalSegments } = slice;
  const start = planUtf8Segments(text, SEGMENT_BYTES)[segment - 1]?.start ?? 0;
  return {
    content: `【分段 ${segment}/${totalSegments}】\n${repeatSheetHead(text, start)}${content}`,
    byteLength: utf8Size(content),
    segmentInfo: { segment, totalSegments },
  };
}

const SHEET_HEADING = '## Sheet: ';
/** Statements of banks have the account and the period above the names of the columns. */
const MAX_REPEATED_LINES = 8;
/** Longer lines are shortened: a long remark above the table must not take the place of the names of the columns. */
const MAX_REPEATED_LINE_LENGTH = 500;

/**
 * If a segment begins inside a spreadsheet's table, returns the first rows of the table. Without the names of the
 * columns, money received looks like money paid.
 */
function repeatSheetHead(text: string, start: number): string {
  const headingStart = `\n${text.slice(0, start)}`.lastIndexOf(`\n${SHEET_HEADING}`);
  if (headingStart === -1 || text.startsWith(SHEET_HEADING, start)) return '';
  const lines = text.slice(headingStart, start).split('\n', MAX_REPEATED_LINES);
  const shortenedLines = lines.map((line) =>
    line.slice(0, findSafeEnd(line, 0, Math.min(line.length, MAX_REPEATED_LINE_LENGTH))),
  );
  return `（本段接上一段的表格。该表开头的几行重复如下，仅供对照列名，请勿重复计入：\n${shortenedLines.join('\n')}\n重复到此为止。）\n`;
}

/** A longer line may be cut between two words. */
const MAX_UNCUT_LINE_LENGTH = 1000;

/**
 * Divides the text into ranges of at most `segmentBytes` bytes in UTF-8. Avoids cuts inside lines, because a table's
 * values would lose their columns, and inside words and numbers.
 */
export function planUtf8Segments(text: string, segmentBytes: number): { start: number; end: number }[] {
  const segments = [];
  let start = 0;
  while (start < text.length) {
    const { length } = measureUtf8(text.slice(start), segmentBytes);
    if (length === 0) break;
    const limit = start + length;
    const lastLines = text.slice(Math.max(start, limit - MAX_UNCUT_LINE_LENGTH), limit);
    const [cutLine = ''] = (limit < text.length && /(?<=\n)[^\n]*$/.exec(lastLines)) || [];
    const end = findSafeEnd(text, start, limit - cutLine.length);
    segments.push({ start, end });
    start = end;
  }
  return segments;
}

/** Segments are counted from 1. Returns null if the text has no segment with this number. */
export function sliceUtf8Segment(
  text: string,
  segment: number,
  segmentBytes: number,
): { readonly content: string; readonly totalSegments: number } | null {
  const segments = planUtf8Segments(text, segmentBytes);
  const range = segments[segment - 1];
  return range ? { content: text.slice(range.start, range.end), totalSegments: segments.length } : null;
}
