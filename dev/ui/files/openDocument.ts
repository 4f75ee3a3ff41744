// The open file: read, changed, brought back to an earlier version. It takes the place of the list of files.
import { effect, signal } from '@preact/signals';
import { createRef } from 'preact';
import type { UserErrorCode } from '../../../host/localWorkspace/store/errors.ts';
import { WORKSPACE_FILE_MAX_BYTES } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { hasCopyOnWeb } from '../cloud/sharing.ts';
import { sendAllKept } from '../conversation/conversations.ts';
import { attachFile } from '../conversation/draft.ts';
import { whenOf } from '../dates.ts';
import { type Desk, desk } from '../desk.ts';
import { isTooLongToKeep } from '../failures.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
import { askFirst, notice, notify } from '../notices.ts';
import { showTab } from '../tabs.ts';
import { type CaseFile, type CaseFiles, type FileVersion, splitName } from './caseFiles.ts';
import { readContent } from './documentContent.ts';
import type { UnsavedText } from './openText.ts';
import { comeBackTo } from './returningReader.ts';

export type OpenDocument = Awaited<ReturnType<typeof readDocument>>;

export const openDocument = signal<OpenDocument | null>(null);
/** Takes the focus: the text, or what stands in its place. */
export const stage = createRef<HTMLElement>();

const NEW_FILE = '新文档.txt';
const KEPT_AFTER_MS = 1000;

/** What an earlier run has left is opened before anything else is. */
let reopening: Promise<unknown> = Promise.resolve();
/** It stays in view until another workspace opens: without its folder, it couldn't be opened again. */
let putAway: OpenDocument | null = null;

// What is being written is saved when its writer leaves, be it for good. The host may not come to that any more, or miss
// the folder.
const keepOpen = () => openDocument.value?.keep().catch(() => {});
addEventListener('blur', keepOpen);
addEventListener('beforeunload', () => {
  void keepOpen();
  sendAllKept();
  openDocument.value?.save().catch(() => {});
});

effect(() => openDocument.value?.followFile());

/** Beside the conversation, once the document that is open there is closed. */
export async function openFile(file: CaseFile): Promise<void> {
  const { activeElement } = document;
  await reopening;
  const { files } = desk.value;
  if (!files || !(await closeDocument())) return;
  openDocument.value = await readDocument(file, { ...desk.value, files });
  showTab('files');
  focusWhenDrawn(stage, activeElement);
}

export async function createFile(): Promise<void> {
  const file = await desk.value.files?.create(NEW_FILE, '');
  if (file) await openFile(file);
}

/** The text that was being written when the window went. */
export function reopenUnsaved(): Promise<void> {
  const opened = openUnsaved();
  reopening = opened.catch(() => {});
  return opened;
}

async function openUnsaved(): Promise<void> {
  const { files, conversations } = desk.value;
  await closePutAway();
  const unsaved = files && (await conversations.readUnsaved());
  if (!unsaved) return;
  await files.refresh();
  const file = files.listed.value.find(({ id }) => id === unsaved.fileId);
  if (!file) {
    await saveApart(files, unsaved);
    return conversations.keepUnsaved(null);
  }
  const document = await readDocument(file, { files, conversations }, unsaved);
  if (!document.isChanged()) return document.forget();
  if (desk.value.files !== files) return;
  openDocument.value = document;
  showTab('files');
  if (document.isOutdated()) notify('这份文件后来有改动，这里是您上次写的文字');
}

/** For text whose file another program has renamed or deleted. */
async function saveApart(
  files: CaseFiles,
  { name, text }: Pick<UnsavedText, 'name' | 'text'>,
): Promise<void> {
  const created = await files.create(name, text);
  notify(`《${name}》已不在原处，您写的文字存成了《${created.name}》`);
}

/** False when it can't be saved. It stays open then, until the user gives the changes up. */
export async function closeDocument(): Promise<boolean> {
  const { value: document } = openDocument;
  try {
    await document?.saveSomewhere();
  } catch (error) {
    askFirst((error as Error).message, '放弃改动', document!.giveUp);
    return false;
  }
  leave();
  return true;
}

/**
 * For whoever goes to another workspace: what can't be saved because the folder is missing is kept, and opens again with
 * its own workspace. False as above.
 */
export async function putDocumentAway(): Promise<boolean> {
  const { value: document } = openDocument;
  // What isn't kept either has to be given up first.
  const isKept = await document?.keepWithoutFolder().catch(() => false);
  if (!isKept) return closeDocument();
  putAway = document;
  return true;
}

async function closePutAway(): Promise<void> {
  const { value: document } = openDocument;
  if (!document || document !== putAway) return;
  // Somebody may have gone on writing.
  await document.keep();
  // On a slow disk the next workspace may have opened another one meanwhile.
  if (openDocument.value !== document) return;
  leave();
  notify(`《${document.current().name}》还没有保存，您写的文字留在它的工作空间里`);
}

function leave(): void {
  if (!openDocument.value) return;
  comeBackTo(openDocument.value.current().id);
  openDocument.value = null;
}

