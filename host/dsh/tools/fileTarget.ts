// Which files a card is about, in the user's words.
import { DSH_BRIDGE_LIMITS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { cutText } from '../../../src/services/dsh/text.ts';
import type { WorkspaceFileRef } from '../../../src/services/dsh/workspaceResourceRef.ts';
import type { NamedFile, WorkspaceResourceStoreAdapter } from '../resourceContext/index.ts';

/** A card cuts what is longer than it can show, and must not lose the number of files by it. */
const MAX_TARGET_LENGTH = DSH_BRIDGE_LIMITS.maxApprovalSummaryLength;
/** Leaves room for the number. */
const MAX_NAME_LENGTH = 80;

/** Of many, as many names as there is room for, and how many they are. */
export function targetOfFiles(files: readonly NamedFile[]): string {
  const count = files.length > 1 ? `等 ${files.length} 个文件` : '';
  let names = '';
  for (const { name, nameForModel = name } of files) {
    const extendedNames = `${names}${wrapInTitleMarks(nameForModel, MAX_NAME_LENGTH)}`;
    if (extendedNames.length + count.length <= MAX_TARGET_LENGTH) names = extendedNames;
  }
  return names + count;
}

/** With marks of its own a name could seem to end, and go on in the words around it. */
export function wrapInTitleMarks(name: string, maxLength: number): string {
  const plain = name.replace(/[《⟪≪]/g, '〈').replace(/[》⟫≫]/g, '〉');
  return `《${cutText(plain, maxLength)}》`;
}

/** For a tool that looks for its file only once it may. Empty where there is none. */
export async function targetOfRef(
  adapter: Pick<WorkspaceResourceStoreAdapter, 'lookupFile'> | null,
  ref: WorkspaceFileRef,
): Promise<string> {
  const found = await adapter?.lookupFile(ref);
  return found?.ok ? targetOfFiles([found.entry]) : '';
}
