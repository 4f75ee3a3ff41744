// Which file is open: it takes the place of the list of files, and closes once nothing of it is unsaved.
import { effect, signal } from '@preact/signals';
import { createRef } from 'preact';
import { flushAllSaves } from '../conversation/conversations.ts';
import { desk } from '../desk.ts';
import { isCausedBy } from '../failures.ts';
import { drawNow } from '../frame/drawing.ts';
import { focusWhenDrawn } from '../frame/focus.ts';
import { askToConfirm, notice, notify } from '../notices.ts';
import { showTab } from '../tabs.ts';
import { startRequest } from '../wishes.ts';
import type { CaseFile } from './caseFiles.ts';
import { readContent } from './documentContent.ts';
import type { OpenText, UnsavedText } from './openText.ts';
import { returnFocusTo } from './returningReader.ts';
import { createSafekeeping, type OpenCase, wordsForCopy } from './safekeeping.ts';

export type OpenDocument = Awaited<ReturnType<typeof readDocument>>;

export const openDocument = signal<OpenDocument | null>(null);
/** Takes the focus: the text, or what stands in its place. */
export const contentBox = createRef<HTMLElement>();

const NEW_FILE = '新文档.txt';

// What is being written is saved when its writer leaves, be it for good. The host may not come to that any more, or miss
// the folder.
const storeOpenText = () => openDocument.value?.storeUnsaved().catch(() => {});
addEventListener('blur', storeOpenText);
addEventListener('beforeunload', () => {
  void storeOpenText();
  flushAllSaves();
  openDocument.value?.save().catch(() => {});
});

effect(() => void openDocument.value?.handleListChange());

/** A file may take long to open. It is wanted until the user asks for something else in its place, or leaves the case. */
function startFileRequest(): () => boolean {
  const { files } = desk.value;
  const isLatest = startRequest('file');
  return () => isLatest() && desk.value.files === files;
}

/** Beside the conversation, once the document that is open there is closed. */
export async function openFile(file: CaseFile): Promise<void> {
  const { activeElement } = document;
  const { files, conversations } = desk.value;
  const isWanted = startFileRequest();
  if (!files || !(await settleUnsavedText()) || !isWanted() || !(await closeAndCheck())) return;
  // What others have written over in it is safe first.
  await finalCheckByFile.get(file.id);
  const opened = await readDocument(file, { files, conversations }).catch((error) => {
    if (isWanted()) throw error;
  });
  if (!opened || !isWanted()) return;
  openDocument.value = opened;
  showTab('files');
  focusWhenDrawn(contentBox, activeElement);
}

export async function createFile(): Promise<void> {
  const isWanted = startFileRequest();
  const file = await desk.value.files?.create(NEW_FILE, '');
  if (file && isWanted()) await openFile(file);
}

/** False while something of it is neither saved nor given up by the user. It stays open then. */
export function closeDocument(): Promise<boolean> {
  startFileRequest();
  return closeAndCheck();
}

async function closeAndCheck(): Promise<boolean> {
  const { value: document } = openDocument;
  const isClosed = await saveAndClose();
  if (isClosed && document) startFinalCheck(document);
  return isClosed;
}

/** By file. Each settles once what others have written over is safe. False where that is left to the user. */
const finalCheckByFile = new Map<string, Promise<boolean>>();

function startFinalCheck(document: OpenDocument): void {
  const { id } = document.file();
  const check = document.runFinalCheck().finally(() => finalCheckByFile.delete(id));
  finalCheckByFile.set(id, check);
}

/** For whoever signs out, or gives the workspace up. False as above. */
export async function closeAndFinishChecks(): Promise<boolean> {
  return (await closeDocument()) && (await Promise.all(finalCheckByFile.values())).every(Boolean);
}

/** Without a last look at the file. */
export async function saveAndClose(): Promise<boolean> {
  const { value: document } = openDocument;
  const error = await document?.saveSomewhere().catch((failure: Error) => failure);
  if (error) askToConfirm(error.message, '放弃改动', document!.discardChanges);
  else hideDocument(document);
  return !error;
}

/**
 * For whoever goes to another workspace: what can't be saved because the folder is missing is kept, and opens again with
 * its own workspace. Until then it stays in view. False as above.
 */
export async function closeForWorkspaceChange(): Promise<boolean> {
  // What isn't kept either has to be given up first.
  const isKept = await openDocument.value?.storeIfFolderMissing().catch(() => false);
  return isKept || closeDocument();
}

/** To be called in a moment in which nothing of it is unsaved, or somebody sees to that. */
function hideDocument(document: OpenDocument | null): void {
  if (!document || openDocument.value !== document) return;
  openDocument.value = null;
  // The page may go while a folder is still being missed.
  document.storeUnsaved().catch(() => {});
  // Its last word may still be put together there.
  contentBox.current?.blur();
  returnFocusTo(document.file().id);
  // An input method writes on in whatever text is there, with or without the focus.
  drawNow();
}

/** Whether nothing that was written in the workspace waits to be saved. Null where that has to be tried again. */
let unsavedTextSettled: Promise<boolean> | null = null;

/** The text that was being written when the window or the workspace went. */
export async function reopenUnsaved(): Promise<void> {
  unsavedTextSettled = null;
  await settleUnsavedText();
}

