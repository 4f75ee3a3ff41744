// Opens and closes files in the files tab. Closing a file saves its text first. If that fails, the file stays open, and
// the user can discard his changes.
import { effect, signal } from '@preact/signals';
import { createRef } from 'preact';
import { desk } from '../activeWorkspace.ts';
import { drawNow } from '../common/drawing.ts';
import { isCausedBy } from '../common/errorTexts.ts';
import { focusWhenDrawn } from '../common/focus.ts';
import { markLatestRequest } from '../common/latestRequest.ts';
import { askToConfirm, notice, notify } from '../common/notices.ts';
import { flushAllSaves } from '../conversation/conversations.ts';
import { showTab } from '../tabs.ts';
import type { CaseFile } from './caseFiles.ts';
import { readContent } from './documentContent.ts';
import type { OpenText, UnsavedText } from './openText.ts';
import { returnFocusTo } from './returnFocus.ts';
import { createSafekeeping, type OpenCase, wordsForCopy } from './safekeeping.ts';

export type OpenDocument = Awaited<ReturnType<typeof readDocument>>;

export const currentDocument = signal<OpenDocument | null>(null);
/** The element that gets the focus when a file opens: the text field or the preview. */
export const contentBox = createRef<HTMLElement>();

const NEW_FILE_NAME = '新文档.txt';

// Unsaved text is stored in the cache when the user leaves or closes the window. Saving it in the file might fail: the
// host may be quitting, or the folder may be missing.
const storeOpenText = () => currentDocument.value?.storeUnsaved().catch(() => {});
addEventListener('blur', storeOpenText);
addEventListener('beforeunload', () => {
  void storeOpenText();
  flushAllSaves();
  currentDocument.value?.save().catch(() => {});
});

effect(() => void currentDocument.value?.handleListChange());

/**
 * Call this when the user wants to open a file. Opening may take long. The returned function returns false if the user
 * has requested something else since, or has left the case.
 */
function markLatestFileRequest(): () => boolean {
  const { files } = desk.value;
  const isLatest = markLatestRequest('file');
  return () => isLatest() && desk.value.files === files;
}

/** Opens a file in the files tab, after the file that is open there has been closed. */
export async function openFile(file: CaseFile): Promise<void> {
  const { activeElement } = document;
  const { files, conversations } = desk.value;
  const isWanted = markLatestFileRequest();
  if (!files || !(await recoverUnsavedText()) || !isWanted() || !(await closeAndCheck())) return;
  // If the same file was closed a moment ago, its text may still have to be saved.
  await finalCheckByFile.get(file.id);
  const opened = await readDocument(file, { files, conversations }).catch((error) => {
    if (isWanted()) throw error;
  });
  if (!opened || !isWanted()) return;
  currentDocument.value = opened;
  showTab('files');
  focusWhenDrawn(contentBox, activeElement);
}

export async function createFile(): Promise<void> {
  const isWanted = markLatestFileRequest();
  const file = await desk.value.files?.create(NEW_FILE_NAME, '');
  if (file && isWanted()) await openFile(file);
}

/** Closes the open file. Returns false if its text couldn't be saved: the user is then asked whether to discard it. */
export function closeDocument(): Promise<boolean> {
  markLatestFileRequest();
  return closeAndCheck();
}

async function closeAndCheck(): Promise<boolean> {
  const { value: document } = currentDocument;
  const isClosed = await saveAndClose();
  if (isClosed && document) startFinalCheck(document);
  return isClosed;
}

/** The running final checks, by file id. A check returns false if the user must decide what happens to his text. */
const finalCheckByFile = new Map<string, Promise<boolean>>();

function startFinalCheck(document: OpenDocument): void {
  const { id } = document.file();
  const check = document.runFinalCheck().finally(() => finalCheckByFile.delete(id));
  finalCheckByFile.set(id, check);
}

/**
 * Closes the open file, and waits for all final checks. Returns false if some text still isn't saved. Called before the
 * user signs out or removes a workspace.
 */
export async function closeAndFinishChecks(): Promise<boolean> {
  return (await closeDocument()) && (await Promise.all(finalCheckByFile.values())).every(Boolean);
}

/** Like `closeDocument`, but doesn't check the file for changes afterwards. */
export async function saveAndClose(): Promise<boolean> {
  const { value: document } = currentDocument;
  const error = await document?.saveSomewhere().catch((failure: Error) => failure);
  if (error) askToConfirm(error.message, '放弃改动', document!.discardChanges);
  else hideDocument(document);
  return !error;
}

/**
 * Called before the user switches to another workspace. If the text can't be saved because the folder is missing, it is
 * stored in the cache, and the file opens again with its workspace. Returns false if the text is neither saved nor
 * stored.
 */
export async function closeForWorkspaceChange(): Promise<boolean> {
  // If the text can't be stored in the cache either, `closeDocument` asks the user whether to give it up.
  const isKept = await currentDocument.value?.storeIfFolderMissing().catch(() => false);
  return isKept || closeDocument();
}

/** Takes the document off the page. Doesn't save its text: do this before or afterwards. */
function hideDocument(document: OpenDocument | null): void {
  if (!document || currentDocument.value !== document) return;
  currentDocument.value = null;
  // The text may be unsaved, for example if the folder is missing. Store it in the cache, in case the page closes.
  document.storeUnsaved().catch(() => {});
  // If the user is still composing a word in the text field, removing the focus finishes the word.
  contentBox.current?.blur();
  returnFocusTo(document.file().id);
  // Remove the text field from the page now: an input method could still write in it, even without the focus.
  drawNow();
}

