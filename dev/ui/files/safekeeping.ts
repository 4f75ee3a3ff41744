// Keeps what is written in an open file safe while others write there, too: in that file or, where it would go, in one
// beside it; until it is saved there, in the host's sealed cache.
import { type Signal, signal } from '@preact/signals';
import type { RefObject } from 'preact';
import type { Desk } from '../desk.ts';
import { isCausedBy, isTooLongToKeep, wordsForWorkspaceFailure } from '../failures.ts';
import { replaceField } from '../frame/textField.ts';
import { runAfterComposition } from '../frame/word.ts';
import { notify } from '../notices.ts';
import { areCopies, type CaseFile, type CaseFiles, type FileVersion } from './caseFiles.ts';
import { type Content, readContent, shownHash } from './documentContent.ts';
import type { OpenText, UnsavedText } from './openText.ts';
import { rememberOwnVersion } from './ownVersions.ts';
import { OwnWords } from './ownWords.ts';

/** A workspace with its files, and with what is kept for it. */
export type OpenCase = Pick<Desk, 'conversations'> & { readonly files: CaseFiles };

const STORE_DELAY_MS = 1000;
/** Until then, whoever presses a button means what stood there before. */
const NOTICE_READ_MS = 500;

/** The last one that was made beside the file. */
interface Copy {
  readonly file: CaseFile;
  /** In words for the user. */
  readonly reason: string;
  readonly madeAt: number;
}

interface ShownDocument {
  readonly content: Signal<Content>;
  /** Null unless it is in view. */
  readonly field: RefObject<HTMLElement | null>;
  /** In the file. */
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
  /** The one that was asked for last. Each waits for those before. */
  let saving = Promise.resolve();
  let isNextSaveWaiting = false;
  let timer = 0;
  let isKept = unsaved !== null;

  const text = (): OpenText | null => {
    const shown = content.peek();
    return shown.kind === 'text' ? shown.text : null;
  };
  const isChanged = () => text()?.isChanged() === true;

  /** As it was last listed. */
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

  /** Until then an input method has its letters in the place of the Chinese word. */
  const waitForComposition = () =>
    new Promise<void>((resolve) => runAfterComposition(field.current, resolve));

  async function readVersions(): Promise<void> {
    versions.value = await files.listVersions(file().id);
  }

  /** Shows what another program has written in the file. False where something is in no file then, and stays in view. */
  async function rereadFile(): Promise<boolean> {
    const version = text()?.savedState().version;
    const next = await readContent(file(), files);
    await readVersions();
    await waitForComposition();
    const shown = text();
    if (shown && next.kind === 'text') {
      if (shown.adoptIfSame(next.text.savedState())) return true;
      // What was read is older than what was saved or shown meanwhile.
      if (shown.savedState().version !== version) return rereadFile();
      if (isChanged()) return false;
      const isInVersions = versions.peek().some(({ version }) => version === shown.savedState().version);
      if (!isInVersions && currentOwnWords.areLost(shown.current, next.text.current)) {
        shown.markOverwritten();
        // A closed text must not take the place of another one in the cache.
        if (field.current) storeUnsavedSoon();
        return false;
      }
      currentOwnWords.markChanged(shown.current, next.text.current);
    }
    if ('read' in next) next.shownHash = shownHash(content.peek()) ?? next.shownHash;
    replaceField(field, () => {
      content.value = next;
    });
    return true;
  }

  /** For whoever isn't saving. Only where somebody is writing here, the other text isn't shown yet. */
  async function showFileChanges(): Promise<boolean> {
    // Only then is it known which words the user has saved.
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
   * What stands there now: each save costs an earlier version its place, so what is written meanwhile waits until somebody
   * asks again. One save is enough for all who ask before it begins, or for the same text.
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

  /** Its writer goes on there. Whoever has written nothing since his last save sees what the others have written. */
  async function saveAsCopy(reason: string): Promise<void> {
    const original = file();
    const shown = text()!;
    let copyFile = original;
    const { saved } = await shown.save(async (content) => {
      copyFile = await findOrCreateCopy(content);
      return copyFile.version;
    });
    copy.value = { file: copyFile, reason: `《${original.name}》${reason}`, madeAt: performance.now() };
    // A question that has the file comes back, also where its former text is there again.
    rememberOwnVersion({ ...original, content_hash: copyFile.content_hash });
    // They stand elsewhere, too.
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
   * One that holds the same is enough: a folder that is synchronised may go back and forth, and the page may have gone
   * before it heard of its copy.
   */
  async function findOrCreateCopy(content: string): Promise<CaseFile> {
    const { relative_path: path } = file();
    for (const copy of files.listed.value.filter(({ relative_path }) => areCopies(relative_path, path))) {
      // The list may still have one that is gone.
      const found = await files.read(copy.id).catch(() => null);
      if (found && new TextDecoder('utf-8', { ignoreBOM: true }).decode(found.bytes) === content) return copy;
    }
    return files.create(path, content);
  }

  /** Unsaved words meet what others have written as they're saved. */
  async function syncWithFile(): Promise<void> {
    const isSaved = text() && !isChanged() && (await showFileChanges());
    if (!isSaved) await save();
  }

  /** Until it is saved, the text lies in the host's sealed cache. */
  async function storeUnsaved(): Promise<void> {
    stopTimer();
    if (!isChanged()) return clearUnsaved();
    isKept = true;
    const { id, name, relative_path: path } = file();
    await conversations.keepUnsaved({ fileId: id, name, path, ...text()!.unsaved() });
  }

  /** Whoever writes without a pause has it kept, too. */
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

  /** To whoever hasn't been told of it yet. */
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
    /** What the user has put back is as good as written by him. */
    async showRestoredText(): Promise<void> {
      const before = text()?.current;
      await showFileChanges();
      if (before !== undefined) markSaved(before, text()!.current);
    },
    save,
    /** For what is meant for this very file. False where the text has only just gone to another, which is told. */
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
    /** Fails where the file has another text by now, which is shown. */
    async saveAndCompare(): Promise<void> {
      const shown = text();
      await syncWithFile();
      if (text() !== shown)
        throw new Error(takeNewCopyNotice() || wordsForWorkspaceFailure('VERSION_CONFLICT'));
    },
    /** Also where the file is gone. It ends in a moment in which nothing is unsaved: nothing is awaited after the last look. */
    async saveSomewhere(): Promise<void> {
      do await runSerially(() => saveChanges(true));
      while (isChanged());
    },
    storeUnsaved,
    /** False where it is saved, or can't be for another reason. Fails where the text is too long for that. */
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
  notify(isTooLongToKeep(error) ? '这份文件太长，请随时自己保存' : error.message);
}
