// Keeps what is written in an open file safe: in that file or, where another program has changed or taken that, in one
// beside it; until it is saved there, in the host's sealed cache.
import { signal } from '@preact/signals';
import type { Desk } from '../desk.ts';
import { isCausedBy, isTooLongToKeep, wordsForWorkspaceFailure } from '../failures.ts';
import { notify } from '../notices.ts';
import { sharedWork } from '../sharedWork.ts';
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import type { OpenText, UnsavedText } from './openText.ts';

/** A workspace with its files, and with what is kept for it. */
export type OpenCase = Pick<Desk, 'conversations'> & { readonly files: CaseFiles };

const KEPT_AFTER_MS = 1000;
/** Until then, whoever presses a button means what stood there before. */
const READ_AFTER_MS = 500;

interface ShownText {
  /** Null for files that can't be written here. */
  text(): OpenText | null;
  /** What others have written over, as long as it is offered. */
  offered(): readonly OpenText[];
  /** Until then an input method has its letters in the place of the Chinese word. */
  wordEnded(): Promise<void>;
  /** Shows what another program has written in the file. False where something is unsaved, and stays in view. */
  readAnew(): Promise<boolean>;
}

export function safekeepingOf(
  opened: CaseFile,
  { files, conversations }: OpenCase,
  { text, offered, wordEnded, readAnew }: ShownText,
  unsaved: UnsavedText | null,
) {
  /** Another one once its text was saved beside it. */
  let file = opened;
  /** Why, in words for the user. */
  const reason = signal('');
  let movedAt = Number.NEGATIVE_INFINITY;
  const once = sharedWork();
  let timer = 0;
  let isKept = unsaved !== null;

  /** As it is called by now. */
  const current = () => files.listed.value.find(({ id }) => id === file.id) ?? file;
  const isChanged = () => text()?.isChanged() === true;
  /** Where it isn't in the file that was opened any more. */
  const whereabouts = () => reason.value && `${reason.value}，${wordsForCopy(current())}`;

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
        .catch(async (error) => {
          if (!isCausedBy(error, 'VERSION_CONFLICT')) throw error;
          if (!(await readAnew())) await saveBeside('已在别处改动');
        });
    }
  }

  async function saveBeside(event: string): Promise<void> {
    const before = current();
    await text()!.save(async (content) => {
      file = await files.create(before.relative_path, content);
      return file.version;
    });
    reason.value = `《${before.name}》${event}`;
    movedAt = performance.now();
    await saveChanges();
  }

  const save = () => once(saveChanges);

  /** Until it is saved, the text lies in the host's sealed cache: each save costs an earlier version its place. */
  async function keep(): Promise<void> {
    clearTimeout(timer);
    const left = isChanged() ? [text()!, ...offered()] : offered();
    if (left.length === 0) return forget();
    isKept = true;
    const { id, name } = current();
    await conversations.keepUnsaved(left.map((one) => ({ fileId: id, name, ...one.unsaved() })));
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
    whereabouts,
    save,
    /** For what is meant for this very file. False where the text has only just gone to another, which is told. */
    async saveInPlace(): Promise<boolean> {
      const { id } = file;
      await save();
      if (file.id === id && performance.now() - movedAt >= READ_AFTER_MS) return true;
      notify(whereabouts());
      return false;
    },
    /** Fails where the file has another text by now, which is shown. Unsaved words meet it as they're saved. */
    async saveAndCompare(): Promise<void> {
      const shown = text();
      if (shown && !isChanged()) await readAnew();
      if (text() !== shown) throw new Error(wordsForWorkspaceFailure('VERSION_CONFLICT'));
      await save();
    },
    /** Also where the file is gone. */
    async saveSomewhere(): Promise<void> {
      await save().catch(async (error) => {
        if (!isCausedBy(error, 'FILE_NOT_FOUND')) throw error;
        await once(() => saveBeside('已不在原处'));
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

export const wordsForCopy = ({ name }: CaseFile) => `您写的文字存成了《${name}》`;

function notifyUnkept(error: Error): void {
  notify(isTooLongToKeep(error) ? '这份文件太长，请随时自己保存' : error.message);
}
