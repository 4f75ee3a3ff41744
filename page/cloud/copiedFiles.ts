// Copies the files of shared workspaces to the cloud. The host stores a ledger: which copy belongs to which file, and
// the hash of the content that was sent.
import { effect, signal } from '@preact/signals';
import { type CloudDeletedRecord, cloudFileNameOf, type FileMirrorMapping } from '#shared/workspaceCopies.ts';
import { askBackend } from '../account/account.ts';
import { desk, refreshWorkspaces } from '../activeWorkspace.ts';
import { pause } from '../common/pause.ts';
import { type CaseFile, type CaseFiles, createCaseFiles } from '../files/caseFiles.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { readWorkspace } from '../workspace/workspaces.ts';
import { findSharedWorkspace, registerAgain } from './sharedWorkspaces.ts';

/** A ledger entry: a copy in a cloud workspace, or a copy that the user has deleted there. */
type CopyRecord = FileMirrorMapping | CloudDeletedRecord;

const UPLOAD_LIMIT_MS = 10 * 60_000;
/** How long to wait for a workspace's id in the cloud. The host gets the id when it registers the workspace. */
const REGISTRATION_LIMIT_MS = 20_000;
const REGISTRATION_POLL_MS = 250;
const REGISTER_AGAIN_MS = 5_000;
const RETRY_AFTER_MS = 60_000;
/** The delay before the next try doubles after each failure, up to this value. */
const MAX_RETRY_AFTER_MS = 30 * 60_000;

/** Ids of the files whose copies the user has deleted on the web, by workspace id. */
const deletedOnWebByWorkspace = signal<Readonly<Record<string, ReadonlySet<string>>>>({});
/** Ids of the workspaces that `copyFiles` still has to check. */
const workspacesToCopy = new Set<string>();
/** Ids of the workspaces in which something couldn't be copied. They are checked again later. */
const failedWorkspaces = new Set<string>();
/** The hash and path of each file that couldn't be copied, by file id. An unchanged file waits for the next retry. */
const failedStateByFile = new Map<string, string>();
let isRunning = false;
/** The id of the file that is being uploaded. Empty if there is none. */
let uploadingFileId = '';
let retryTimer = 0;
let retryAfterMs = RETRY_AFTER_MS;

export function isDeletedOnWeb({ id, workspace_id }: CaseFile): boolean {
  return deletedOnWebByWorkspace.value[workspace_id]?.has(id) === true;
}

export const isBeingUploaded = ({ id }: CaseFile): boolean => id === uploadingFileId;

// Updates the copies after each refresh of the file list, even if no file has changed: the user may have deleted copies
// on the web.
effect(() => {
  const { files, workspaces } = desk.value;
  const { active } = workspaces;
  if (active && files?.listed.value.length) queueMicrotask(() => copyFiles(active.id));
});
hollarvineDesktop.onArtifactsWritten(({ localWorkspaceId }) => {
  const { files, workspaces } = desk.value;
  if (workspaces.active?.id !== localWorkspaceId) void copyFiles(localWorkspaceId);
  else files?.rescan().catch(() => {});
});

/** Uploads the workspace's new and changed files. If an upload is already running, the workspace is queued. */
async function copyFiles(workspaceId: string): Promise<void> {
  workspacesToCopy.add(workspaceId);
  if (isRunning) return;
  isRunning = true;
  for (const id of workspacesToCopy) {
    workspacesToCopy.delete(id);
    await updateCopies(id).then(
      () => failedWorkspaces.delete(id),
      () => failedWorkspaces.add(id),
    );
  }
  isRunning = false;
  if (failedWorkspaces.size === 0) retryAfterMs = RETRY_AFTER_MS;
  else if (retryTimer === 0) {
    retryTimer = setTimeout(retryFailed, retryAfterMs);
    retryAfterMs = Math.min(2 * retryAfterMs, MAX_RETRY_AFTER_MS);
  }
}

function retryFailed(): void {
  retryTimer = 0;
  failedStateByFile.clear();
  for (const id of failedWorkspaces) void copyFiles(id);
}

