// Protects what the user writes in an open file while other programs change the same file. The text is saved in that
// file or, if it would be lost there, in a copy beside it. Until it is saved, it is stored in the host's encrypted
// cache.
import { type Signal, signal } from '@preact/signals';
import type { RefObject } from 'preact';
import type { Desk } from '../activeWorkspace.ts';
import { isCausedBy, isTooLongToSaveError, wordsForWorkspaceFailure } from '../common/errorTexts.ts';
import { runAfterComposition } from '../common/inputMethod.ts';
import { notify } from '../common/notices.ts';
import { replaceField } from '../common/textField.ts';
import { areCopies, type CaseFile, type CaseFiles, type FileVersion } from './caseFiles.ts';
import { type Content, readContent, shownHash } from './documentContent.ts';
import type { OpenText, UnsavedText } from './openText.ts';
import { OwnWords } from './ownWords.ts';
import { rememberUserVersion } from './userVersions.ts';

/** The files and conversations of an open workspace. */
export type OpenCase = Pick<Desk, 'conversations'> & { readonly files: CaseFiles };

const STORE_DELAY_MS = 1000;
/**
 * How long the user needs to notice that his text was saved in a copy. An earlier click was meant for the original
 * file.
 */
const NOTICE_READ_MS = 500;

/** A copy that was created beside the file, because the text couldn't be saved in the file itself. */
interface Copy {
  readonly file: CaseFile;
  /** Why the copy was made, in words for the user. */
  readonly reason: string;
  readonly madeAt: number;
}

interface ShownDocument {
  readonly content: Signal<Content>;
  /** The element that shows the document. Its `current` is null while the document isn't on the page. */
  readonly field: RefObject<HTMLElement | null>;
  /** The words that the user has added to the file. */
  readonly ownWords: OwnWords;
}

