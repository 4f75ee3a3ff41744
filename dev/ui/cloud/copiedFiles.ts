// Keeps copies of shared workspaces' files in the cloud. The host's ledger knows which file has which copy, and what it
// held when it was sent.
import { effect, signal } from '@preact/signals';
import {
  type CloudDeletedRecord,
  cloudFileNameOf,
  type FileMirrorMapping,
} from '../../../src/services/dsh/workspaceCopies.ts';
import { askBackend } from '../account/account.ts';
import { desk, refreshWorkspaces } from '../desk.ts';
import { type CaseFile, type CaseFiles, createCaseFiles } from '../files/caseFiles.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { pause } from '../pause.ts';
import { readWorkspace } from '../workspace/workspaces.ts';
import { findSharedWorkspace, registerAgain } from './sharedWorkspaces.ts';

/** Of a copy in one workspace of the cloud. Where the user has deleted that, the next one has none of them. */
type CopyRecord = FileMirrorMapping | CloudDeletedRecord;

const UPLOAD_LIMIT_MS = 10 * 60_000;
/** The cloud gives a workspace its id when this computer registers it, which the host does once it is shared. */
const REGISTRATION_LIMIT_MS = 20_000;
const POLL_MS = 250;
const REGISTER_AGAIN_MS = 5_000;
const RETRY_AFTER_MS = 60_000;
/** A file that the cloud never takes is sent again and again, but less and less often. */
const MAX_RETRY_AFTER_MS = 30 * 60_000;

/** The files, by the ids of their workspaces, whose copies were deleted on the web. */
const deletedOnWebByWorkspace = signal<Readonly<Record<string, ReadonlySet<string>>>>({});
/** Workspaces to look through. */
const workspacesToCopy = new Set<string>();
/** Workspaces of which something couldn't be sent. */
const failedWorkspaces = new Set<string>();
/** What the cloud didn't take, by the file's id: it waits for the timer, unless it has changed. */
const refusedStateByFile = new Map<string, string>();
let isRunning = false;
/** The id of the file whose copy is on its way. */
let sendingFileId = '';
let retryTimer = 0;
let retryAfterMs = RETRY_AFTER_MS;

export function isDeletedOnWeb({ id, workspace_id }: CaseFile): boolean {
  return deletedOnWebByWorkspace.value[workspace_id]?.has(id) === true;
}

export const isBeingSent = ({ id }: CaseFile): boolean => id === sendingFileId;

// Any change of the desk is a welcome occasion to see what was deleted on the web.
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

/** Sends what is new or has changed. Called again meanwhile, it looks once more. */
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
  refusedStateByFile.clear();
  for (const id of failedWorkspaces) void copyFiles(id);
}

/** Null where the workspace isn't shared any more. Fails while the cloud doesn't know it. */
async function waitForCloudId(workspaceId: string): Promise<string | null> {
  for (let waited = 0; waited < REGISTRATION_LIMIT_MS; waited += POLL_MS) {
    const workspace = await readWorkspace(workspaceId);
    const known = desk.value.workspaces.all.find(({ id }) => id === workspaceId);
    // The host hears from the cloud of its id, and of its deletion there, and tells nobody.
    const isChanged =
      workspace?.shared !== known?.shared ||
      workspace?.conversation_workspace_id !== known?.conversation_workspace_id;
    if (isChanged) await refreshWorkspaces();
    if (!workspace?.shared) return null;
    if (workspace.conversation_workspace_id) return workspace.conversation_workspace_id;
    if (waited > 0 && waited % REGISTER_AGAIN_MS === 0) await registerAgain(workspaceId);
    await pause(POLL_MS);
  }
  throw new Error('the cloud has not registered the workspace');
}

interface CopyContext {
  readonly workspaceId: string;
  /** In the cloud. */
  readonly conversationWorkspaceId: string;
  readonly files: CaseFiles;
  /** By the ids of their files, as is the next. */
  readonly copies: ReadonlyMap<string, FileMirrorMapping>;
  /** What each file held whose copy was deleted on the web. */
  readonly deleted: Map<string, string>;
  /** Copies of files that are gone. A new file with the content of one is the same, moved by another program. */
  readonly orphans: Set<FileMirrorMapping>;
  /** What the ledger has of files that are gone. */
  readonly outdated: readonly CopyRecord[];
  readonly copyIdsOnWeb: ReadonlySet<string>;
}