/** Waits for the workspace's id in the cloud. Returns null if the workspace isn't shared. Throws after the timeout. */
async function waitForCloudId(workspaceId: string): Promise<string | null> {
  for (let waited = 0; waited < REGISTRATION_LIMIT_MS; waited += REGISTRATION_POLL_MS) {
    const workspace = await readWorkspace(workspaceId);
    const listedWorkspace = desk.value.workspaces.all.find(({ id }) => id === workspaceId);
    // The host doesn't notify the page if the cloud has ended the sharing or changed the id. So reload the list here.
    const isChanged =
      workspace?.shared !== listedWorkspace?.shared ||
      workspace?.conversation_workspace_id !== listedWorkspace?.conversation_workspace_id;
    if (isChanged) await refreshWorkspaces();
    if (!workspace?.shared) return null;
    if (workspace.conversation_workspace_id) return workspace.conversation_workspace_id;
    if (waited > 0 && waited % REGISTER_AGAIN_MS === 0) await registerAgain(workspaceId);
    await pause(REGISTRATION_POLL_MS);
  }
  throw new Error('the cloud has not registered the workspace');
}

interface CopyContext {
  readonly workspaceId: string;
  /** The workspace's id in the cloud. */
  readonly conversationWorkspaceId: string;
  readonly files: CaseFiles;
  /** The ledger's entries about copies in the cloud, by the id of the local file. */
  readonly copyByFile: ReadonlyMap<string, FileMirrorMapping>;
  /** For files whose copies were deleted on the web: the hash of the content that was sent last, by file id. */
  readonly hashByDeletedCopy: Map<string, string>;
  /** Copies whose files are gone. A new file with the same content was probably moved, and takes over the copy. */
  readonly orphans: Set<FileMirrorMapping>;
  /** The ledger's entries about files that aren't in the current list of files. */
  readonly copiesOfMissingFiles: readonly CopyRecord[];
  readonly copyIdsOnWeb: ReadonlySet<string>;
}

/** Uploads new and changed files. If a file fails, the function continues with the others and throws at the end. */
async function updateCopies(workspaceId: string): Promise<void> {
  const conversationWorkspaceId = await waitForCloudId(workspaceId);
  if (!conversationWorkspaceId) return;
  const ledger = await readLedger(workspaceId);
  if (!ledger.available) return;
  const isInThisCloudWorkspace = (copy: CopyRecord) =>
    copy.conversationWorkspaceId === conversationWorkspaceId;
  const mappings = ledger.mappings.filter(isInThisCloudWorkspace);
  const cloudDeleted = ledger.cloudDeleted.filter(isInThisCloudWorkspace);
  const hashByDeletedCopy = new Map(cloudDeleted.map((copy) => [copy.localFileId, copy.lastSyncedDigest]));
  markDeletedOnWeb(workspaceId, hashByDeletedCopy);
  const { files: onWeb } = await listCopies(conversationWorkspaceId);
  const files = await filesOf(workspaceId);
  const listed = files.listed.value;
  // An incomplete list doesn't show which files are gone. An empty list may mean that the folder can't be reached.
  const isListComplete = listed.length > 0 && files.listedSince.value === '';
  const localFileIds = new Set(listed.map(({ id }) => id));
  const isFileMissing = ({ localFileId }: CopyRecord) => !localFileIds.has(localFileId);
  const copyByFile = new Map(mappings.map((copy) => [copy.localFileId, copy]));
  const orphans = new Set(isListComplete ? mappings.filter(isFileMissing) : []);

  const context: CopyContext = {
    workspaceId,
    conversationWorkspaceId,
    files,
    copyByFile,
    hashByDeletedCopy,
    orphans,
    copiesOfMissingFiles: [...mappings, ...cloudDeleted].filter(isFileMissing),
    copyIdsOnWeb: new Set(onWeb.map(({ id }) => id)),
  };
  let failure: unknown = null;
  // Begin with files that have a copy. If one was renamed, a new file with its old name would overwrite the copy.
  for (const file of listed.toSorted((a, b) => Number(copyByFile.has(b.id)) - Number(copyByFile.has(a.id)))) {
    // The user may stop the sharing while files are being uploaded.
    if (!findSharedWorkspace(workspaceId)) return;
    const state = `${file.content_hash} ${file.relative_path}`;
    if (failedStateByFile.get(file.id) === state) failure ??= new Error('still waiting');
    else
      await copyFile(context, file).catch((error) => {
        failure = error;
        failedStateByFile.set(file.id, state);
      });
    uploadingFileId = '';
  }
  markDeletedOnWeb(workspaceId, hashByDeletedCopy);
  if (failure) throw failure;
  await removeFromLedger(workspaceId, [...orphans]);
}

function markDeletedOnWeb(workspaceId: string, hashByDeletedCopy: ReadonlyMap<string, string>): void {
  deletedOnWebByWorkspace.value = {
    ...deletedOnWebByWorkspace.value,
    [workspaceId]: new Set(hashByDeletedCopy.keys()),
  };
}

