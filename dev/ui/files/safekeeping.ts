// Keeps what is written in an open file safe: in that file or, until it is saved there, in the host's sealed cache. What
// another program has overwritten is kept there, too, until the user has saved or declined it.
import type { UserErrorCode } from '../../../host/localWorkspace/store/errors.ts';
import type { Desk } from '../desk.ts';
import { isTooLongToKeep, wordsForWorkspaceFailure } from '../failures.ts';
import { notify } from '../notices.ts';
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import type { OpenText, UnsavedText } from './openText.ts';
import { overwrittenIn } from './overwritten.ts';

/** A workspace with its files, and with what is kept for it. */
export type OpenCase = Pick<Desk, 'conversations'> & { readonly files: CaseFiles };

const KEPT_AFTER_MS = 1000;

interface ShownText {
  /** Null for files that can't be written here. */
  text(): OpenText | null;
  /** Until then an input method has its letters in the place of the Chinese word. */
  wordEnded(): Promise<void>;
  /** Shows what another program has written in the file. */
  readAnew(isRefused: boolean): Promise<void>;
}

export function safekeepingOf(
  opened: CaseFile,
  { files, conversations }: OpenCase,
  { text, wordEnded, readAnew }: ShownText,
  unsaved: UnsavedText | null,
) {
  /** Another one once its text was saved beside it. */
  let file = opened;
  let saving: Promise<void> | null = null;
  let timer = 0;
  let isKept = unsaved !== null;

  /** As it is called by now. */
  const current = () => files.listed.value.find(({ id }) => id === file.id) ?? file;
  const overwritten = overwrittenIn(
    { files, current, noteChange },
    text()?.saved().text ?? '',
    unsaved?.overwritten,
  );
  const isChanged = () => text()?.isChanged() === true;
  const isSafe = () => !isChanged() && !overwritten.lines.peek();

  /** Whoever asks meanwhile waits for the same. */
  function once(work: () => Promise<void>): Promise<void> {
    saving ??= work().finally(() => {
      saving = null;
    });
    return saving;
  }

  /**
   * Somebody may go on writing meanwhile, so it ends in a moment in which nothing is unsaved: nothing is awaited after the
   * last look.
   */
  async function saveChanges(): Promise<void> {
    for (;;) {
      await wordEnded();
      if (!isChanged()) return void keep().catch(() => {});
      await text()!
        .save((content, version) => files.write(file.id, content, version))
        .catch((error) => {
          if (!isCausedBy(error, 'VERSION_CONFLICT')) throw error;
          return compare(true);
        });
    }
  }

  /** Fails where another text stands in the file by now, which is shown then. */
  async function compare(isRefused = false): Promise<void> {
    const before = text();
    if (!before) return;
    await readAnew(isRefused);
    if (text() !== before) throw new Error(wordsForWorkspaceFailure('VERSION_CONFLICT'));
  }

  async function saveBeside(): Promise<void> {
    await text()!.save(async (content) => {
      file = await saveApart(files, { name: current().name, text: content });
      return file.version;
    });
    await saveChanges();
  }

  const save = () => once(saveChanges);

  /** Until it is saved, the text lies in the host's sealed cache: each save costs an earlier version its place. */
  async function keep(): Promise<void> {
    clearTimeout(timer);
    if (isSafe()) return forget();
    isKept = true;
    const { id, name } = current();
    const left = { ...text()!.unsaved(), overwritten: overwritten.lines.peek() };
    await conversations.keepUnsaved({ fileId: id, name, ...left });
  }

  function noteChange(): void {
    clearTimeout(timer);
    timer = setTimeout(() => keep().catch(notifyUnkept), KEPT_AFTER_MS);
  }

  function forget(): void {
    clearTimeout(timer);
    if (isKept) conversations.forgetUnsaved();
    isKept = false;
  }

  return {
    current,
    isChanged,
    isSafe,
    overwritten,
    save,
    /** For whoever relies on the file. What is written is compared as it is written, and mustn't wait. */
    async saveAndCompare(): Promise<void> {
      if (!isChanged()) await compare();
      await save();
    },
    /** Also where the file is gone. */
    async saveSomewhere(): Promise<void> {
      await overwritten.saved();
      await save().catch(async (error) => {
        if (!isCausedBy(error, 'FILE_NOT_FOUND')) throw error;
        await once(saveBeside);
      });
    },
    keep,
    /** False where it is saved, or can't be for another reason. Fails where the text is too long for that. */
    async keepWithoutFolder(): Promise<boolean> {
      const error = await save().catch((failure: Error) => failure);
      const isFolderMissing = isCausedBy(error, 'WORKSPACE_UNAVAILABLE');
      if (isFolderMissing) await keep();
      return isFolderMissing;
    },
    forget,
    noteChange,
  };
}

/** For text whose file another program has renamed or deleted. */
export async function saveApart(
  files: CaseFiles,
  { name, text }: { readonly name: string; readonly text: string },
): Promise<CaseFile> {
  const created = await files.create(name, text);
  notify(`《${name}》已不在原处，您写的文字存成了《${created.name}》`);
  return created;
}

export const isCausedBy = (error: unknown, code: UserErrorCode): boolean =>
  error instanceof Error && String(error.cause).endsWith(code);

function notifyUnkept(error: Error): void {
  notify(isTooLongToKeep(error) ? '这份文件太长，请随时自己保存' : error.message);
}
