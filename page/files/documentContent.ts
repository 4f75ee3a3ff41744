// What the page shows of an open file, depending on the type of the file.
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import { hashOf } from './contentHash.ts';
import { type OpenText, openText, type UnsavedText } from './openText.ts';
import { rememberUserVersion } from './userVersions.ts';

export type Content =
  | { readonly kind: 'text'; readonly text: OpenText }
  | { readonly kind: 'image'; readonly image: Blob }
  | PagedContent
  | { readonly kind: 'other' };

/** A PDF or Word file. Its content is loaded after the document has opened. Each version has its own object. */
export interface PagedContent {
  readonly kind: 'pdf' | 'docx';
  /** The hash of the version that the user sees. Until `read` is called, this may be the previous version. */
  shownHash: Promise<string> | string;
  read(): Promise<Uint8Array<ArrayBuffer>>;
}

export async function readContent(
  { id, area, capability, content_hash }: CaseFile,
  files: CaseFiles,
  unsaved: UnsavedText | null = null,
): Promise<Content> {
  const { preview_kind: preview } = capability;
  // Tables are edited in other programs. Files that were dropped into a conversation can't be changed.
  const mayChange = capability.can_edit_directly && preview !== 'sheet' && area !== 'session_attachment';
  if (capability.can_read_text) {
    const text = openText(await files.read(id), mayChange, unsaved);
    const { hash } = text.savedState();
    // If the file already contains the unsaved text, it was saved just before the page closed. So this is the user's
    // own version.
    if (unsaved && !text.isChanged())
      rememberUserVersion(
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

/**
 * Returns the hash of the version that the user sees, without his unsaved changes. Returns undefined for pictures and
 * for files that have no preview.
 */
export function shownHash(content: Content): Promise<string> | string | undefined {
  if (content.kind === 'text') return content.text.savedState().hash;
  return 'read' in content ? content.shownHash : undefined;
}
