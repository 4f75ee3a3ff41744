// Keeps what is written in an open file safe: in that file or, until it is saved there, in the host's sealed cache. What
// another program has overwritten is offered until the user has kept or declined it.
import { signal } from '@preact/signals';
import type { UserErrorCode } from '../../../host/localWorkspace/store/errors.ts';
import type { Desk } from '../desk.ts';
import { isTooLongToKeep, wordsForWorkspaceFailure } from '../failures.ts';
import { notify } from '../notices.ts';
import { pause } from '../pause.ts';
import type { CaseFile, CaseFiles, FileVersion } from './caseFiles.ts';
import { linesOnlyIn } from './lines.ts';
import { type OpenText, type OverwrittenText, stillMissingIn } from './openText.ts';

/** A workspace with its files, and with what is kept for it. */
export type OpenCase = Pick<Desk, 'conversations'> & { readonly files: CaseFiles };

const KEPT_AFTER_MS = 1000;
const SEEN_AFTER_MS = 500;

interface ShownText {
  /** Null for files that can't be written here. */
  text(): OpenText | null;
  /** Shows another text that stands in the file by now, and tells whether one does. */
  readAnew(isRefused?: boolean): Promise<boolean>;
}

export function safekeepingOf(
  opened: CaseFile,
  { files, conversations }: OpenCase,
  { text, readAnew }: ShownText,
  wasKept: boolean,
) {
  /** Another one once its text was saved beside it. */
  let file = opened;
  let saving: Promise<void> | null = null;
  let timer = 0;
  let isKept = wasKept;
  const overwritten = signal<readonly OverwrittenText[]>(text()?.overwritten ?? []);
  /** Lines of this file, also those that are gone. */
  const writtenHere = new Set<string>();

  /** As it is called by now. */
  const current = () => files.listed.value.find(({ id }) => id === file.id) ?? file;
  const isChanged = () => text()?.isChanged() === true;
  const isAllSafe = () => !isChanged() && overwritten.peek().length === 0;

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
      if (!isChanged()) return endSaving();
      await text()!
        .save((content, version) => files.write(file.id, content, version))
        .catch(async (error) => {
          if (!isCausedBy(error, 'VERSION_CONFLICT')) throw error;
          if (!(await readAnew(true))) return;
          // Whoever has asked for something by then hasn't seen the other text.
          await pause(SEEN_AFTER_MS);
          throw conflict();
        });
    }
  }

  function endSaving(): void {
    keep().catch(() => {});
    // The list may have told meanwhile what another program has written since.
    if (text() && text()!.unsaved().version !== current().version) readAnew().catch(() => {});
  }

  const conflict = () =>
    new Error(wordsForWorkspaceFailure('VERSION_CONFLICT'), { cause: 'VERSION_CONFLICT' });

  async function saveBeside(): Promise<void> {
    await text()!.save(async (content) => {
      file = await saveApart(files, current(), content, GONE);
      return file.version;
    });
    await saveChanges();
  }

  const save = () => once(saveChanges);

  /** Until it is saved, the text lies in the host's sealed cache: each save costs an earlier version its place. */
  async function keep(): Promise<void> {
    clearTimeout(timer);
    if (isAllSafe()) return forget();
    isKept = true;
    const { id, name } = current();
    await conversations.keepUnsaved({
      fileId: id,
      name,
      ...text()!.unsaved(),
      overwritten: overwritten.peek(),
    });
  }

  function forget(): void {
    clearTimeout(timer);
    if (isKept) conversations.forgetUnsaved();
    isKept = false;
  }

  return {
    current,
    isChanged,
    isAllSafe,
    overwritten,
    save,
    /** For whoever relies on the file. What is written is compared as it is written, and mustn't wait. */
    async saveAndCompare(): Promise<void> {
      if (text() && !isChanged() && (await readAnew())) throw conflict();
      await save();
    },
    /** Also where the file is gone. */
    saveSomewhere: (): Promise<void> =>
      save().catch(async (error) => {
        if (!isCausedBy(error, 'FILE_NOT_FOUND')) throw error;
        await once(saveBeside);
      }),
    keep,
    /** False where it couldn't be saved for another reason. Fails where the text is too long for that. */
    async keepWithoutFolder(error: unknown): Promise<boolean> {
      const isFolderMissing = isCausedBy(error, 'WORKSPACE_UNAVAILABLE');
      if (isFolderMissing) await keep();
      return isFolderMissing;
    },
    forget,
    noteChange(): void {
      clearTimeout(timer);
      timer = setTimeout(() => keep().catch(notifyUnkept), KEPT_AFTER_MS);
    },

    /** To be called before another text takes the place of what stands here. */
    noteOverwritten(next: string, versions: readonly FileVersion[]): void {
      const last = text()!;
      for (const line of linesOnlyIn(last.current, [last.read])) writtenHere.add(line);
      const missing = linesOnlyIn(last.current, [next, ...last.statesIn(versions)]);
      const lines = [...missing].filter((line) => writtenHere.has(line));
      overwritten.value = stillMissingIn(next, [...overwritten.peek(), { text: last.current, lines }]);
    },
    async saveOverwritten(): Promise<void> {
      for (let [first] = overwritten.peek(); first; [first] = overwritten.peek()) {
        await saveApart(files, current(), first.text);
        overwritten.value = overwritten.peek().slice(1);
      }
      keep().catch(() => {});
    },
    async declineOverwritten(): Promise<void> {
      overwritten.value = [];
      keep().catch(() => {});
    },
  };
}

/** Why a text is saved apart. */
export const GONE = '已不在原处';

/** Beside its file or, where that folder has gone too, in the workspace's own. */
export async function saveApart(
  files: CaseFiles,
  { name, relative_path = name }: { readonly name: string; readonly relative_path?: string },
  text: string,
  reason = '',
): Promise<CaseFile> {
  const folder = relative_path.slice(0, -name.length - 1);
  const created = await files.create(name, text, folder).catch(() => files.create(name, text));
  notify(`${reason && `《${name}》${reason}，`}您写的文字存成了《${created.name}》`);
  return created;
}

export const isCausedBy = (error: unknown, code: UserErrorCode): boolean =>
  error instanceof Error && String(error.cause).endsWith(code);

function notifyUnkept(error: Error): void {
  notify(isTooLongToKeep(error) ? '这份文件太长，请随时自己保存' : error.message);
}
