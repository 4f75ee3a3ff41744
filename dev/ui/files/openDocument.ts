// The open file: read, changed, brought back to an earlier version. It takes the place of the list of files.
import { signal } from '@preact/signals';
import { createRef } from 'preact';
import { WORKSPACE_FILE_MAX_BYTES } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { attachFile } from '../conversation/draft.ts';
import { whenOf } from '../dates.ts';
import { desk } from '../desk.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
import { notify } from '../notices.ts';
import { showTab } from '../tabs.ts';
import type { CaseFile, CaseFiles, FileVersion } from './caseFiles.ts';
import { type OpenText, openText } from './openText.ts';

export type Content =
  | { readonly kind: 'text'; readonly text: OpenText }
  | { readonly kind: 'image'; readonly image: Blob }
  | { readonly kind: 'other' };

export type OpenDocument = Awaited<ReturnType<typeof readDocument>>;

export const openDocument = signal<OpenDocument | null>(null);
export const editor = createRef<HTMLTextAreaElement>();
export const searchBox = createRef<HTMLInputElement>();

// What is being written is saved when its writer leaves, be it for good.
addEventListener('beforeunload', () => void openDocument.value?.save().catch(() => {}));

/** Beside the conversation, once the document that is open there is closed. */
export async function openFile(file: CaseFile): Promise<void> {
  const { files } = desk.value;
  if (!files || !(await closeDocument())) return;
  openDocument.value = await readDocument(file, files);
  showTab('files');
  focusWhenDrawn(editor);
}

/** False when it can't be saved. It stays open then, until the user gives the changes up. */
export async function closeDocument(): Promise<boolean> {
  try {
    await openDocument.value?.save();
  } catch (error) {
    notify((error as Error).message, '放弃改动', async () => leave());
    return false;
  }
  leave();
  return true;
}

export async function searchFiles(): Promise<void> {
  if (!(await closeDocument())) return;
  showTab('files');
  focusWhenDrawn(searchBox);
}

function leave(): void {
  if (!openDocument.value) return;
  openDocument.value = null;
  focusWhenDrawn(searchBox);
}

async function readDocument(file: CaseFile, files: CaseFiles) {
  const { id, name } = file;
  const content = signal(await readContent(file, files));
  const versions = signal<readonly FileVersion[]>([]);
  let saving: Promise<void> | null = null;

  function save(): Promise<void> {
    saving ??= saveChanges().finally(() => {
      saving = null;
    });
    return saving;
  }

  async function saveChanges(): Promise<void> {
    const { value } = content;
    if (value.kind !== 'text' || !value.text.isChanged()) return;
    await value.text.save((text, version) => files.write(id, text, version));
    await readVersions();
  }

  async function readVersions(): Promise<void> {
    versions.value = await files.listVersions(id);
  }

  async function attach(truncationLimit?: number): Promise<void> {
    await save();
    attachFile({ ...(files.listed.value.find((listed) => listed.id === id) ?? file), truncationLimit });
  }

  return {
    file,
    content,
    versions,
    save,
    readVersions,

    async saveAndTell(): Promise<void> {
      await save();
      if (content.value.kind === 'text' && content.value.text.canChange) notify('已保存，原来的版本也留着');
    },

    attach,
    attachBeginning: () => attach(WORKSPACE_FILE_MAX_BYTES),

    async saveCopy(): Promise<void> {
      if (await files.saveCopy(id)) notify('副本已存好');
    },

    openInSystem: () => files.openInSystem(id),

    /** The present text becomes a version itself. */
    async restore(version: FileVersion): Promise<void> {
      await save();
      const { version: present } = await files.read(id);
      await files.restore(id, version.id, present);
      content.value = await readContent(file, files);
      await readVersions();
      notify(`已恢复到 ${whenOf(version.created_at)} 的版本`);
    },

    async remove(): Promise<void> {
      await files.remove(id);
      leave();
      notify(`已删除《${name}》`, '撤销', () => files.takeBackRemoval(id));
    },
  };
}

async function readContent({ id, capability }: CaseFile, files: CaseFiles): Promise<Content> {
  // Tables are changed in a program of their own.
  const mayChange = capability.can_edit_directly && capability.preview_kind !== 'sheet';
  if (capability.can_read_text) return { kind: 'text', text: openText(await files.read(id), mayChange) };
  if (capability.preview_kind !== 'image') return { kind: 'other' };
  const { bytes } = await files.read(id);
  return { kind: 'image', image: new Blob([bytes], { type: capability.mime_type }) };
}
