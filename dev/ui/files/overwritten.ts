// What was written in a file, and stands nowhere else since another program has written over it. It is offered until the
// user has saved or declined it.
import { signal } from '@preact/signals';
import { askFirst, notify } from '../notices.ts';
import type { CaseFile, CaseFiles, FileVersion } from './caseFiles.ts';
import { linesOnlyIn } from './lines.ts';
import type { OpenText } from './openText.ts';

export const OVERWRITTEN = '文件已在别处改动，盖掉了您写的一些文字';

interface OverwrittenFile {
  readonly files: CaseFiles;
  current(): CaseFile;
  /** To be called with each change of the lines. */
  noteChange(): void;
}

export function overwrittenIn({ files, current, noteChange }: OverwrittenFile, text: string, left = '') {
  /** What others have written in the file. */
  const othersLines = [text];
  const lines = signal(linesOnlyIn(left, othersLines));
  let saving: Promise<unknown> = Promise.resolve();

  /** Beside the file. */
  async function save(): Promise<void> {
    const saved = lines.peek();
    const { name, relative_path: path } = current();
    const creating = files
      .create(name, saved, path.slice(0, -name.length - 1))
      // That folder may have gone.
      .catch(() => files.create(name, saved));
    saving = creating.catch(() => {});
    const created = await creating;
    notify(`您写的文字存成了《${created.name}》`);
    // Others may have been overwritten meanwhile.
    lines.value = linesOnlyIn(lines.peek(), [saved]);
    noteChange();
  }

  return {
    lines,
    save,
    /** Whoever closes the file before that would be offered the same lines again. */
    saved: () => saving,
    async decline(): Promise<void> {
      lines.value = '';
      noteChange();
    },
    /** Before it goes from view. False where there is nothing to offer. */
    offerOnceMore(): boolean {
      if (lines.peek()) askFirst(OVERWRITTEN, '留下文字', save);
      return lines.peek() !== '';
    },
    /** To be called before another text takes the place of the one that is shown. */
    note(shown: OpenText, next: string, versions: readonly FileVersion[]): void {
      const saved = shown.saved();
      const inVersions = versions.some(({ version }) => version === saved.version) ? saved.text : '';
      const written = `${lines.peek()}\n${shown.current}`;
      lines.value = linesOnlyIn(written, [next, inVersions, ...othersLines]);
      othersLines.push(linesOnlyIn(next, [written]));
    },
  };
}