async function readDocument(
  file: CaseFile,
  { files, conversations }: Pick<Desk, 'conversations'> & { readonly files: CaseFiles },
  unsaved: UnsavedText | null = null,
) {
  const { id } = file;
  const content = signal(await readContent(file, files, unsaved));
  const versions = signal<readonly FileVersion[]>([]);
  let saving: Promise<void> | null = null;
  let timer = 0;
  let isKept = unsaved !== null;

  /** As it is called by now. */
  const current = () => files.listed.value.find((listed) => listed.id === id) ?? file;
  const isOpen = (): boolean => openDocument.value?.content === content;
  const isChanged = () => content.value.kind === 'text' && content.value.text.isChanged();
  let listedVersion = current().version;

  /** Shows what another program has saved, unless somebody is writing here. */
  async function readAnew(): Promise<void> {
    const before = content.peek();
    const hadFocus = document.activeElement === stage.current;
    const next = await readContent(file, files);
    if (content.peek() !== before || isChanged() || saving) return;
    content.value = next;
    if (hadFocus) focusWhenDrawn(stage);
  }

  function save(): Promise<void> {
    saving ??= saveChanges().finally(() => {
      saving = null;
    });
    return saving;
  }

  async function saveChanges(): Promise<void> {
    const { value } = content;
    if (value.kind !== 'text' || !value.text.isChanged()) return;
    // Somebody may go on writing meanwhile.
    while (value.text.isChanged()) await value.text.save((text, version) => files.write(id, text, version));
    await forget();
    await readVersions();
  }

  async function saveSomewhere(): Promise<void> {
    try {
      await save();
    } catch (error) {
      const { value } = content;
      if (!isCausedBy(error, 'FILE_NOT_FOUND') || value.kind !== 'text') throw error;
      await value.text.save(async (text, version) => {
        await saveApart(files, { name: current().name, text });
        return version;
      });
      await forget();
    }
  }

  /** Until it is saved, the text lies in the host's sealed cache: each save costs an earlier version its place. */
  async function keep(): Promise<void> {
    clearTimeout(timer);
    const { value } = content;
    if (value.kind !== 'text') return;
    if (!value.text.isChanged()) return forget();
    isKept = true;
    await conversations.keepUnsaved({ fileId: id, name: current().name, ...value.text.unsaved() });
  }

  /** Fails where the text is too long for that. */
  async function keepWithoutFolder(): Promise<boolean> {
    const error = await save().catch((failure: Error) => failure);
    const isFolderMissing = isCausedBy(error, 'WORKSPACE_UNAVAILABLE');
    if (isFolderMissing) await keep();
    return isFolderMissing;
  }

  async function forget(): Promise<void> {
    clearTimeout(timer);
    if (!isKept) return;
    isKept = false;
    await conversations.keepUnsaved(null);
  }

  async function giveUp(): Promise<void> {
    // Since the user was asked, it may have been put away, and stand here again.
    if (!isOpen()) return;
    leave();
    await forget();
  }

  async function readVersions(): Promise<void> {
    versions.value = await files.listVersions(id);
  }

  async function attach(truncationLimit?: number): Promise<void> {
    await save();
    attachFile({ ...current(), truncationLimit });
  }

  return {
    current,
    content,
    versions,
    save,
    saveSomewhere,
    keep,
    keepWithoutFolder,
    forget,
    readVersions,
    isChanged,
    /** To be called with each change of the list. */
    followFile(): void {
      const { version } = current();
      if (version === listedVersion) return;
      listedVersion = version;
      // A file that is gone for the moment stays in view.
      if (!saving) readAnew().catch(() => {});
    },
    isOutdated: () => content.value.kind === 'text' && content.value.text.isOutdated,

    async saveOrTell(): Promise<void> {
      // What was put away loses the focus as it goes from view, and may be open anew by then.
      if (!isOpen()) return;
      // The focus also leaves the text for the question what to do with it.
      await save().catch(
        ({ message }: Error) => notice.value?.isQuestion || notify(message, '放弃改动', giveUp),
      );
    },
    giveUp,

    noteChange(): void {
      clearTimeout(timer);
      timer = setTimeout(() => keep().catch(notifyUnkept), KEPT_AFTER_MS);
    },

    async saveAndTell(): Promise<void> {
      await save();
      if (content.value.kind === 'text' && content.value.text.canChange) notify('已保存，原来的版本也留着');
    },

    attach,
    attachBeginning: () => attach(WORKSPACE_FILE_MAX_BYTES),

    /** It stays a file of its kind. */
    async rename(stem: string): Promise<void> {
      const [, extension] = splitName(current().name);
      await files.rename(id, stem + extension);
    },

    async saveCopy(): Promise<void> {
      if (await files.saveCopy(id)) notify('副本已存好');
    },

    async openInSystem(): Promise<void> {
      await save();
      await files.openInSystem(id);
    },
    showInFolder: () => files.showInFolder(id),

    /** The present text becomes a version itself. */
    async restore(version: FileVersion): Promise<void> {
      await save();
      if (version.name !== current().name) {
        const { name } = await files.restoreBeside(id, version.id);
        await readVersions();
        return notify(`这份文件后来改了名，${whenOf(version.created_at)} 被替换的版本存成了《${name}》`);
      }
      const { version: present } = await files.read(id);
      await files.restore(id, version.id, present);
      content.value = await readContent(file, files);
      await readVersions();
      notify(`已恢复到 ${whenOf(version.created_at)} 被替换的版本`);
    },

    async removeVersion(version: FileVersion): Promise<void> {
      askFirst(`清除 ${whenOf(version.created_at)} 被替换的版本？不能再恢复。`, '清除', async () => {
        await files.removeVersion(version.id);
        await readVersions();
      });
    },

    async remove(): Promise<void> {
      const file = current();
      // Once the file is gone, that is soon forgotten.
      const hasCopy = await hasCopyOnWeb(file).catch(() => false);
      await files.remove(id);
      await forget();
      leave();
      const deleted = `已删除《${file.name}》`;
      notify(hasCopy ? `${deleted}，网页端的副本还在` : deleted, '撤销', () => files.takeBackRemoval(id));
    },
  };
}

const isCausedBy = (error: unknown, code: UserErrorCode): boolean =>
  error instanceof Error && String(error.cause).endsWith(code);

function notifyUnkept(error: Error): void {
  notify(isTooLongToKeep(error) ? '这份文件太长，请随时自己保存' : error.message);
}
