// What a file's view shows, by the kind of the file.
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import { hashOf } from './contentHash.ts';
import { type OpenText, openText, type UnsavedText } from './openText.ts';
import { rememberOwnVersion } from './ownVersions.ts';

export type Content =
  | { readonly kind: 'text'; readonly text: OpenText }
  | { readonly kind: 'image'; readonly image: Blob }
  | PagedContent
  | { readonly kind: 'other' };

/** The document opens before these are read. Each state of the file has a content of its own. */
export interface PagedContent {
  readonly kind: 'pdf' | 'docx';
  /** Of what is in view: until this state is read, that is the one before, if there was one. */
  shownHash: Promise<string> | string;
  read(): Promise<Uint8Array<ArrayBuffer>>;
}

export async function readContent(
  { id, area, capability, content_hash }: CaseFile,
  files: CaseFiles,
  unsaved: UnsavedText | null = null,
): Promise<Content> {
  const { preview_kind: preview } = capability;
  // Tables are changed in a program of their own, and what came with a question stays as it was sent.
  const mayChange = capability.can_edit_directly && preview !== 'sheet' && area !== 'session_attachment';
  if (capability.can_read_text) {
    const text = openText(await files.read(id), mayChange, unsaved);
    const { hash } = text.savedState();
    // It has reached the file as the page went.
    if (unsaved && !text.isChanged())
      rememberOwnVersion(
        hash.then((content_hash) => ({ id, workspace_id: files.workspaceId, content_hash })),
      );
    return { kind: 'text', text };
  }
  if (preview === 'pdf' || preview === 'docx') {
    const paged: PagedContent = {
      kind: preview,
      shownHash: content_hash,
      async read() {
        const { bytes } = await files.read(id);
        paged.shownHash = hashOf(bytes);
        return bytes;
      },
    };
    return paged;
  }
  if (preview !== 'image') return { kind: 'other' };
  const { bytes } = await files.read(id);
  return { kind: 'image', image: new Blob([bytes], { type: capability.mime_type }) };
}

/** Undefined where the file isn't shown here. */
export function shownHash(content: Content): Promise<string> | string | undefined {
  if (content.kind === 'text') return content.text.savedState().hash;
  return 'read' in content ? content.shownHash : undefined;
}