/** Fails in the end where a file couldn't be sent. */
async function updateCopies(workspaceId: string): Promise<void> {
  const conversationWorkspaceId = await waitForCloudId(workspaceId);
  if (!conversationWorkspaceId) return;
  const ledger = await readLedger(workspaceId);
  if (!ledger.available) return;
  const isInThisCloudWorkspace = (copy: CopyRecord) =>
    copy.conversationWorkspaceId === conversationWorkspaceId;
  const mappings = ledger.mappings.filter(isInThisCloudWorkspace);
  const cloudDeleted = ledger.cloudDeleted.filter(isInThisCloudWorkspace);
  const deleted = new Map(cloudDeleted.map((copy) => [copy.localFileId, copy.lastSyncedDigest]));
  markDeletedOnWeb(workspaceId, deleted);
  const { files: onWeb } = await listCopies(conversationWorkspaceId);
  const files = await filesOf(workspaceId);
  const listed = files.listed.value;
  // A list that isn't whole, or is empty as that of a folder out of reach, doesn't tell which files are gone.
  const isListComplete = listed.length > 0 && files.listedSince.value === '';
  const listedIds = new Set(listed.map(({ id }) => id));
  const isOutdated = ({ localFileId }: CopyRecord) => !listedIds.has(localFileId);
  const copies = new Map(mappings.map((copy) => [copy.localFileId, copy]));
  const orphans = new Set(isListComplete ? mappings.filter(isOutdated) : []);

  const context: CopyContext = {
    workspaceId,
    conversationWorkspaceId,
    files,
    copies,
    deleted,
    orphans,
    outdated: [...mappings, ...cloudDeleted].filter(isOutdated),
    copyIdsOnWeb: new Set(onWeb.map(({ id }) => id)),
  };
  let failure: unknown = null;
  // What is new may have the name that another file had: the cloud would put it in the place of that one's copy.
  for (const file of listed.toSorted((a, b) => Number(copies.has(b.id)) - Number(copies.has(a.id)))) {
    // All of them may take a while, in which the user thinks better of it.
    if (!findSharedWorkspace(workspaceId)) return;
    const state = `${file.content_hash} ${file.relative_path}`;
    if (refusedStateByFile.get(file.id) === state) failure ??= new Error('still waiting');
    else
      await copyFile(context, file).catch((error) => {
        failure = error;
        refusedStateByFile.set(file.id, state);
      });
    sendingFileId = '';
  }
  markDeletedOnWeb(workspaceId, deleted);
  if (failure) throw failure;
  await removeFromLedger(workspaceId, [...orphans]);
}

function markDeletedOnWeb(workspaceId: string, deleted: ReadonlyMap<string, string>): void {
  deletedOnWebByWorkspace.value = {
    ...deletedOnWebByWorkspace.value,
    [workspaceId]: new Set(deleted.keys()),
  };
}

async function copyFile(context: CopyContext, file: CaseFile): Promise<void> {
  const {
    workspaceId: localWorkspaceId,
    conversationWorkspaceId,
    copies,
    deleted,
    orphans,
    copyIdsOnWeb,
  } = context;
  const localFileId = file.id;
  const fileName = cloudFileNameOf(file.relative_path);
  const record = { localWorkspaceId, conversationWorkspaceId, localFileId, area: file.area, fileName };
  const copy = copies.get(localFileId);
  if (copy && !deleted.has(localFileId) && !copyIdsOnWeb.has(copy.workspaceFileId)) {
    const { workspaceFileId: cloudWorkspaceFileId, syncedDigest: lastSyncedDigest } = copy;
    const deletedCopy = { ...record, cloudWorkspaceFileId, lastSyncedDigest };
    await askWorkspace('workspaceFileMirrorRecordCloudDeleted', deletedCopy);
    deleted.set(localFileId, lastSyncedDigest);
  }
  const isRenamed = copy?.fileName !== fileName && !deleted.has(localFileId);
  if ((deleted.get(localFileId) ?? copy?.syncedDigest) === file.content_hash && !isRenamed) return;
  const replacedCopy = copy ?? [...orphans].find(({ syncedDigest }) => syncedDigest === file.content_hash);
  // A file that is gone may have had this name.
  const namesakes = context.outdated.filter((one) => one.fileName === fileName);
  if (!copy) await removeFromLedger(localWorkspaceId, namesakes);
  sendingFileId = localFileId;
  const { bytes } = await context.files.read(localFileId);
  const form = new FormData();
  form.append('file', new File([bytes], fileName));
  if (replacedCopy) form.append('replaces', replacedCopy.workspaceFileId);
  const path = filesPathOf(conversationWorkspaceId);
  const { id } = await askBackend<{ readonly id: string }>(path, form, UPLOAD_LIMIT_MS);
  const synced = { ...record, workspaceFileId: id, syncedDigest: file.content_hash };
  await askWorkspace('workspaceFileMirrorUpsert', synced);
  if (replacedCopy && orphans.delete(replacedCopy)) await removeFromLedger(localWorkspaceId, [replacedCopy]);
  if (deleted.delete(localFileId))
    await askWorkspace('workspaceFileMirrorClearCloudDeleted', {
      localWorkspaceId,
      localFileIds: [localFileId],
    });
}

/** Fails, too, where the user has deleted the workspace on the web. */
export const listCopies = (conversationWorkspaceId: string) =>
  askBackend<{ files: readonly { readonly id: string }[] }>(filesPathOf(conversationWorkspaceId));

/** For a workspace that is taken off the list, or that the cloud doesn't know any more. */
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

/** Of the open workspace, its list is at hand. */
async function filesOf(workspaceId: string): Promise<CaseFiles> {
  const { files } = desk.value;
  if (files?.workspaceId === workspaceId) {
    await files.waitForScan();
    // Whoever has left the case meanwhile has ended its scan, too.
    if (desk.value.files === files) return files;
  }
  const otherFiles = createCaseFiles(workspaceId);
  await otherFiles.rescan();
  return otherFiles;
}
