// Keeps copies of shared workspaces' files in the cloud. The host's ledger knows which file has which copy, and what it
// held when it was sent.
import { effect, signal } from '@preact/signals';
import { askBackend } from '../account/account.ts';
import { desk } from '../desk.ts';
import { type CaseFile, type CaseFiles, caseFilesOf } from '../files/caseFiles.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { findShared } from './sharedWorkspaces.ts';

interface Copy {
  readonly localFileId: string;
  readonly workspaceFileId: string;
  readonly fileName: string;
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
/** A file that the cloud never takes is sent again and again, but less and less often. */
const MAX_RETRY_AFTER_MS = 30 * 60_000;

/** The files, by the ids of their workspaces, whose copies were deleted on the web. */
const withoutCopy = signal<Readonly<Record<string, ReadonlySet<string>>>>({});
/** Workspaces to look through. */
const wanted = new Set<string>();
let isRunning = false;
let retry = 0;
let retryAfterMs = RETRY_AFTER_MS;

export function isDeletedOnWeb({ id, workspace_id }: CaseFile): boolean {
  return withoutCopy.value[workspace_id]?.has(id) === true;
}

// Any change of the desk is a welcome occasion to see what was deleted on the web.
effect(() => {
  const { files, workspaces } = desk.value;
  const { active } = workspaces;
  if (active && files?.listed.value.length) queueMicrotask(() => copyFiles(active.id));
});
hollarvineDesktop.onArtifactsWritten((news) => {
  const { localWorkspaceId } = news as { readonly localWorkspaceId: string };
  const { files, workspaces } = desk.value;
  if (workspaces.active?.id !== localWorkspaceId) void copyFiles(localWorkspaceId);
  else files?.rescan().catch(() => {});
});

/** Sends what is new or has changed. Called again meanwhile, it looks once more. */
async function copyFiles(workspaceId: string): Promise<void> {
  wanted.add(workspaceId);
  if (isRunning) return;
  isRunning = true;
  const failed: string[] = [];
  for (const id of wanted) {
    wanted.delete(id);
    await bringUpToDate(id).catch(() => failed.push(id));
  }
  isRunning = false;
  clearTimeout(retry);
  retryAfterMs = failed.length > 0 ? Math.min(2 * retryAfterMs, MAX_RETRY_AFTER_MS) : RETRY_AFTER_MS;
  if (failed.length > 0) retry = setTimeout(() => failed.forEach(copyFiles), retryAfterMs);
}

interface Copying {
  readonly workspaceId: string;
  /** In the cloud. */
  readonly conversationWorkspaceId: string;
  readonly files: CaseFiles;
  /** By the ids of their files, as is the next. */
  readonly copies: ReadonlyMap<string, Copy>;
  /** What each file held whose copy was deleted on the web. */
  readonly deleted: Map<string, string>;
  /** Copies of files that are gone. A new file with the content of one is the same, moved by another program. */
  readonly orphans: Set<Copy>;
  readonly onWeb: ReadonlySet<string>;
}

/** Fails in the end where a file couldn't be sent. */
async function bringUpToDate(workspaceId: string): Promise<void> {
  const conversationWorkspaceId = findShared(workspaceId)?.conversation_workspace_id;
  if (!conversationWorkspaceId) return;
  const { available, mappings, cloudDeleted } = await readLedger(workspaceId);
  if (!available) return;
  const deleted = new Map(cloudDeleted.map((copy) => [copy.localFileId, copy.lastSyncedDigest]));
  noteDeleted(workspaceId, deleted);
  const { files: onWeb } = await askBackend<{ files: readonly { readonly id: string }[] }>(
    pathOf(conversationWorkspaceId),
  );
  const files = await filesOf(workspaceId);
  const listed = files.listed.value;
  // A list that isn't whole, or is empty as that of a folder out of reach, doesn't tell which files are gone.
  const tellsAll = listed.length > 0 && files.listedSince.value === '';
  const present = new Set(listed.map(({ id }) => id));
  const orphans = new Set(tellsAll ? mappings.filter(({ localFileId }) => !present.has(localFileId)) : []);

  const copying: Copying = {
    workspaceId,
    conversationWorkspaceId,
    files,
    copies: new Map(mappings.map((copy) => [copy.localFileId, copy])),
    deleted,
    orphans,
    onWeb: new Set(onWeb.map(({ id }) => id)),
  };
  let failure: unknown = null;
  for (const file of listed) {
    // All of them may take a while, in which the user thinks better of it.
    if (!findShared(workspaceId)) return;
    await copyFile(copying, file).catch((error) => {
      failure = error;
    });
  }
  noteDeleted(workspaceId, deleted);
  if (failure) throw failure;
  await forget(workspaceId, [...orphans]);
}

function noteDeleted(workspaceId: string, deleted: ReadonlyMap<string, string>): void {
  withoutCopy.value = { ...withoutCopy.value, [workspaceId]: new Set(deleted.keys()) };
}

async function copyFile(copying: Copying, file: CaseFile): Promise<void> {
  const { workspaceId: localWorkspaceId, conversationWorkspaceId, copies, deleted, orphans, onWeb } = copying;
  const localFileId = file.id;
  const fileName = copyNameOf(file);
  const record = { localWorkspaceId, conversationWorkspaceId, localFileId, area: file.area, fileName };
  const copy = copies.get(localFileId);
  if (copy && !deleted.has(localFileId) && !onWeb.has(copy.workspaceFileId)) {
    const { workspaceFileId: cloudWorkspaceFileId, syncedDigest: lastSyncedDigest } = copy;
    const lost = { ...record, cloudWorkspaceFileId, lastSyncedDigest };
    await askWorkspace('workspaceFileMirrorRecordCloudDeleted', lost);
    deleted.set(localFileId, lastSyncedDigest);
  }
  const isRenamed = copy?.fileName !== fileName && !deleted.has(localFileId);
  if ((deleted.get(localFileId) ?? copy?.syncedDigest) === file.content_hash && !isRenamed) return;
  const former = copy ?? [...orphans].find(({ syncedDigest }) => syncedDigest === file.content_hash);
  // A file that is gone may have had this name.
  if (!copy) await askWorkspace('workspaceFileMirrorRemoveFilesByName', { localWorkspaceId, keys: [record] });
  const { bytes } = await copying.files.read(localFileId);
  const form = new FormData();
  form.append('file', new File([bytes], fileName));
  if (former) form.append('replaces', former.workspaceFileId);
  const path = pathOf(conversationWorkspaceId);
  const { id } = await askBackend<{ readonly id: string }>(path, form, UPLOAD_LIMIT_MS);
  const synced = { ...record, workspaceFileId: id, syncedDigest: file.content_hash };
  await askWorkspace('workspaceFileMirrorUpsert', synced);
  if (former && orphans.delete(former)) await forget(localWorkspaceId, [former]);
  if (deleted.delete(localFileId))
    await askWorkspace('workspaceFileMirrorClearCloudDeleted', {
      localWorkspaceId,
      localFileIds: [localFileId],
    });
}

/** For a workspace that is taken off the list. */
export async function forgetFileCopies(workspaceId: string): Promise<void> {
  await forget(workspaceId, (await readLedger(workspaceId)).mappings);
}

async function forget(localWorkspaceId: string, copies: readonly Copy[]): Promise<void> {
  const localFileIds = copies.map(({ localFileId }) => localFileId);
  if (localFileIds.length > 0)
    await askWorkspace('workspaceFileMirrorRemoveFiles', { localWorkspaceId, localFileIds });
}

const readLedger = (localWorkspaceId: string) =>
  askWorkspace<Ledger>('workspaceFileMirrorList', { localWorkspaceId });

const pathOf = (conversationWorkspaceId: string) =>
  `bank/agents/conversation-workspaces/${conversationWorkspaceId}/files`;

/** Of the open workspace, its list is at hand. */
async function filesOf(workspaceId: string): Promise<CaseFiles> {
  const { files, workspaces } = desk.value;
  if (files && workspaces.active?.id === workspaceId) return files;
  const others = caseFilesOf(workspaceId);
  await others.rescan();
  return others;
}

/** A cloud workspace has no folders. */
const copyNameOf = ({ relative_path }: CaseFile): string => relative_path.replaceAll('/', '／');
