// What the model has to know of documents beside their text: where a long one goes on, and that it never sees some of the
// personal data, so that what it writes may have gaps.
import { DSH_REDACTION_PLACEHOLDERS } from '../resourceContext/index.ts';

export const readOnHint = (fileId: string): string =>
  `请用 workspace_read(fileId="${fileId}", segment=k) 从 segment=1 起逐段读取全文，勿凭不完整内容作答。`;

/** Whether it holds what the model reads, and so writes, in place of a person's numbers. */
export function holdsPlaceholder(content: string | Buffer): boolean {
  return Object.values(DSH_REDACTION_PLACEHOLDERS).some((placeholder) => content.includes(placeholder));
}
