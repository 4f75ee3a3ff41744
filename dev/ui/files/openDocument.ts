// The open file: read, changed, brought back to an earlier version. It takes the place of the list of files.
import { effect, signal } from '@preact/signals';
import { createRef } from 'preact';
import { WORKSPACE_FILE_MAX_BYTES } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { hasCopyOnWeb } from '../cloud/sharing.ts';
import { sendAllKept } from '../conversation/conversations.ts';
import { attachTo, turnToQuestion } from '../conversation/draft.ts';
import { whenOf } from '../dates.ts';
import { desk } from '../desk.ts';
import { isCausedBy } from '../failures.ts';
import { drawNow } from '../frame/drawing.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
import { replaceField } from '../frame/textField.ts';
import { afterWord } from '../frame/word.ts';
import { askFirst, notice, notify } from '../notices.ts';
import { sharedWork } from '../sharedWork.ts';
import { showTab } from '../tabs.ts';
import { newWish } from '../wishes.ts';
import { type CaseFile, type FileVersion, splitName } from './caseFiles.ts';
import { readContent } from './documentContent.ts';
import type { OpenText, UnsavedText } from './openText.ts';
import { comeBackTo } from './returningReader.ts';
import { type OpenCase, safekeepingOf, wordsForCopy } from './safekeeping.ts';

export type OpenDocument = Awaited<ReturnType<typeof readDocument>>;

export const openDocument = signal<OpenDocument | null>(null);
/** Takes the focus: the text, or what stands in its place. */
export const stage = createRef<HTMLElement>();

export const OVERWRITTEN = '文件已在别处改动，盖掉了您写的文字';
const NEW_FILE = '新文档.txt';

// What is being written is saved when its writer leaves, be it for good. The host may not come to that any more, or miss
// the folder.
const keepOpen = () => openDocument.value?.keep().catch(() => {});
addEventListener('blur', keepOpen);
addEventListener('beforeunload', () => {
  void keepOpen();
  sendAllKept();
  openDocument.value?.save().catch(() => {});
});

effect(() => void openDocument.value?.followFile());

/** A file may take long to open. It is wanted until the user asks for something else in its place, or leaves the case. */
function wish(): () => boolean {
  const { files } = desk.value;
  const isLast = newWish('file');
  return () => isLast() && desk.value.files === files;
}

/** Beside the conversation, once the document that is open there is closed. */
export async function openFile(file: CaseFile): Promise<void> {
  const { activeElement } = document;
  const { files, conversations } = desk.value;
  const isWanted = wish();
  if (!files || !(await isNothingLeft()) || !isWanted() || !(await close())) return;
  const opened = await readDocument(file, { files, conversations }).catch((error) => {
    if (isWanted()) throw error;
  });
  if (!opened || !isWanted()) return;
  openDocument.value = opened;
  showTab('files');
  focusWhenDrawn(stage, activeElement);
}

export async function createFile(): Promise<void> {
  const isWanted = wish();
  const file = await desk.value.files?.create(NEW_FILE, '');
  if (file && isWanted()) await openFile(file);
}

/** False while something of it is neither saved nor given up by the user. It stays open then. */
export function closeDocument(): Promise<boolean> {
  wish();
  return close();
}

async function close(): Promise<boolean> {
  const { value: document } = openDocument;
  const isClosed = await saveAndLeave();
  if (isClosed) void document?.tellWhereabouts();
  return isClosed;
}

/** For whoever signs out, or gives the workspace up: what was overwritten can't be offered any more, so it is saved. */
export async function closeForGood(): Promise<boolean> {
  const { value: document } = openDocument;
  const isClosed = await closeDocument();
  if (isClosed) await document?.saveOverwritten().catch(() => {});
  return isClosed;
}

async function saveAndLeave(): Promise<boolean> {
  const { value: document } = openDocument;
  const error = await document?.saveSomewhere().catch((failure: Error) => failure);
  if (error) askFirst(error.message, '放弃改动', document!.giveUp);
  else leave(document);
  return !error;
}

/**
 * For whoever goes to another workspace: what can't be saved because the folder is missing is kept, and opens again with
 * its own workspace. Until then it stays in view. False as above.
 */
export async function putDocumentAway(): Promise<boolean> {
  // What isn't kept either has to be given up first.
  const isKept = await openDocument.value?.keepWithoutFolder().catch(() => false);
  return isKept || closeDocument();
}

/** To be called in a moment in which nothing of it is unsaved, or somebody sees to that. */
function leave(document: OpenDocument | null): void {
  if (!document || openDocument.value !== document) return;
  openDocument.value = null;
  // The page may go while a folder is still being missed.
  document.keep().catch(() => {});
  // Its last word may still be put together there.
  stage.current?.blur();
  comeBackTo(document.current().id);
  // An input method writes on in whatever text is there, with or without the focus.
  drawNow();
}

/** Whether nothing that was written in the workspace waits to be saved. Null where that has to be tried again. */
let reopening: Promise<boolean> | null = null;

/** The text that was being written when the window or the workspace went. */
export async function reopenUnsaved(): Promise<void> {
  reopening = null;
  await isNothingLeft();
}