/** Whether the workspace's stored unsaved text is now open or saved. Null if this must be tried, or tried again. */
let unsavedTextRecovered: Promise<boolean> | null = null;

/** Opens the text that wasn't saved when the window was closed or the workspace was left. */
export async function reopenUnsaved(): Promise<void> {
  unsavedTextRecovered = null;
  await recoverUnsavedText();
}

/**
 * Opens or saves the unsaved text that is stored for the workspace. The cache has room for one such text, so this must
 * succeed before the user writes another.
 */
function recoverUnsavedText(): Promise<boolean> {
  if (unsavedTextRecovered) return unsavedTextRecovered;
  const tried = openUnsavedText();
  const resetIfFailed = (isDone: boolean) => {
    if (!isDone && unsavedTextRecovered === tried) unsavedTextRecovered = null;
  };
  tried.then(resetIfFailed, () => resetIfFailed(false));
  unsavedTextRecovered = tried;
  return tried;
}

async function openUnsavedText(): Promise<boolean> {
  const { files, conversations } = desk.value;
  await saveLeftDocument();
  const unsaved = await conversations.readUnsaved();
  if (!files || !unsaved) return true;
  await files.refresh();
  const file = files.find({ id: unsaved.fileId, relative_path: unsaved.path });
  // The list may still contain a file that no longer exists.
  const document = file && (await readDocument(file, { files, conversations }, unsaved).catch(() => null));
  // If the user has left the workspace, the text stays in the cache until he returns.
  if (desk.value.files !== files) return true;
  if (!document) return saveUnsavedAsCopy(unsaved, { files, conversations });
  if (document.isChanged()) {
    currentDocument.value = document;
    showTab('files');
    // Save now: if another program has changed the file since, the user learns this at once.
    void document.saveOrNotify();
  } else document.clearUnsaved();
  return true;
}

/** Saves the unsaved text in a new file, because the original file can't be read any more. */
async function saveUnsavedAsCopy(unsaved: UnsavedText, { files, conversations }: OpenCase): Promise<boolean> {
  const { name, path = name, text } = unsaved;
  try {
    const copy = await files.create(path, text);
    notify(`《${name}》已不在原处，${wordsForCopy(copy)}`);
  } catch (error) {
    // If the whole folder is missing, keep the text in the cache: the file may be there again when the folder is back.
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

/** Closes and saves a document that is still open although the user has switched to another workspace. */
async function saveLeftDocument(): Promise<void> {
  const { value: document } = currentDocument;
  if (!document || document.files === desk.value.files) return;
  hideDocument(document);
  try {
    await document.save().catch(document.storeUnsaved);
  } catch (error) {
    currentDocument.value = document;
    throw error;
  }
  if (document.isChanged()) notify(`《${document.file().name}》还没有保存，您写的文字留在它的工作空间里`);
  else startFinalCheck(document);
}

async function readDocument(opened: CaseFile, openCase: OpenCase, unsaved: UnsavedText | null = null) {
  const { files } = openCase;
  const ownWords = await files.readOwnWords(opened.id);
  const content = signal(await readContent(opened, files, unsaved));
  const isOpen = (): boolean => currentDocument.value?.content === content;
  const field = {
    get current() {
      return isOpen() ? contentBox.current : null;
    },
  };
  const safekeeping = createSafekeeping(opened, openCase, { content, field, ownWords }, unsaved);
  const { text, file, isChanged, copyNotice, showFileChanges, save, clearUnsaved } = safekeeping;
  let listedVersion = file().version;

  async function discardChanges(): Promise<void> {
    // Since the user was asked, the document may have been closed and opened again.
    if (!isOpen()) return;
    hideDocument(currentDocument.value);
    clearUnsaved();
  }

  async function saveOrNotify(): Promise<void> {
    // When a document closes, its text field loses the focus. By then, the same file may already be open again.
    if (!isOpen()) return;
    // The text field also loses the focus when the user is asked what to do with the text. Don't replace that question
    // by a notice, and show none if he has already decided.
    await save().catch(
      ({ message }: Error) =>
        notice.value?.isQuestion ||
        !isOpen() ||
        notify(message, isChanged() ? '放弃改动' : '', discardChanges),
    );
  }

  /** Offers to save text that isn't in any file. If saving fails, offers it again. */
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
    /** Call this after each change in the list of files. If the file has changed, its new content is shown. */
    async handleListChange(): Promise<void> {
      if (file().version === listedVersion) return;
      listedVersion = file().version;
      try {
        // While there is unsaved text, the new content isn't shown. Try again after the next change in the list.
        if (!(await showFileChanges())) listedVersion = '';
      } catch {
        // If the file can't be read at the moment, its text stays on the page. But if another program has overwritten
        // text of the user, try to save that.
        if (text()?.isOverwritten()) await saveOrNotify();
      }
    },
    saveOrNotify,
    discardChanges,
    /**
     * Call this after the document has been closed. Checks whether another program has overwritten text of the user. If
     * the file is gone, the user may have deleted or renamed it, so he is asked before it is created again. Returns
     * false if he is asked.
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
