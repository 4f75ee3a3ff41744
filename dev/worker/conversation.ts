// Exports a conversation as a Word or PDF file. The file contains the title and all messages, each with the name of its
// author.
import { isFilled, isListOf, isRecord, isTextUpTo } from '#shared/simpleValues.ts';
import { WorkFailure } from './failure.ts';
import type { Params } from './main.ts';
import { escapeMarkdown } from './markdown.ts';
import { writeDocument } from './writing.ts';

/**
 * The first entry of each pair serves as the file extension and as the format given to
 * `writeDocument`. A new key also needs a place in the check of `format` in `exportConversation`.
 */
const FILE_TYPES_BY_FORMAT = {
  word: ['docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  pdf: ['pdf', 'application/pdf'],
} as const;

/**
 * `isMessage` looks roles up here too, so a role added here is accepted in exports at once.
 */
const SPEAKERS: Readonly<Record<string, string>> = { user: '用户', assistant: '助手' };

interface Message {
  readonly role: string;
  readonly content: string;
  readonly created_at?: string;
}

const isMessage = (value: unknown): value is Message =>
  isRecord(value) &&
  String(value.role) in SPEAKERS &&
  isFilled(value.content) &&
  isTextUpTo(value.content, 200_000);

export async function exportConversation(
  { title, format, messages }: Params,
  signal: AbortSignal,
): Promise<object> {
  // The limit counts the title as received, without the backslashes that `escapeMarkdown` adds
  // later.
  if (!isFilled(title) || title.length > 200 || !(format === 'word' || format === 'pdf'))
    throw new WorkFailure('invalid-params');
  if (!isListOf(messages, isMessage, 1, 2000)) throw new WorkFailure('invalid-params');
  const [extension, mediaType] = FILE_TYPES_BY_FORMAT[format];
  // Each message gives two parts, so a title and three messages make seven.
  const parts = messages.flatMap(({ role, content, created_at: time }) => [
    `**${SPEAKERS[role]}**${time ? `　${time}` : ''}`,
    // Only the assistant writes Markdown.
    role === 'user' ? escapeMarkdown(content) : content,
  ]);
  const document = await writeDocument([`# ${escapeMarkdown(title)}`, ...parts], extension, signal);
  // Trimming comes after the cut, so no space is left before the extension. The title "???" turns
  // into three spaces, then into nothing, and the file is named 对话. `size` counts the bytes of the
  // file, not of its longer base64 text.
  return {
    content_b64: document.toString('base64'),
    filename: `${
      title
        .replace(/[\x00-\x1f"*/:<>?\\|]/g, ' ')
        .slice(0, 80)
        .trim() || '对话'
    }.${extension}`,
    media_type: mediaType,
    size: document.length,
  };
}
