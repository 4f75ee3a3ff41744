// Keeps copies of a shared workspace's files in the cloud. The host's ledger knows which file has which copy, and what it
// held when it was sent.
import { effect, signal } from '@preact/signals';
import { askBackend } from '../account/account.ts';
import { desk } from '../desk.ts';
import { type CaseFile, type CaseFiles, MAX_LISTED } from '../files/caseFiles.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import type { Workspace } from '../workspace/workspaces.ts';

interface Copy {
  readonly localFileId: string;
  readonly workspaceFileId: string;
  readonly syncedDigest: string;
}

interface DeletedCopy {
  readonly localFileId: string;
  readonly lastSyncedDigest: string;
}

interface Ledger {
  readonly available: boolean;
  readonly mappings: readonly Copy[];
  readonly cloudDeleted: readonly DeletedCopy[];
}

const UPLOAD_LIMIT_MS = 10 * 60_000;
const RETRY_AFTER_MS = 60_000;

/** Files, by their ids, whose copies were deleted on the web. */
const withoutCopy = signal<ReadonlySet<string>>(new Set());
let isWanted = false;
let isRunning = false;
let retry = 0;

export const isDeletedOnWeb = ({ id }: CaseFile): boolean => withoutCopy.value.has(id);

/** Sends what is new or has changed. Called again meanwhile, it looks once more. */
export async function copyFiles(): Promise<void> {
  isWanted = true;
  if (isRunning) return;
  isRunning = true;
  clearTimeout(retry);
  try {
    while (isWanted) {
      isWanted = false;
      const { files, workspaces } = desk.value;
      if (files && workspaces.active?.shared) await bringUpToDate(workspaces.active, files);
    }
  } catch {
    retry = setTimeout(copyFiles, RETRY_AFTER_MS);
  } finally {
    isRunning = false;
  }
}

effect(() => {
  if (desk.value.files?.listed.value.length) queueMicrotask(copyFiles);
});
hollarvineDesktop.onArtifactsWritten(() => void desk.value.files?.rescan());

async function bringUpToDate(workspace: Workspace, files: CaseFiles): Promise<void> {
  const localWorkspaceId = workspace.id;
  const conversationWorkspaceId = workspace.conversation_workspace_id;
  const path = `bank/agents/conversation-workspaces/${conversationWorkspaceId}/files`;
  const ledger = await askWorkspace<Ledger>('workspaceFileMirrorList', { localWorkspaceId });
  if (!conversationWorkspaceId || !ledger.available) return;
  const { files: onWeb } = await askBackend<{ files: readonly { readonly id: string }[] }>(path);
  const listed = files.listed.value;

  // A list that is full doesn't tell which files are gone.
  const gone = ledger.mappings.filter(({ localFileId }) => !listed.some(({ id }) => id === localFileId));
  if (listed.length < MAX_LISTED && gone.length > 0) {
    const localFileIds = gone.map(({ localFileId }) => localFileId);
    await askWorkspace('workspaceFileMirrorRemoveFiles', { localWorkspaceId, localFileIds });
  }

  const copies = new Map(ledger.mappings.map((copy) => [copy.localFileId, copy]));
  const deleted = new Map(ledger.cloudDeleted.map((copy) => [copy.localFileId, copy.lastSyncedDigest]));
  for (const file of listed) {
    const recordOf = { localWorkspaceId, conversationWorkspaceId, localFileId: file.id, area: file.area };
    const record = { ...recordOf, fileName: copyNameOf(file) };
    const copy = copies.get(file.id);
    if (copy && !deleted.has(file.id) && !onWeb.some(({ id }) => id === copy.workspaceFileId)) {
      const { workspaceFileId: cloudWorkspaceFileId, syncedDigest: lastSyncedDigest } = copy;
      const lost = { ...record, cloudWorkspaceFileId, lastSyncedDigest };
      await askWorkspace('workspaceFileMirrorRecordCloudDeleted', lost);
      deleted.set(file.id, lastSyncedDigest);
    }
    const sent = deleted.get(file.id) ?? copy?.syncedDigest;
    if (sent === file.content_hash) continue;
    // A file that is gone may have had this name.
    if (!copy)
      await askWorkspace('workspaceFileMirrorRemoveFilesByName', { localWorkspaceId, keys: [record] });
    const { id } = await upload(path, file, files);
    const synced = { ...record, workspaceFileId: id, syncedDigest: file.content_hash };
    await askWorkspace('workspaceFileMirrorUpsert', synced);
    if (deleted.delete(file.id))
      await askWorkspace('workspaceFileMirrorClearCloudDeleted', {
        localWorkspaceId,
        localFileIds: [file.id],
      });
  }
  withoutCopy.value = new Set(deleted.keys());
}

async function upload(path: string, file: CaseFile, files: CaseFiles): Promise<{ readonly id: string }> {
  const { bytes } = await files.read(file.id);
  const form = new FormData();
  form.append('file', new File([bytes], copyNameOf(file)));
  return askBackend(path, form, UPLOAD_LIMIT_MS);
}

/** A cloud workspace has no folders. */
const copyNameOf = ({ relative_path }: CaseFile): string => relative_path.replaceAll('/', '／');
