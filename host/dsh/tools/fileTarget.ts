// Names the files of a tool call on the card that asks the user for permission.
import { DSH_BRIDGE_LIMITS } from '#shared/protocol/bridgeTables.ts';
import { cutText } from '#shared/simpleValues.ts';
import type { WorkspaceFileRef } from '#shared/workspaceResourceRef.ts';
import type { NamedFile, WorkspaceResourceStoreAdapter } from '../resourceContext/index.ts';

/** At most this many characters fit on the card. A longer text would lose the number of files at its end. */
const MAX_TARGET_LENGTH = DSH_BRIDGE_LIMITS.maxApprovalSummaryLength;
/** At most this many characters of a name are shown, so that there is space for the number of files. */
const MAX_NAME_LENGTH = 80;

/** Returns as many of the files' names as fit on the card. If there are several files, adds their number. */
export function targetOfFiles(files: readonly NamedFile[]): string {
  const count = files.length > 1 ? `等 ${files.length} 个文件` : '';
  let names = '';
  for (const { name, nameForModel = name } of files) {
    const extendedNames = `${names}${wrapInTitleMarks(nameForModel, MAX_NAME_LENGTH)}`;
    if (extendedNames.length + count.length <= MAX_TARGET_LENGTH) names = extendedNames;
  }
  return names + count;
}

/**
 * Puts a name in 《》 and replaces these marks inside the name. Otherwise the name could seem to end early, and its rest
 * would look like the text around it.
 */
export function wrapInTitleMarks(name: string, maxLength: number): string {
  const plain = name.replace(/[《⟪≪]/g, '〈').replace(/[》⟫≫]/g, '〉');
  return `《${cutText(plain, maxLength)}》`;
}

/** Looks up the file's name for the card. Returns an empty string if the file isn't found. */
export async function targetOfRef(
  adapter: Pick<WorkspaceResourceStoreAdapter, 'lookupFile'> | null,
  ref: WorkspaceFileRef,
): Promise<string> {
  const found = await adapter?.lookupFile(ref);
  return found?.ok ? targetOfFiles([found.entry]) : '';
}