async function copyFile(context: CopyContext, file: CaseFile): Promise<void> {
  const {
    workspaceId: localWorkspaceId,
    conversationWorkspaceId,
    copyByFile,
    hashByDeletedCopy,
    orphans,
    copyIdsOnWeb,
  } = context;
  const localFileId = file.id;
  const fileName = cloudFileNameOf(file.relative_path);
  const record = { localWorkspaceId, conversationWorkspaceId, localFileId, area: file.area, fileName };
  const copy = copyByFile.get(localFileId);
  if (copy && !hashByDeletedCopy.has(localFileId) && !copyIdsOnWeb.has(copy.workspaceFileId)) {
    const { workspaceFileId: cloudWorkspaceFileId, syncedDigest: lastSyncedDigest } = copy;
    const deletedCopy = { ...record, cloudWorkspaceFileId, lastSyncedDigest };
    await askWorkspace('workspaceFileMirrorRecordCloudDeleted', deletedCopy);
    hashByDeletedCopy.set(localFileId, lastSyncedDigest);
  }
  const isRenamed = copy?.fileName !== fileName && !hashByDeletedCopy.has(localFileId);
  if ((hashByDeletedCopy.get(localFileId) ?? copy?.syncedDigest) === file.content_hash && !isRenamed) return;
  const replacedCopy = copy ?? [...orphans].find(({ syncedDigest }) => syncedDigest === file.content_hash);
  // If a missing file had the same name, the upload overwrites its copy. So remove the missing file from the ledger.
  const namesakes = context.copiesOfMissingFiles.filter((one) => one.fileName === fileName);
  if (!copy) await removeFromLedger(localWorkspaceId, namesakes);
  uploadingFileId = localFileId;
  const { bytes } = await context.files.read(localFileId);
  const form = new FormData();
  form.append('file', new File([bytes], fileName));
  if (replacedCopy) form.append('replaces', replacedCopy.workspaceFileId);
  const path = filesPathOf(conversationWorkspaceId);
  const { id } = await askBackend<{ readonly id: string }>(path, form, UPLOAD_LIMIT_MS);
  const synced = { ...record, workspaceFileId: id, syncedDigest: file.content_hash };
  await askWorkspace('workspaceFileMirrorUpsert', synced);
  if (replacedCopy && orphans.delete(replacedCopy)) await removeFromLedger(localWorkspaceId, [replacedCopy]);
  if (hashByDeletedCopy.delete(localFileId))
    await askWorkspace('workspaceFileMirrorClearCloudDeleted', {
      localWorkspaceId,
      localFileIds: [localFileId],
    });
}

/** Lists the copies in the cloud. Throws if the request fails, or if the user has deleted the workspace on the web. */
export const listCopies = (conversationWorkspaceId: string) =>
  askBackend<{ files: readonly { readonly id: string }[] }>(filesPathOf(conversationWorkspaceId));

/** Deletes the workspace's entries from the ledger. The copies in the cloud stay. */
export async function forgetCopiesOfWorkspace(workspaceId: string): Promise<void> {
  const { mappings, cloudDeleted } = await readLedger(workspaceId);
  await removeFromLedger(workspaceId, [...mappings, ...cloudDeleted]);
}

async function removeFromLedger(localWorkspaceId: string, copies: readonly CopyRecord[]): Promise<void> {
  const localFileIds = copies.map(({ localFileId }) => localFileId);
  if (localFileIds.length > 0)
    await askWorkspace('workspaceFileMirrorRemoveFiles', { localWorkspaceId, localFileIds });
}

const readLedger = (localWorkspaceId: string) =>
  askWorkspace('workspaceFileMirrorList', { localWorkspaceId });

const filesPathOf = (conversationWorkspaceId: string) =>
  `bank/agents/conversation-workspaces/${conversationWorkspaceId}/files`;

/**
 * Returns the workspace's files. If the workspace is open, uses the list that the page already has instead of scanning.
 */
async function filesOf(workspaceId: string): Promise<CaseFiles> {
  const { files } = desk.value;
  if (files?.workspaceId === workspaceId) {
    await files.waitForScan();
    // If the user has left the workspace meanwhile, its scan was aborted, and the list may be incomplete.
    if (desk.value.files === files) return files;
  }
  const otherFiles = createCaseFiles(workspaceId);
  await otherFiles.rescan();
  return otherFiles;
}
