// What a file's view shows, by the kind of the file.
import type { CaseFile, CaseFiles, FileContent } from './caseFiles.ts';
import { type OpenText, openText, type UnsavedText } from './openText.ts';
import { hashOf } from './ownVersions.ts';

export type Content =
  | { readonly kind: 'text'; readonly text: OpenText }
  | { readonly kind: 'image'; readonly image: Blob }
  | PagedContent
  | { readonly kind: 'other' };

/** The document opens before these are read. Each state of the file has a content of its own. */
export interface PagedContent {
  readonly kind: 'pdf' | 'docx';
  read(): Promise<Uint8Array<ArrayBuffer>>;
  /** Of what is shown; until that is read, of what was listed. */
  hash: Promise<string> | string;
}

export async function readContent(
  { id, area, capability, content_hash }: CaseFile,
  files: CaseFiles,
  unsaved: UnsavedText | null = null,
): Promise<Content> {
  const { preview_kind: preview } = capability;
  // Tables are changed in a program of their own, and what came with a question stays as it was sent.
  const mayChange = capability.can_edit_directly && preview !== 'sheet' && area !== 'session_attachment';
  if (capability.can_read_text)
    return { kind: 'text', text: openText(await files.read(id), mayChange, unsaved) };
  if (preview === 'pdf' || preview === 'docx')
    return pagedContent(preview, content_hash, () => files.read(id));
  if (preview !== 'image') return { kind: 'other' };
  const { bytes } = await files.read(id);
  return { kind: 'image', image: new Blob([bytes], { type: capability.mime_type }) };
}

function pagedContent(
  kind: PagedContent['kind'],
  hash: string,
  readFile: () => Promise<FileContent>,
): PagedContent {
  return {
    kind,
    hash,
    async read() {
      const { bytes } = await readFile();
      this.hash = hashOf(bytes);
      return bytes;
    },
  };
}

/** Undefined where no such file is shown here. */
export function shownHash(content: Content): Promise<string> | string | undefined {
  if (content.kind === 'text') return content.text.saved().hash;
  return content.kind === 'pdf' || content.kind === 'docx' ? content.hash : undefined;
}