/** There is room for one such text: it has to be safe before somebody writes another. */
function isNothingLeft(): Promise<boolean> {
  if (reopening) return reopening;
  const tried = openUnsaved();
  const end = (isDone: boolean) => {
    if (!isDone && reopening === tried) reopening = null;
  };
  tried.then(end, () => end(false));
  reopening = tried;
  return tried;
}

async function openUnsaved(): Promise<boolean> {
  const { files, conversations } = desk.value;
  await putLeftAway();
  const [unsaved, ...offered] = await conversations.readUnsaved();
  if (!files || !unsaved) return true;
  await files.refresh();
  const file = files.listed.value.find(({ id }) => id === unsaved.fileId);
  for (const { name, text } of offered)
    notify(wordsForCopy(await files.create(file?.relative_path ?? name, text)));
  if (offered.length > 0) await conversations.keepUnsaved([unsaved]);
  // The list may still have one that is gone.
  const document = file && (await readDocument(file, { files, conversations }, unsaved).catch(() => null));
  // It waits for whoever comes back to the workspace.
  if (desk.value.files !== files) return true;
  if (!document) return saveLeft(unsaved, { files, conversations });
  if (document.isChanged()) {
    openDocument.value = document;
    showTab('files');
    // Where the file has changed since, it is told at once.
    void document.saveOrTell();
  } else document.forget();
  return true;
}

/** Beside its file, which can't be read any more. */
async function saveLeft(unsaved: UnsavedText, { files, conversations }: OpenCase): Promise<boolean> {
  const { name, text } = unsaved;
  try {
    const copy = await files.create(name, text);
    notify(`《${name}》已不在原处，${wordsForCopy(copy)}`);
  } catch (error) {
    // The file may well be there once the folder is back.
    if (isCausedBy(error, 'WORKSPACE_UNAVAILABLE')) throw error;
    const { message } = error as Error;
    askFirst(`您上次在《${name}》里写的文字还没有保存。${message}`, '放弃改动', async () =>
      conversations.forgetUnsaved(),
    );
    return false;
  }
  conversations.forgetUnsaved();
  return true;
}

/** What somebody has written since he left for another workspace, where nothing of that is shown. */
async function putLeftAway(): Promise<void> {
  const { value: document } = openDocument;
  if (!document || document.files === desk.value.files) return;
  leave(document);
  try {
    await document.save().catch(document.keep);
  } catch (error) {
    openDocument.value = document;
    throw error;
  }
  if (document.isChanged()) notify(`《${document.current().name}》还没有保存，您写的文字留在它的工作空间里`);
  else void document.tellWhereabouts();
}