/** There is room for one such text: it has to be safe before somebody writes another. */
function settleUnsavedText(): Promise<boolean> {
  if (unsavedTextSettled) return unsavedTextSettled;
  const tried = openUnsavedText();
  const end = (isDone: boolean) => {
    if (!isDone && unsavedTextSettled === tried) unsavedTextSettled = null;
  };
  tried.then(end, () => end(false));
  unsavedTextSettled = tried;
  return tried;
}

async function openUnsavedText(): Promise<boolean> {
  const { files, conversations } = desk.value;
  await saveLeftDocument();
  const unsaved = await conversations.readUnsaved();
  if (!files || !unsaved) return true;
  await files.refresh();
  const file = files.find({ id: unsaved.fileId, relative_path: unsaved.path });
  // The list may still have one that is gone.
  const document = file && (await readDocument(file, { files, conversations }, unsaved).catch(() => null));
  // It waits for whoever comes back to the workspace.
  if (desk.value.files !== files) return true;
  if (!document) return saveUnsavedAsCopy(unsaved, { files, conversations });
  if (document.isChanged()) {
    openDocument.value = document;
    showTab('files');
    // Where the file has changed since, it is told at once.
    void document.saveOrNotify();
  } else document.clearUnsaved();
  return true;
}

/** Beside its file, which can't be read any more. */
async function saveUnsavedAsCopy(unsaved: UnsavedText, { files, conversations }: OpenCase): Promise<boolean> {
  const { name, path = name, text } = unsaved;
  try {
    const copy = await files.create(path, text);
    notify(`《${name}》已不在原处，${wordsForCopy(copy)}`);
  } catch (error) {
    // The file may well be there once the folder is back.
    if (isCausedBy(error, 'WORKSPACE_UNAVAILABLE')) throw error;
    const { message } = error as Error;
    askToConfirm(`您上次在《${name}》里写的文字还没有保存。${message}`, '放弃改动', async () =>
      conversations.forgetUnsaved(),
    );
    return false;
  }
  conversations.forgetUnsaved();
  return true;
}

/** What somebody has written since he left for another workspace, where nothing of that is shown. */
async function saveLeftDocument(): Promise<void> {
  const { value: document } = openDocument;
  if (!document || document.files === desk.value.files) return;
  hideDocument(document);
  try {
    await document.save().catch(document.storeUnsaved);
  } catch (error) {
    openDocument.value = document;
    throw error;
  }
  if (document.isChanged()) notify(`《${document.file().name}》还没有保存，您写的文字留在它的工作空间里`);
  else startFinalCheck(document);
}

async function readDocument(opened: CaseFile, openCase: OpenCase, unsaved: UnsavedText | null = null) {
  const { files } = openCase;
  const ownWords = await files.readOwnWords(opened.id);
  const content = signal(await readContent(opened, files, unsaved));
  const isOpen = (): boolean => openDocument.value?.content === content;
  const field = {
    get current() {
      return isOpen() ? contentBox.current : null;
    },
  };
  const safekeeping = createSafekeeping(opened, openCase, { content, field, ownWords }, unsaved);
  const { text, file, isChanged, copyNotice, showFileChanges, save, clearUnsaved } = safekeeping;
  let listedVersion = file().version;

  async function discardChanges(): Promise<void> {
    // Since the user was asked, it may have been put away, and stand here again.
    if (!isOpen()) return;
    hideDocument(openDocument.value);
    clearUnsaved();
  }

  async function saveOrNotify(): Promise<void> {
    // What was put away loses the focus as it goes from view, and may be open anew by then.
    if (!isOpen()) return;
    // The focus also leaves the text for the question what to do with it, which may be answered by then.
    await save().catch(
      ({ message }: Error) =>
        notice.value?.isQuestion ||
        !isOpen() ||
        notify(message, isChanged() ? '放弃改动' : '', discardChanges),
    );
  }

  /** The text is in no file, so it is offered again where that fails. */
  function offerToSave(reason: string, written: OpenText): void {
    notify(reason, '留下文字', async () => {
      const copy = await files
        .create(file().relative_path, written.current)
        .catch(({ message }: Error) => offerToSave(message, written));
      if (copy) notify(wordsForCopy(copy));
    });
  }

  return {
    ...safekeeping,
    files,
    content,
    /** To be called with each change of the list. */
    async handleListChange(): Promise<void> {
      if (file().version === listedVersion) return;
      listedVersion = file().version;
      try {
        // While words are being written, it is too early to tell.
        if (!(await showFileChanges())) listedVersion = '';
      } catch {
        // A file that is gone for the moment stays in view, and so does what has no room beside it.
        if (text()?.isOverwritten()) await saveOrNotify();
      }
    },
    saveOrNotify,
    discardChanges,
    /**
     * To be called once it is closed. The file may have been renamed or deleted on purpose, so it isn't written anew. False
     * where the user is asked.
     */
    async runFinalCheck(): Promise<boolean> {
      const written = text();
      if (!written?.canChange) return true;
      const error = await showFileChanges().then(
        () => null,
        (failure: Error) => failure,
      );
      const name = `《${file().name}》`;
      if (isCausedBy(error, 'FILE_NOT_FOUND') && written.current) offerToSave(`${name}已不在原处`, written);
      else if (error && isChanged())
        offerToSave(`您在${name}里写的文字还没有保存。${error.message}`, written);
      else {
        if (copyNotice()) notify(copyNotice());
        return true;
      }
      clearUnsaved();
      return false;
    },
  };
}