export function createSafekeeping(
  opened: CaseFile,
  { files, conversations }: OpenCase,
  { content, field, ownWords }: ShownDocument,
  unsaved: UnsavedText | null,
) {
  let currentFile = opened;
  let currentOwnWords = ownWords;
  const versions = signal<readonly FileVersion[]>([]);
  const copy = signal<Copy | null>(null);
  let announcedCopy: Copy | null = null;
  /** The last requested save. Each save waits for the earlier ones. */
  let saving = Promise.resolve();
  let isNextSaveWaiting = false;
  let timer = 0;
  let isKept = unsaved !== null;

  const text = (): OpenText | null => {
    const shown = content.peek();
    return shown.kind === 'text' ? shown.text : null;
  };
  const isChanged = () => text()?.isChanged() === true;

  /** Returns the file as it is in the list now. It may have a new name or id. */
  function file(): CaseFile {
    const { id } = currentFile;
    currentFile = files.find(currentFile) ?? currentFile;
    if (currentFile.id !== id) files.keepOwnWords(currentFile.id, currentOwnWords);
    return currentFile;
  }

  function copyNotice(): string {
    const { value: made } = copy;
    return made ? `${made.reason}，${wordsForCopy(files.find(made.file) ?? made.file)}` : '';
  }

  /** Until the user has finished a word in the input method, the text contains letters instead of the Chinese word. */
  const waitForComposition = () =>
    new Promise<void>((resolve) => runAfterComposition(field.current, resolve));

  async function readVersions(): Promise<void> {
    versions.value = await files.listVersions(file().id);
  }

  /**
   * Reads the file again, and shows what another program has written. Returns false if this would replace text of the
   * user that isn't in the file. His text then stays on the page.
   */
  async function rereadFile(): Promise<boolean> {
    const version = text()?.savedState().version;
    const next = await readContent(file(), files);
    await readVersions();
    await waitForComposition();
    const shown = text();
    if (shown && next.kind === 'text') {
      if (shown.adoptIfSame(next.text.savedState())) return true;
      // Something was saved or shown while the file was being read, so read it again.
      if (shown.savedState().version !== version) return rereadFile();
      if (isChanged()) return false;
      const isInVersions = versions.peek().some(({ version }) => version === shown.savedState().version);
      if (!isInVersions && currentOwnWords.areLost(shown.current, next.text.current)) {
        shown.markOverwritten();
        // If the document isn't on the page, don't store its text: the cache has room for one text, which may belong to
        // another document.
        if (field.current) storeUnsavedSoon();
        return false;
      }
      currentOwnWords.forgetRemoved(shown.current, next.text.current);
    }
    if ('read' in next) next.shownHash = shownHash(content.peek()) ?? next.shownHash;
    replaceField(field, () => {
      content.value = next;
    });
    return true;
  }

  /** Shows what other programs have written. Returns false if unsaved text of the user must stay on the page. */
  async function showFileChanges(): Promise<boolean> {
    // Wait for the running save: only then does `rereadFile` know which words in the file are the user's own.
    await saving.catch(() => {});
    if (await rereadFile()) return true;
    const isOverwritten = text()!.isOverwritten();
    if (isOverwritten) await save();
    return isOverwritten;
  }

  function markSaved(before: string, saved: string): void {
    currentOwnWords.markSaved(before, saved);
    files.keepOwnWords(currentFile.id, currentOwnWords);
  }

  function runSerially(work: () => Promise<void>): Promise<void> {
    saving = saving.catch(() => {}).then(work);
    return saving;
  }

  /**
   * Saves the text as it is now. Calls share one save if it hasn't begun yet or if the text is the same: each save
   * creates a backup, and the number of backups is limited.
   */
  function save(): Promise<void> {
    if (isNextSaveWaiting || text()?.isBeingSaved()) return saving;
    isNextSaveWaiting = true;
    return runSerially(saveChanges);
  }

  async function saveChanges(mayBeGone = false): Promise<void> {
    await waitForComposition();
    isNextSaveWaiting = false;
    if (isChanged())
      await text()!
        .save((written, version) => files.write(file().id, written, version))
        .then(({ before, saved }) => markSaved(before, saved))
        .catch(async (error) => {
          if (mayBeGone && isCausedBy(error, 'FILE_NOT_FOUND')) return saveAsCopy('已不在原处');
          if (!isCausedBy(error, 'VERSION_CONFLICT')) throw error;
          return (await rereadFile()) ? saveChanges(mayBeGone) : saveAsCopy('已在别处改动');
        });
    void storeUnsaved().catch(notifyStoreFailure);
  }

  /**
   * Saves the user's text in a copy beside the file. Usually, he continues in the copy. But if another program has
   * overwritten text that was already saved, the page then shows that program's text.
   */
  async function saveAsCopy(reason: string): Promise<void> {
    const original = file();
    const shown = text()!;
    let copyFile = original;
    const { saved } = await shown.save(async (content) => {
      copyFile = await findOrCreateCopy(content);
      return copyFile.version;
    });
    copy.value = { file: copyFile, reason: `《${original.name}》${reason}`, madeAt: performance.now() };
    // The original no longer contains what the user wrote. Remember the hash of his text as his version: the host then
    // refuses questions with the original until he attaches it again.
    rememberUserVersion({ ...original, content_hash: copyFile.content_hash });
    // The copy contains the user's words, so they no longer need protection in the original.
    currentOwnWords = new OwnWords();
    files.keepOwnWords(original.id, currentOwnWords);
    if (shown.isOverwritten()) {
      await rereadFile().catch(() => {});
      return;
    }
    currentFile = copyFile;
    markSaved('', saved);
  }

  /**
   * Returns an existing copy with the same text, or creates one. There may be one already: a synchronised folder may
   * switch between two texts several times, or the page may have closed right after the copy was made.
   */
  async function findOrCreateCopy(content: string): Promise<CaseFile> {
    const { relative_path: path } = file();
    for (const copy of files.listed.value.filter(({ relative_path }) => areCopies(relative_path, path))) {
      // The list may still contain a copy that no longer exists.
      const existing = await files.read(copy.id).catch(() => null);
      if (existing && new TextDecoder('utf-8', { ignoreBOM: true }).decode(existing.bytes) === content)
        return copy;
    }
    return files.create(path, content);
  }

  /** If nothing is unsaved, shows what other programs have written in the file. Otherwise, saves the text. */
  async function syncWithFile(): Promise<void> {
    const isSaved = text() && !isChanged() && (await showFileChanges());
    if (!isSaved) await save();
  }

  /** Stores the unsaved text in the host's encrypted cache, or removes it there if everything is saved. */
  async function storeUnsaved(): Promise<void> {
    stopTimer();
    if (!isChanged()) return clearUnsaved();
    isKept = true;
    const { id, name, relative_path: path } = file();
    await conversations.keepUnsaved({ fileId: id, name, path, ...text()!.unsaved() });
  }

  /** A running timer isn't restarted, so the text is also stored while the user writes without a pause. */
  function storeUnsavedSoon(): void {
    timer ||= setTimeout(() => storeUnsaved().catch(notifyStoreFailure), STORE_DELAY_MS);
  }

  function stopTimer(): void {
    clearTimeout(timer);
    timer = 0;
  }

  function clearUnsaved(): void {
    stopTimer();
    if (isKept) conversations.forgetUnsaved();
    isKept = false;
  }

  /** Returns the notice about the last copy, but only once. Then returns an empty string. */
  function takeNewCopyNotice(): string {
    if (announcedCopy === copy.value) return '';
    announcedCopy = copy.value;
    return copyNotice();
  }

  return {
    text,
    versions,
    readVersions,
    file,
    isChanged,
    copyNotice,
    takeNewCopyNotice,
    showFileChanges,
    /** Shows a version that the user has restored. Its words count as written by him. */
    async showRestoredText(): Promise<void> {
      const before = text()?.current;
      await showFileChanges();
      if (before !== undefined) markSaved(before, text()!.current);
    },
    save,
    /**
     * Saves the text before an action that must apply to this file. Returns false, and tells the user, if his text has
     * just been saved in a copy instead.
     */
    async saveInPlace(): Promise<boolean> {
      const before = copy.value;
      await syncWithFile();
      while (isChanged()) await save();
      const { value: made } = copy;
      if (!made || (made === before && performance.now() - made.madeAt >= NOTICE_READ_MS)) return true;
      notify(copyNotice());
      return false;
    },
    syncWithFile,
    /** Saves the text. Throws if another program has changed the file, so that the page now shows another text. */
    async saveAndCompare(): Promise<void> {
      const shown = text();
      await syncWithFile();
      if (text() !== shown)
        throw new Error(takeNewCopyNotice() || wordsForWorkspaceFailure('VERSION_CONFLICT'));
    },
    /**
     * Saves the text, in a copy if the file is gone. Nothing may be unsaved when this ends, so there is no `await`
     * after the last check.
     */
    async saveSomewhere(): Promise<void> {
      do await runSerially(() => saveChanges(true));
      while (isChanged());
    },
    storeUnsaved,
    /**
     * If the text can't be saved because the folder is missing, stores it in the cache and returns true. Throws if that
     * fails, for example because the text is too long.
     */
    async storeIfFolderMissing(): Promise<boolean> {
      const error = await save().catch((failure: Error) => failure);
      const isFolderMissing = isCausedBy(error, 'WORKSPACE_UNAVAILABLE');
      if (isFolderMissing) await storeUnsaved();
      return isFolderMissing;
    },
    clearUnsaved,
    storeUnsavedSoon,
  };
}

export const wordsForCopy = ({ name }: CaseFile) => `您写的文字存成了《${name}》`;

function notifyStoreFailure(error: Error): void {
  notify(isTooLongToSaveError(error) ? '这份文件太长，请随时自己保存' : error.message);
}