async function readDocument(file: CaseFile, place: OpenCase, unsaved: UnsavedText | null = null) {
  const { files } = place;
  const content = signal(await readContent(file, files, unsaved));
  const versions = signal<readonly FileVersion[]>([]);
  const text = () => {
    const shown = content.peek();
    return shown.kind === 'text' ? shown.text : null;
  };
  /** Texts over which others have written without knowing what was saved there last. */
  const lost = signal<readonly OpenText[]>([]);
  /** Some may have been written there again. */
  const overwritten = () => lost.value.filter((one) => one.isUnknownTo(text() ?? { current: '' }));
  /** Whoever closes the file without taking it lets it go. */
  const offered = () => (isOpen() ? overwritten() : []);
  const safekeeping = safekeepingOf(file, place, { text, offered, wordEnded, readAnew }, unsaved);
  const { current, isChanged, whereabouts, save, saveInPlace, saveAndCompare, forget } = safekeeping;
  let listedVersion = current().version;
  const copy = sharedWork();

  const isOpen = (): boolean => openDocument.value?.content === content;

  function wordEnded(): Promise<void> {
    return new Promise((resolve) => afterWord(isOpen() ? stage.current : null, resolve));
  }

  /** Shows what another program has written in the file, unless somebody is writing here. */
  async function readAnew(): Promise<boolean> {
    const version = text()?.saved().version;
    const next = await readContent(current(), files);
    await readVersions();
    await wordEnded();
    const shown = text();
    if (shown && next.kind === 'text') {
      if (shown.isStillIn(next.text.saved())) return true;
      // What was read is older than what was saved or shown meanwhile.
      if (shown.saved().version !== version) return readAnew();
      if (isChanged()) return false;
      noteOverwriting(shown, next.text);
    }
    replaceField(stage, () => {
      content.value = next;
    });
    return true;
  }

  function noteOverwriting(shown: OpenText, next: OpenText): void {
    next.newClauses = shown.newClauses;
    const isInVersions = versions.peek().some(({ version }) => version === shown.saved().version);
    if (!isInVersions && shown.isUnknownTo(next)) lost.value = [...overwritten(), shown];
    safekeeping.noteChange();
  }

  function saveOverwritten(): Promise<void> {
    // The button goes.
    if (isOpen()) stage.current?.focus({ preventScroll: true });
    return copy(saveCopies);
  }

  async function saveCopies(): Promise<void> {
    // On leaving, this is the first look at the file. What is being saved beside it takes its name first.
    await saveAndCompare().catch(() => {});
    for (const one of overwritten()) {
      await saveCopyOf(one);
      // Until then it is kept: the page may go.
      lost.value = lost.peek().filter((other) => other !== one);
    }
    safekeeping.noteChange();
  }

  async function saveCopyOf({ current: written }: OpenText): Promise<void> {
    notify(wordsForCopy(await files.create(current().relative_path, written)));
  }

  /** The text is nowhere else, so it is offered again where that fails. */
  function offer(told: string, saveText: () => Promise<unknown>): void {
    notify(told, '留下文字', () => saveText().catch(({ message }: Error) => offer(message, saveText)));
  }

  async function giveUp(): Promise<void> {
    // Since the user was asked, it may have been put away, and stand here again.
    if (!isOpen()) return;
    leave(openDocument.value);
    forget();
  }

  async function readVersions(): Promise<void> {
    versions.value = await files.listVersions(current().id);
  }

  async function attach(truncationLimit?: number): Promise<void> {
    const { conversation, conversations } = desk.value;
    // A text that can't be saved stays in view, whichever case is open.
    if (conversations !== place.conversations) return save();
    turnToQuestion();
    await save();
    await attachTo(conversation, { ...current(), truncationLimit });
  }

  return {
    ...safekeeping,
    files,
    content,
    versions,
    readVersions,
    /** To be called with each change of the list. */
    async followFile(): Promise<void> {
      if (current().version === listedVersion) return;
      listedVersion = current().version;
      // A file that is gone for the moment stays in view. While words are being saved, it is too early to tell.
      if (!(await readAnew().catch(() => true))) listedVersion = '';
    },
    overwritten,
    saveOverwritten,

    async saveOrTell(): Promise<void> {
      // What was put away loses the focus as it goes from view, and may be open anew by then.
      if (!isOpen()) return;
      // The focus also leaves the text for the question what to do with it, which may be answered by then.
      await save().catch(
        ({ message }: Error) =>
          notice.value?.isQuestion || !isOpen() || notify(message, isChanged() ? '放弃改动' : '', giveUp),
      );
    },
    giveUp,

    async saveAndTell(): Promise<void> {
      await saveAndCompare();
      if (text()?.canChange) notify(whereabouts() || '已保存，原来的版本也留着');
    },

    /** To be called once it is closed. The file may have been renamed or deleted on purpose, so it isn't written anew. */
    async tellWhereabouts(): Promise<void> {
      const written = text();
      if (!written?.canChange) return;
      const error = await readAnew().catch((failure: Error) => failure);
      if (isCausedBy(error, 'FILE_NOT_FOUND') && written.current)
        offer(`《${current().name}》已不在原处`, () => saveCopyOf(written));
      else if (overwritten().length > 0) offer(`《${current().name}》：${OVERWRITTEN}`, saveOverwritten);
      else if (whereabouts()) notify(whereabouts());
    },

    attach,
    attachBeginning: () => attach(WORKSPACE_FILE_MAX_BYTES),

    /** It stays a file of its kind. */
    async rename(stem: string): Promise<void> {
      const { id, name } = current();
      const [, extension] = splitName(name);
      await files.rename(id, stem + extension);
    },

    async saveCopy(): Promise<void> {
      await saveAndCompare();
      if (await files.saveCopy(current().id)) notify('副本已存好');
    },

    async openInSystem(): Promise<void> {
      await save();
      await files.openInSystem(current().id);
    },
    showInFolder: () => files.showInFolder(current().id),

    /** The present text becomes a version itself. */
    async restore(version: FileVersion): Promise<void> {
      if (!(await saveInPlace())) return stage.current?.focus({ preventScroll: true });
      const { id, name } = current();
      if (version.name !== name) {
        const { name } = await files.restoreBeside(id, version.id);
        await readVersions();
        return notify(`这份文件后来改了名，${whenOf(version.created_at)} 被替换的版本存成了《${name}》`);
      }
      const { version: present } = await files.read(id);
      await files.restore(id, version.id, present);
      await readAnew();
      notify(`已恢复到 ${whenOf(version.created_at)} 被替换的版本`);
    },

    async removeVersion(version: FileVersion): Promise<void> {
      askFirst(`清除 ${whenOf(version.created_at)} 被替换的版本？不能再恢复。`, '清除', async () => {
        await files.removeVersion(version.id);
        await readVersions();
      });
    },

    async remove(): Promise<void> {
      // Else it would be written beside the deleted file, as if that were still there.
      if (!(await saveInPlace())) return;
      const file = current();
      // Once the file is gone, that is soon forgotten.
      const hasCopy = await hasCopyOnWeb(file).catch(() => false);
      await files.remove(file.id);
      // What was written meanwhile isn't with the deleted file.
      if (!(await saveAndLeave())) return;
      const deleted = `已删除《${file.name}》`;
      if (overwritten().length > 0) return offer(`${deleted}，您写的文字先前被别处盖掉了`, saveOverwritten);
      notify(hasCopy ? `${deleted}，网页端的副本还在` : deleted, '撤销', () =>
        files.takeBackRemoval(file.id),
      );
    },
  };
}
