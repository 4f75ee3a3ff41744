// What a file's view shows, by the kind of the file.
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import { type OpenText, openText, type UnsavedText } from './openText.ts';
import { hashOf, noteOwn } from './ownVersions.ts';

export type Content =
  | { readonly kind: 'text'; readonly text: OpenText }
  | { readonly kind: 'image'; readonly image: Blob }
  | PagedContent
  | { readonly kind: 'other' };

/** The document opens before these are read. Each state of the file has a content of its own. */
export interface PagedContent {
  readonly kind: 'pdf' | 'docx';
  read(): Promise<Uint8Array<ArrayBuffer>>;
}

/** Hashes of paged files, as they were read last. That stays in view until the next content is there. */
const lastRead = new Map<string, Promise<string>>();

export async function readContent(
  { id, area, capability }: CaseFile,
  files: CaseFiles,
  unsaved: UnsavedText | null = null,
): Promise<Content> {
  const { preview_kind: preview } = capability;
  // Tables are changed in a program of their own, and what came with a question stays as it was sent.
  const mayChange = capability.can_edit_directly && preview !== 'sheet' && area !== 'session_attachment';
  if (capability.can_read_text) {
    const text = openText(await files.read(id), mayChange, unsaved);
    const { hash } = text.saved();
    // It has reached the file as the page went.
    if (unsaved && !text.isChanged())
      noteOwn(hash.then((content_hash) => ({ id, workspace_id: files.workspaceId, content_hash })));
    return { kind: 'text', text };
  }
  if (preview === 'pdf' || preview === 'docx')
    return {
      kind: preview,
      async read() {
        const { bytes } = await files.read(id);
        lastRead.set(id, hashOf(bytes));
        return bytes;
      },
    };
  if (preview !== 'image') return { kind: 'other' };
  const { bytes } = await files.read(id);
  return { kind: 'image', image: new Blob([bytes], { type: capability.mime_type }) };
}

/** For a view that has only just opened. */
export const forgetShown = (fileId: string): void => void lastRead.delete(fileId);

/** Undefined where nothing of the file was in view. */
export const shownHash = (content: Content, fileId: string): Promise<string> | undefined =>
  content.kind === 'text' ? content.text.saved().hash : lastRead.get(fileId);
