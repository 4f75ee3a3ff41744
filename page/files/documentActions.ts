// Actions for the open file, such as saving, attaching, renaming and deleting.
import { desk } from '../activeWorkspace.ts';
import { hasCopyOnWeb } from '../cloud/sharing.ts';
import { formatTime } from '../common/dates.ts';
import { markLatestRequest } from '../common/latestRequest.ts';
import { askToConfirm, notify } from '../common/notices.ts';
import { attachWhenReady } from '../conversation/attaching.ts';
import { type FileVersion, splitName } from './caseFiles.ts';
import { shownHash } from './documentContent.ts';
import { download } from './download.ts';
import { contentBox, type OpenDocument, saveAndClose } from './openDocument.ts';
import { adoptCurrentVersion } from './userVersions.ts';

export async function save(document: OpenDocument): Promise<void> {
  const isLatest = markLatestRequest('save');
  await document.saveAndCompare();
  // If the user has saved again meanwhile, only the later save is confirmed.
  if (isLatest() && document.text()?.canChange)
    notify(document.takeNewCopyNotice() || '已保存，原来的版本也留着');
}

export async function attach(document: OpenDocument, truncationLimit?: number): Promise<void> {
  const { conversation, files } = desk.value;
  // The document may belong to the previous case, because its text couldn't be saved. Then only save it.
  if (files !== document.files) return document.save();
  // Remember what the user sees now: another program may change the file at any moment.
  const { value: shown } = document.content;
  await attachWhenReady(conversation, async (attachFile) => {
    // Save before calling `file()`: if another program has changed the file, the text is saved in a copy, and the copy
    // is attached.
    await document.save();
    const file = document.file();
    const hash = await shownHash(shown);
    await attachFile({ ...file, content_hash: hash ?? file.content_hash, truncationLimit });
    // The page doesn't show the content of this file, so the user means the version on the disk. If the file is gone,
    // the host refuses the question.
    if (!hash) adoptCurrentVersion(file).catch(() => {});
  });
}

/** Changes the name, but keeps the extension. */
export async function rename({ files, file }: OpenDocument, stem: string): Promise<void> {
  const { id, name } = file();
  const [, extension] = splitName(name);
  await files.rename(id, stem + extension);
}

export async function saveCopy(document: OpenDocument): Promise<void> {
  const { files, file } = document;
  try {
    await document.saveAndCompare();
  } catch (error) {
    if (!document.isChanged()) throw error;
    // The text can't be saved in its file, for example because the disk is read-only. So the copy gets it from the page.
    return download(file().name, new Blob([document.text()!.contentForFile()]), files.workspaceId);
  }
  if (await files.saveCopy(file().id)) notify('副本已存好');
}

export async function openInSystem({ save, files, file }: OpenDocument): Promise<void> {
  await save();
  await files.openInSystem(file().id);
}

export const showInFolder = ({ files, file }: OpenDocument) => files.showInFolder(file().id);

/** Restores an earlier version. The current text is kept as an earlier version, too. */
export async function restore(document: OpenDocument, version: FileVersion): Promise<void> {
  const { files, file, readVersions } = document;
  if (!(await document.saveInPlace())) return contentBox.current?.focus({ preventScroll: true });
  const { id, name } = file();
  if (version.name !== name) {
    const { name } = await files.restoreAsCopy(id, version.id);
    await readVersions();
    return notify(`这份文件后来改了名，${formatTime(version.created_at)} 被替换的版本存成了《${name}》`);
  }
  const { version: currentVersion } = await files.read(id);
  await files.restore(id, version.id, currentVersion);
  await document.showRestoredText();
  notify(`已恢复到 ${formatTime(version.created_at)} 被替换的版本`);
}

export async function removeVersion({ files, readVersions }: OpenDocument, version: FileVersion) {
  askToConfirm(`清除 ${formatTime(version.created_at)} 被替换的版本？不能再恢复。`, '清除', async () => {
    await files.removeVersion(version.id);
    await readVersions();
  });
}

export async function remove(document: OpenDocument): Promise<void> {
  // Save first. Otherwise, unsaved text would be saved in a new file after the deletion.
  if (!(await document.saveInPlace())) return;
  const { files } = document;
  const file = document.file();
  // Check before the deletion, which may also delete the record of a copy, and after it, because a copy may be sent
  // meanwhile.
  const hadWebCopy = await hasCopyOnWeb(file).catch(() => false);
  await files.remove(file.id);
  const hasWebCopy = hadWebCopy || (await hasCopyOnWeb(file).catch(() => false));
  // Text that the user has written during the deletion is saved in a new file.
  if (!(await saveAndClose())) return;
  const deleted = `已删除《${file.name}》`;
  notify(hasWebCopy ? `${deleted}，网页端的副本还在` : deleted, '撤销', async () => {
    const name = await files.restoreDeletedFile(file.id);
    if (name !== file.name) notify(`已有新的《${file.name}》，恢复的文件存成了《${name}》`);
  });
}
