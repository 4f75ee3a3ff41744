// Which files a card is about, in the user's words.
import { cutText } from '../../../src/services/dsh/text.ts';
import type { WorkspaceFileRef } from '../../../src/services/dsh/workspaceResourceRef.ts';
import type { NamedFile, WorkspaceResourceStoreAdapter } from '../resourceContext/index.ts';

/** A card cuts what is longer than it can show, and must not lose the number of files by it. */
const LONGEST_NAME = 80;

/** Of many, the first and how many. */
export function targetOfFiles(files: readonly NamedFile[]): string {
  const [first] = files;
  if (!first) return '';
  const name = cutText(withoutTitleMarks(first.toldName ?? first.name), LONGEST_NAME);
  return `《${name}》${files.length > 1 ? `等 ${files.length} 个文件` : ''}`;
}

/** With them a name could seem to end, and go on in the words of the card. */
const withoutTitleMarks = (name: string) => name.replace(/[《⟪≪]/g, '〈').replace(/[》⟫≫]/g, '〉');

/** For a tool that looks for its file only once it may. Empty where there is none. */
export async function targetOfRef(
  adapter: Pick<WorkspaceResourceStoreAdapter, 'lookupFile'> | null,
  ref: WorkspaceFileRef,
): Promise<string> {
  const found = await adapter?.lookupFile(ref);
  return found?.ok ? targetOfFiles([found.entry]) : '';
}
