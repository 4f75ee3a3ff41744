// Keeps what is written in an open file safe: in that file or, until it is saved there, in the host's sealed cache.
import type { UserErrorCode } from '../../../host/localWorkspace/store/errors.ts';
import type { Desk } from '../desk.ts';
import { isTooLongToKeep, wordsForWorkspaceFailure } from '../failures.ts';
import { notify } from '../notices.ts';
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import type { OpenText, UnsavedText } from './openText.ts';

/** A workspace with its files, and with what is kept for it. */
export type OpenCase = Pick<Desk, 'conversations'> & { readonly files: CaseFiles };

const KEPT_AFTER_MS = 1000;

/** The text is null for files that can't be written here. */
export function safekeepingOf(
  opened: CaseFile,
  { files, conversations }: OpenCase,
  text: () => OpenText | null,
  wasKept: boolean,
) {
  /** Another one once its text was saved beside it. */
  let file = opened;
  let saving: Promise<void> | null = null;
  let timer = 0;
  let isKept = wasKept;

  /** As it is called by now. */
  const current = () => files.listed.value.find(({ id }) => id === file.id) ?? file;
  const isChanged = () => text()?.isChanged() === true;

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
      // Until then its letters stand in the place of the Chinese word.
      await text()?.wordComposed;
      if (!isChanged()) return forget();
      await text()!
        .save((content, version) => files.write(file.id, content, version))
        .catch((error) => {
          if (!isCausedBy(error, 'VERSION_CONFLICT')) throw error;
          return compare();
        });
    }
  }

  /** Fails where another text stands in the file by now. */
  async function compare(): Promise<void> {
    if (!text()) return;
    const found = await files.read(file.id);
    if (!text()!.isStillIn(found)) throw new Error(wordsForWorkspaceFailure('VERSION_CONFLICT'));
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
    if (!isChanged()) return forget();
    isKept = true;
    const { id, name } = current();
    await conversations.keepUnsaved({ fileId: id, name, ...text()!.unsaved() });
  }

  function forget(): void {
    clearTimeout(timer);
    if (isKept) conversations.forgetUnsaved();
    isKept = false;
  }

  return {
    current,
    isChanged,
    save,
    /** For whoever relies on the file. What is written is compared as it is written, and mustn't wait. */
    saveAndCompare: () =>
      once(async () => {
        if (!isChanged()) await compare();
        await saveChanges();
      }),
    /** Also where the file is gone. */
    saveSomewhere: (): Promise<void> =>
      save().catch(async (error) => {
        if (!isCausedBy(error, 'FILE_NOT_FOUND')) throw error;
        // Somebody else may only have compared.
        if (isChanged()) await once(saveBeside);
      }),
    keep,
    /** False where it is saved, or can't be for another reason. Fails where the text is too long for that. */
    async keepWithoutFolder(): Promise<boolean> {
      const error = await save().catch((failure: Error) => failure);
      const isFolderMissing = isCausedBy(error, 'WORKSPACE_UNAVAILABLE');
      if (isFolderMissing) await keep();
      return isFolderMissing;
    },
    forget,
    noteChange(): void {
      clearTimeout(timer);
      timer = setTimeout(() => keep().catch(notifyUnkept), KEPT_AFTER_MS);
    },
  };
}

/** For text whose file another program has renamed or deleted. */
export async function saveApart(
  files: CaseFiles,
  { name, text }: Pick<UnsavedText, 'name' | 'text'>,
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
